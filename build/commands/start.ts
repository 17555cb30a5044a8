// `npm start`: opens the app, with what follows `--` as its arguments.
import { spawn } from 'node:child_process'
import { buildApp, MAIN_FILE } from '../build-app.ts'
import { ensurePrograms } from '../programs.ts'

if (ensurePrograms() && (await buildApp())) {
  const line = [process.execPath, '--enable-source-maps', MAIN_FILE, ...process.argv.slice(2)]
  // The app takes this process's place, so that signals and the exit code are its own.
  if (process.platform !== 'win32') process.execve?.(process.execPath, line, process.env)
  spawn(process.execPath, line.slice(1), { stdio: 'inherit' }).once('exit', (code) => process.exit(code ?? 1))
} else process.exitCode = 1
