// An app that has reached its limit of open files and starts a program. It must keep running and report why the program couldn't start.
import { openSync } from 'node:fs'
import { startProcess } from './start-process.ts'

try {
  for (;;) openSync('/dev/null', 'r')
} catch {
  // No more files can be opened.
}
let words = ''
const start = { command: '/bin/cat', args: [], cwd: '/', env: {}, signal: new AbortController().signal }
await startProcess(start, (chunk) => (words += chunk)).stopped
process.stdout.write(words)
