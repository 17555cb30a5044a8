/*
 * Runs the installer on a bundle in a temporary folder, with a `run` that plays both `ditto` and
 * `codesign`. The flag `isSignedAlike` decides whether the verification passes, so the same
 * installer is first refused and then let through.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { expect, test, vi } from 'vitest'
import { macInstaller } from './mac-installer.ts'

/** What `codesign` prints on standard error. */
const SIGNED = 'Executable=/Applications/T.app/Contents/MacOS/T\ndesignated => identifier "t" and anchor apple generic\n'

test('a bundle is only replaced by one with the same signature', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'mac-'))
  const bundle = path.join(folder, 'T.app')
  const ownFile = path.join(bundle, 'Contents/main.js')
  mkdirSync(path.dirname(ownFile), { recursive: true })
  writeFileSync(ownFile, 'old')
  let isSignedAlike = false
  const asked: string[] = []
  const run: RunProgram = async (program, args) => {
    if (program.endsWith('ditto')) {
      const next = path.join(args[3], 'T.app/Contents')
      mkdirSync(next, { recursive: true })
      writeFileSync(path.join(next, 'main.js'), 'new')
    }
    if (args[0] === '--verify') asked.push(args[3])
    // A code other than 0 makes the installer throw the text from standard error, hence `codesign:
    // not satisfied` below.
    const code = args[0] === '--verify' && !isSignedAlike ? 3 : 0
    return {
      code,
      signal: null,
      stdout: '',
      stderr: args[0] === '-d' ? SIGNED : code ? 'not satisfied' : '',
      timedOut: false,
      truncated: false,
    }
  }
  const leave = vi.fn<(options?: object) => void>()
  const installer = (await macInstaller({ ownFile, run, leave }))!

  await expect(installer.prepare!('T.zip')).rejects.toThrow('codesign: not satisfied')
  // The failed `prepare` left no bundle marked as ready, so this stops before the old one is
  // moved.
  await expect(installer.install('T.zip', '')).rejects.toThrow('still getting the update ready')
  expect([readFileSync(ownFile, 'utf8'), leave.mock.calls]).toEqual(['old', []])

  isSignedAlike = true
  await installer.prepare!('T.zip')
  await installer.install('T.zip', '')
  expect([readFileSync(ownFile, 'utf8'), leave.mock.calls]).toEqual(['new', [[{ restart: true }]]])
  expect(asked[0]).toBe('-R=identifier "t" and anchor apple generic')
  // The hidden `.T.app.update` folder stays behind after the install, so names that begin with a
  // dot are left out.
  expect([existsSync(`${bundle}.old`), readdirSync(folder).filter((name) => !name.startsWith('.'))]).toEqual([false, ['T.app']])
  // No folder in this path ends in `.app`, so there is no bundle to replace.
  expect(await macInstaller({ ownFile: '/opt/t/main.js', run, leave })).toBeUndefined()
})
