import { mkdirSync, renameSync } from 'node:fs'
import path from 'node:path'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { expect, onTestFinished, test } from 'vitest'
import { placeNow, shareMoves } from '../base/files/moves.ts'
import { openWorkspaceNotes } from '../base/files/moves/workspace-notes.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../base/workspace-config.ts'
import { letPermissionsFollow } from '../permissions/following/follow-moves.ts'
import { reachOf } from '../permissions/rules/reach.ts'
import { createChatDisk, rule } from '../shell/file-system/chat-disk.fixture.ts'

test('a closed folder that another computer renames is closed here under both names, whichever the sync service brings first', async () => {
  const disk = createChatDisk()
  const at = (name: string) => disk.at('Tesselwick/Files', name)
  mkdirSync(at('Diary'), { recursive: true })
  disk.set({ folders: [rule(at('Diary'), 'never')] })
  setWorkspaceConfig({ ...getWorkspaceConfig(), deviceId: newDeviceId() })
  const ends = [letPermissionsFollow(), await shareMoves()]
  onTestFinished(() => ends.forEach((end) => end()))
  const levels = async () => {
    const { rules } = await disk.layout()
    return ['Diary', 'Book'].map((name) => reachOf(rules, path.join(at(name), 'May'), 'read').level)
  }
  expect(await levels()).toEqual(['never', 'allow'])

  const other = await otherComputer(disk.at('Tesselwick'))
  await other.note({ from: at('Diary'), to: at('Book') })
  await expect.poll(levels).toEqual(['never', 'never'])
  renameSync(at('Diary'), at('Book'))
  expect(await levels()).toEqual(['never', 'never'])
  await expect.poll(() => placeNow(at('Diary')), { timeout: 15_000 }).toBe(at('Book'))
  expect((await levels())[1]).toBe('never')
})

test('what another computer has moved twice before it arrives is found under each of its names', async () => {
  const disk = createChatDisk()
  const at = (name: string) => disk.at('Tesselwick/Files', name)
  mkdirSync(at('Trips/Rome'), { recursive: true })
  setWorkspaceConfig({ ...getWorkspaceConfig(), deviceId: newDeviceId() })
  onTestFinished(await shareMoves())
  const other = await otherComputer(disk.at('Tesselwick'))
  renameSync(at('Trips/Rome'), at('Trips/Roma'))
  renameSync(at('Trips'), at('Travels'))
  await other.note({ from: at('Trips/Rome'), to: at('Trips/Roma') })
  await other.note({ from: at('Trips'), to: at('Journeys') })
  await other.note({ from: at('Journeys'), to: at('Travels') })
  const names = ['Trips/Rome', 'Trips/Roma', 'Journeys/Roma', 'Travels/Roma']
  await expect.poll(() => names.map((name) => placeNow(at(name)))).toEqual(names.map(() => at('Travels/Roma')))
})

async function otherComputer(rootDir: string) {
  const notes = await openWorkspaceNotes({
    device: newDeviceId(),
    devicesDir: path.join(rootDir, '.tesselwick/devices'),
    rootDir,
    isFollowed: () => false,
    onAnnounced: () => {},
    onMoved: () => {},
    onError: () => {},
  })
  onTestFinished(notes.close)
  return notes
}
