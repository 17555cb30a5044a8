/*
 * Takes `whatDiskLacks` through its three answers in one real folder, by making first the lock and
 * then the link fail.
 */
import fs, { mkdtempSync, readdirSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { DatabaseSync } from 'node:sqlite'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { whatDiskLacks } from './own-folders.ts'

test('a disk on which no browser could open a window is told before one starts, and nothing is left there', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'own-folders-'))
  onTestFinished(() => {
    vi.restoreAllMocks()
    // This has to follow the restore, so that named imports get the real functions back.
    syncBuiltinESMExports()
  })
  expect(whatDiskLacks(folder)).toBeUndefined()
  const refuse = (fault: object) => () => {
    throw Object.assign(new Error('refused'), fault)
  }
  vi.spyOn(DatabaseSync.prototype, 'exec').mockImplementation(refuse({ errcode: 5 }))
  expect(whatDiskLacks(folder)).toBe('locks')
  vi.spyOn(fs, 'symlinkSync').mockImplementation(refuse({ code: 'ENOTSUP' }))
  // Without this, the named import of `symlinkSync` in the tested module would still be the real
  // function.
  syncBuiltinESMExports()
  expect(whatDiskLacks(folder)).toBe('links')
  expect(readdirSync(folder)).toEqual([])
})
