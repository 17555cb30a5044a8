/*
 * Provides two small programs that tests run in place of the Mac helper and osascript, and the
 * function that writes them to disk. Their sources are strings, so a line break within their own
 * strings is written with two backslashes here. The helper picks its answer by command and by the
 * --calendar flag. For "Endless" it stores its process id, prints nothing and lets a timer keep it
 * alive for a minute, which gives a test time to stop it.
 */
import { writeFileSync } from 'node:fs'
import path from 'node:path'

/** Writes a program in JavaScript, and returns its path. */
export function writeProgram(folder: string, name: string, source: string): string {
  const at = path.join(folder, name)
  // The #! line names the Node that runs the tests, and the mode makes the file executable, so it
  // can be started by its path like the real program.
  writeFileSync(at, `#!${process.execPath}\n${source}`, { mode: 0o755 })
  return at
}

/** Replaces the Mac helper. It accepts the same commands, and its arguments decide the result. */
export const MAC_HELPER = `
const { writeFileSync } = require('node:fs')
const [command, ...flags] = process.argv.slice(2)
const value = (name) => flags[flags.indexOf('--' + name) + 1]
const end = (code, words = '') => { process.stderr.write(words); process.exit(code) }
const event = { allDay: false, calendar: 'Work', end: null, location: null, start: '2026-10-14T09:00:00+02:00', title: 'Choir' }
const answers = {
  calendars: () => [{ account: 'iCloud', name: 'Work', writable: true, color: 'red' }],
  events: () => {
    switch (value('calendar')) {
      case 'Private': return end(2, 'macOS keeps Tesselwick out of calendars.\\n')
      case 'Silent': return end(1)
      case 'Odd': return 'not JSON'
      case 'Endless': return setTimeout(() => {}, 60_000) && writeFileSync(value('search'), String(process.pid))
      case 'Huge': return Array.from({ length: 40_000 }, () => ({ ...event, title: 'x'.repeat(200) }))
      default: return [{ ...event, title: flags.join(' ') }]
    }
  },
  'add-event': () => ({ added: value('title'), calendar: 'Home', start: null }),
}
const answer = answers[command]()
if (answer !== undefined) process.stdout.write(typeof answer === 'string' ? answer : JSON.stringify(answer))
`

/** Replaces osascript: it records what it gets, and its first value decides how it ends. */
export const OSASCRIPT = `
const { readFileSync, writeFileSync } = require('node:fs')
const [dash, ...values] = process.argv.slice(2)
const script = readFileSync(0, 'utf8')
writeFileSync(process.env.TEST_GIVEN, JSON.stringify({ dash, script, values }))
const recorded = JSON.parse(process.env.TEST_RECORDED)
const { code = 0, stderr = '', stdout = '' } = recorded[values[0]] ?? {}
process.stderr.write(stderr)
process.stdout.write(stdout + '\\n')
process.exitCode = code
`
