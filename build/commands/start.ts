// `npm start`: opens the app, with what follows `--` as its arguments.
import { spawn } from 'node:child_process'
import { flushCompileCache } from 'node:module'
import { WITH_SYSTEM_CALLS } from '../../main/base/system-calls.ts'
import { buildApp, MAIN_FILE } from '../build-app.ts'
import { ensurePrograms } from '../programs.ts'

if (ensurePrograms() && (await buildApp())) {
  // Node's source maps would cost the first window 200 ms. The bundle keeps its names without them.
  const line = [process.execPath, ...WITH_SYSTEM_CALLS, MAIN_FILE, ...process.argv.slice(2)]
  // The app replaces this process, so that signals and the exit code are its own. No exit handler would write the compile cache then.
  flushCompileCache()
  if (process.platform !== 'win32') process.execve?.(process.execPath, line, process.env)
  spawn(process.execPath, line.slice(1), { stdio: 'inherit' }).once('exit', (code) => process.exit(code ?? 1))
} else process.exitCode = 1
