/*
 * Checks that a key folder is renamed only if the probe reports a disk that ignores case.
 */
import { renameSync, readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { fillFolder, temporaryFolder } from './actions/file-actions.fixture.ts'
import { settleKeyFolderCase } from './key-folder-case.ts'

test('the names of key folders get their original case back if the disk ignores it, and only there', async () => {
  const workspace = temporaryFolder()
  fillFolder(workspace, 'memory/', 'Skills/', 'notes/')
  const rename = async (from: string, to: string) => renameSync(from, to)
  // Without a `probe` the real one runs, and the empty list needs a disk that distinguishes case.
  expect(await settleKeyFolderCase(workspace, { rename })).toEqual([])
  const probe = async () => ({ caseSensitive: false, unicodeSensitive: true })
  // `Skills` already has its case and `notes` is no key folder.
  expect(await settleKeyFolderCase(workspace, { rename, probe })).toEqual(['Named the folder memory back to Memory'])
  expect(readdirSync(workspace).toSorted()).toEqual(['Memory', 'Skills', 'notes'])
})
