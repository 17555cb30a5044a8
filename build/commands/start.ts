// `npm start`: opens the app, with what follows `--` as its arguments.
import { spawn } from 'node:child_process'
import { flushCompileCache } from 'node:module'
import { buildApp, MAIN_FILE } from '../build-app.ts'
import { ensurePrograms } from '../programs.ts'

if (ensurePrograms() && (await buildApp())) {
  // Without Node's source maps, which would cost the first window 200 ms; the bundle keeps its names.
  const line = [process.execPath, MAIN_FILE, ...process.argv.slice(2)]
  // The app takes this process's place, so that signals and the exit code are its own. No exit writes the cache then.
  flushCompileCache()
  if (process.platform !== 'win32') process.execve?.(process.execPath, line, process.env)
  spawn(process.execPath, line.slice(1), { stdio: 'inherit' }).once('exit', (code) => process.exit(code ?? 1))
} else process.exitCode = 1
