/*
 * Checks how the exit code and the platform decide the answer of `allowThroughProtection`, and
 * which script it passes on. The fake runner starts nothing and keeps the last argument of each
 * call.
 */
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { expect, test } from 'vitest'
import { allowThroughProtection } from './allow-through-protection.ts'

const ended = { signal: null, stdout: '', stderr: '', timedOut: false, truncated: false }

test('lets programs through with the administrator’s yes, whatever quotes their paths hold', async () => {
  const asked: string[] = []
  const answer =
    (code: number): RunProgram =>
    async (_program, args) => {
      asked.push(args.at(-1)!)
      return { ...ended, code }
    }
  const programs = ['C:\\Ann’s\\a.exe', "C:\\It's; b.exe"]
  expect(await allowThroughProtection(programs, { platform: 'win32', run: answer(0) })).toBe('allowed')
  expect(await allowThroughProtection(programs, { platform: 'win32', run: answer(1223) })).toBe('canceled')
  expect(await allowThroughProtection(programs, { platform: 'win32', run: answer(1) })).toBe('failed')
  expect(await allowThroughProtection(programs, { platform: 'linux', run: answer(0) })).toBe('failed')
  // The script travels as base64 of UTF-16LE text, found here as the first run of 40 or more such
  // characters. Inside a quoted path, both ' and ’ must be doubled, since PowerShell takes either
  // as the end of the string.
  const [encoded] = /[\w+/=]{40,}/.exec(asked[0])!
  expect(Buffer.from(encoded, 'base64').toString('utf16le')).toBe(
    "Add-MpPreference -ControlledFolderAccessAllowedApplications 'C:\\Ann’’s\\a.exe','C:\\It''s; b.exe'",
  )
})
