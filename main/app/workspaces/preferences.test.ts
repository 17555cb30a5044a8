/*
 * Follows one preferences store through a first launch: no run, a run without a folder, then a
 * placed one. The run is state shared by the whole module, so the steps depend on their order. All
 * of them use the same temporary machine folder, where the preferences file lies.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { publisher } from '../../base/publisher.ts'
import { getWorkspacePreferences } from './preferences.ts'
import { beginRun, getResolvedWorkspace, placeRun, workspaceKeysDir } from './run.ts'

const machineDir = mkdtempSync(path.join(tmpdir(), 'preferences-'))
afterAll(() => rmSync(machineDir, { recursive: true }))

test('preferences wait for the workspace, keep the readable parts of a damaged file, and report each change', () => {
  expect(() => getWorkspacePreferences()).toThrow('No workspace is open')
  beginRun({ kind: 'unplaced', id: 'default', machineDir })
  expect(() => getResolvedWorkspace()).toThrow('no folder yet')
  const file = path.join(machineDir, 'preferences.json')
  // Three cases in one file: a valid value, a value of the wrong type, and a key that this version
  // doesn't know. The second falls back to its default, the third has to survive the next write.
  const damaged = '{"developerMode":true,"unpinnedExtensions":7,"later":1}'
  writeFileSync(file, damaged)
  const store = getWorkspacePreferences()
  expect(store.all()).toMatchObject({ developerMode: true, unpinnedExtensions: [] })
  let changes = 0
  const stop = publisher.subscribe('preferences.updated', () => {
    changes++
  })
  store.set('suggestNextMessage', false)
  stop()
  expect(changes).toBe(1)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ developerMode: true, suggestNextMessage: false, later: 1 })
  const [copy] = readdirSync(machineDir).filter((name) => name.includes('.unreadable-'))
  expect(readFileSync(path.join(machineDir, copy), 'utf8')).toBe(damaged)

  // Setup finds a folder for the workspace. What was chosen in the meantime is kept.
  placeRun({ id: 'default', isDefault: true, path: '/w', pinned: false, machineDir, workFoldersDir: '/work' })
  expect([getResolvedWorkspace().path, workspaceKeysDir()]).toEqual(['/w', path.join(machineDir, 'keys')])
  // The machine folder is still the same, and the store depends on that alone.
  expect(getWorkspacePreferences()).toBe(store)
})
