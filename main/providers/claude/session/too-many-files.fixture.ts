// An app that has all the files open that it may, and starts a program: it goes on, and says why there is none.
import { openSync } from 'node:fs'
import { startProcess } from './start-process.ts'

try {
  for (;;) openSync('/dev/null', 'r')
} catch {
  // That was the last one.
}
let words = ''
const start = { command: '/bin/cat', args: [], cwd: '/', env: {}, signal: new AbortController().signal }
await startProcess(start, (chunk) => (words += chunk)).stopped
process.stdout.write(words)
