/*
 * Runs the services against a made-up Mac. Its native module answers from a table and records each
 * call, and its helper is a shell script that logs its arguments before it answers. The tests can
 * therefore check both what a caller gets and which of the two was asked, and how. The scripts are
 * really started through `runProgram`, so output, exit codes and error text take their normal
 * path.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { runProgram } from '../run-program.ts'
import type { NativeModule } from './mac-pieces.ts'
import { createMacServices } from './mac-services.ts'

/** A Mac whose native module returns these answers, and whose helper is a script. */
function macWith({ helper, ...answers }: { helper?: string } & Partial<Record<keyof NativeModule, unknown>>) {
  const folder = mkdtempSync(path.join(tmpdir(), 'mac-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const [program, asked] = [path.join(folder, 'helper'), path.join(folder, 'asked')]
  // Without a helper, no program is written and the services get `undefined`, as in a build that
  // lacks it.
  if (helper !== undefined) {
    writeFileSync(program, `#!/bin/sh\necho "$@" >> '${asked}'\n${helper}\n`)
    // A newly written file isn't executable, so the script couldn't be started without this.
    chmodSync(program, 0o755)
  }
  const calls: unknown[][] = []
  // Any method name works, and the answer is JSON text as from the real module. A method that the
  // test gave no answer for returns `undefined` instead of text.
  const module = new Proxy({} as NativeModule, {
    get:
      (_, name: keyof NativeModule) =>
      (...given: string[]) => {
        calls.push([name, ...given])
        return JSON.stringify(answers[name])
      },
  })
  const mac = createMacServices({ module, helper: helper === undefined ? undefined : program, run: runProgram })
  // The log is read when `asked` is called, so call it after the services have run. If the helper
  // never ran, there is no file and the list is empty.
  return { ...mac, calls, asked: () => (existsSync(asked) ? readFileSync(asked, 'utf8').trim().split('\n') : []) }
}
const CALENDAR = { bundleId: 'com.apple.iCal' }
const MAIL = { bundleId: 'com.apple.mail' }

test('without the native parts, a build still works for every caller', async () => {
  const none = createMacServices({ module: undefined, helper: undefined, run: runProgram })
  expect(await none.macAppAccess(MAIL, { request: true })).toBe('unknown')
  expect(await none.macAppAccess(CALENDAR, { request: true })).toBe('unknown')
  expect(await none.dataAccess('calendar')).toEqual({ status: 'unsupported' })
  expect(await none.renameExclusive('/a', '/b')).toBe(false)
  expect(await none.finderEntries('/')).toEqual([])
  expect(await none.fileIcon('/', 32)).toBeUndefined()
})

test.each([
  ['allowed', 'allowed'],
  ['not-asked', 'not-asked'],
  ['restricted', 'denied'],
  ['write-only', 'denied'],
  ['unsupported', 'unknown'],
])('Calendar, whose data is %s to the app, is %s', async (status, access) => {
  const { asked, calls, macAppAccess } = macWith({ helper: `echo '{"status":"${status}"}'` })
  expect(await macAppAccess(CALENDAR, { request: false })).toBe(access)
  expect(await macAppAccess(CALENDAR, { request: true })).toBe(access)
  // Two lines show that the second call asks the helper again instead of reusing the first answer,
  // and that only `request: true` adds the flag. The empty list shows that Calendar's access
  // doesn't involve the native module.
  expect([asked(), calls]).toEqual([['access calendar', 'access calendar --request'], []])
})

test('an answer that the helper cannot give does not count', async () => {
  await expect(macWith({ helper: 'echo "No such data" >&2; exit 1' }).dataAccess('mail')).rejects.toThrow('No such data')
  // The output is valid JSON and the script succeeds, but a status outside the known ones is
  // rejected rather than passed on.
  await expect(macWith({ helper: `echo '{"status":"perhaps"}'` }).dataAccess('calendar')).rejects.toThrow('Invalid')
})

test.each([
  [{ status: 'allowed' }, 'allowed'],
  [{ status: 'not-running' }, 'unknown'],
  [{ error: 'No such app' }, 'unknown'],
])('if Automation says %o, the app may control Mail: %s', async (automationStatus, access) => {
  const { calls, macAppAccess } = macWith({ automationStatus })
  expect(await macAppAccess(MAIL, { request: true })).toBe(access)
  await macAppAccess(MAIL, { request: false })
  // Each recorded call is the method's name, the bundle ID and then the request argument, so the
  // first two are skipped.
  expect(calls.map(([, , request]) => request)).toEqual(['request', ''])
})

test('a rename never replaces a file, and is left to others on disks that cannot guarantee this', async () => {
  const answering = (renameExclusive: unknown) => macWith({ renameExclusive }).renameExclusive('/a', '/b c')
  expect(await answering({ renamed: true })).toBe(true)
  // False means that nothing was renamed and the caller has to find another way. Other failures,
  // such as EEXIST below, reject with their code and the target path.
  expect(await answering({ code: 'ENOTSUP', error: 'Not supported' })).toBe(false)
  await expect(answering({ code: 'EEXIST', error: 'File exists' })).rejects.toMatchObject({ code: 'EEXIST', message: 'File exists: /b c' })
  await expect(answering({ renamed: 'yes' })).rejects.toThrow('Invalid')
})

test('the Finder’s information and pictures arrive unchanged', async () => {
  const entries = [{ name: 'Tour.key', package: true, kind: 'Keynote' }]
  expect(await macWith({ finderEntries: { entries } }).finderEntries('/')).toEqual(entries)
  await expect(macWith({ finderEntries: { error: 'No folder' } }).finderEntries('/')).rejects.toThrow('No folder')
  const { calls, fileIcon } = macWith({ fileIcon: { png: Buffer.from('picture').toString('base64') } })
  expect([Buffer.from((await fileIcon('/a', 64))!).toString(), calls]).toEqual(['picture', [['fileIcon', '/a', '64']]])
  // A missing picture is no failure for the caller, unlike a folder that can't be listed, which
  // rejects above.
  expect(await macWith({ fileIcon: { error: 'Nothing there' } }).fileIcon('/a', 64)).toBeUndefined()
})
