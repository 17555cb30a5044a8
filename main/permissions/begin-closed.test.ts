/*
 * Checks what a new workspace takes over from others on the same computer. Each test writes
 * permission files into machine folders beside the new workspace's own, runs beginClosed and reads
 * the settings that it made.
 */
import { mkdirSync, renameSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../base/workspace-config.ts'
import { createChatDisk, rule } from '../shell/file-system/chat-disk.fixture.ts'
import { beginClosed } from './begin-closed.ts'
import { withFolderLevel } from './folder-level.ts'
import { reachOf } from './rules/reach.ts'
import { permissionsFileIn, readPermissionSettings, updatePermissionSettings } from './settings.ts'

test('a new workspace begins with what is closed in the others, except around it, and with nothing allowed', async () => {
  const disk = createChatDisk()
  for (const name of ['Diary', 'Moved']) mkdirSync(disk.at(name))
  await updatePermissionSettings((settings) => withFolderLevel(settings, disk.at('Moved'), 'never'))
  const other = (name: string) => permissionsFileIn(path.join(path.dirname(disk.machineDir), name))
  // These settings become another workspace's. They have to bring along what was noted about
  // Moved, or the last check couldn't recognize it as There.
  renameSync(permissionsFileIn(disk.machineDir), disk.write(other('two'), ''))
  // Nobody has looked since.
  renameSync(disk.at('Moved'), disk.at('There'))
  // Of these, Diary and Notes are taken over. Tour and Asks aren't closed, and Tesselwick and the
  // home folder are left out because the new workspace is at or in them.
  const folders = { Diary: 'never', 'Diary/Tour': 'allow', Notes: 'readOnly', Asks: 'ask', Tesselwick: 'never', '.': 'readOnly' }
  const rules = Object.entries(folders).map(([name, level]) => rule(disk.at(name), level))
  const grants = [{ path: disk.at('Open'), grantedAt: '2026-01-01T00:00:00.000Z', source: 'card' }]
  const given = { chats: { a: { grants, appGrants: [], denials: [] } }, dangerouslyAllowEveryFolder: true }
  disk.write(other('three'), JSON.stringify({ ...given, folders: rules, places: { documents: 'never', downloads: 'allow' } }))
  // Notes is readOnly in three and never here: never wins, whichever file is read first. The allow
  // doesn't reopen Diary.
  disk.write(other('four'), JSON.stringify({ folders: [rule(disk.at('Notes'), 'never'), rule(disk.at('Diary'), 'allow')] }))
  // Settings that can't be parsed are skipped, and the other workspaces still count.
  disk.write(other('damaged'), '{')

  await beginClosed()
  const { chats, dangerouslyAllowEveryFolder, folders: closed, places } = readPermissionSettings()
  const named = closed.map(({ level, path: at }) => `${level} ${path.relative(disk.home, at)}`)
  expect(named.toSorted()).toEqual(['never Diary', 'never Moved', 'never Notes'])
  expect([chats, dangerouslyAllowEveryFolder, places]).toEqual([{}, false, { documents: 'never' }])
  // The rule still names Moved. Only the noted identity leads from it to There.
  const { rules: made } = await disk.layout()
  expect(reachOf(made, disk.at('There/a.txt'), 'read').level).toBe('never')
})

test('a place around the new workspace isn’t closed in it', async () => {
  const disk = createChatDisk()
  const documents = disk.at('Documents')
  renameSync(disk.at('Tesselwick'), documents)
  disk.write(
    permissionsFileIn(path.join(path.dirname(disk.machineDir), 'two')),
    JSON.stringify({ places: { documents: 'never', desktop: 'readOnly' } }),
  )
  // The workspace is now the Documents folder itself, so closing documents would close the
  // workspace. Desktop isn't around it and keeps its level.
  setWorkspaceConfig({ ...getWorkspaceConfig(), rootDir: documents })
  await beginClosed()
  expect(readPermissionSettings().places).toEqual({ desktop: 'readOnly' })
})
