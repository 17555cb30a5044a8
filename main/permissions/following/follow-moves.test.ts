import { mkdirSync, renameSync } from 'node:fs'
import { expect, onTestFinished, test } from 'vitest'
import { moving } from '../../base/files/moves.ts'
import { createChatDisk, rule } from '../../shell/file-system/chat-disk.fixture.ts'
import { reachOf } from '../rules/reach.ts'
import { permissionsFileIn, readPermissionSettings } from '../settings.ts'
import { endingPrograms, letPermissionsFollow } from './follow-moves.ts'

function closedDiary() {
  const disk = createChatDisk()
  onTestFinished(letPermissionsFollow())
  disk.set({ folders: [rule(disk.at('Diary'), 'never'), rule(disk.at('Taken'), 'allow')] })
  for (const name of ['Diary', 'Taken']) mkdirSync(disk.at(name))
  const [from, to] = [disk.at('Diary'), disk.at('Book')]
  return {
    disk,
    from,
    to,
    rename: (work = async () => renameSync(from, to), into = to) => moving({ from, to: into, kind: 'moved', by: 'person' }, work),
    levels: async () => {
      const { rules } = await disk.layout()
      return ['Diary', 'Book', 'Taken'].map((name) => reachOf(rules, disk.at(name, 'May'), 'read').level)
    },
  }
}

test('a closed folder is closed at its new place before it is there, and its old rule goes afterwards', async () => {
  const { disk, levels, rename } = closedDiary()
  await rename(async () => {
    expect(await levels()).toEqual(['never', 'never', 'allow'])
    renameSync(disk.at('Diary'), disk.at('Book'))
  })
  expect(await levels()).toEqual(['allow', 'never', 'allow'])
})

test('a move that fails changes no permission, also if its new place had one', async () => {
  const { disk, levels, rename } = closedDiary()
  const before = readPermissionSettings()
  const fails = rename(async () => {
    expect(await levels()).toEqual(['never', 'allow', 'never'])
    throw new Error('taken')
  }, disk.at('Taken'))
  await expect(fails).rejects.toThrow('taken')
  expect(readPermissionSettings()).toEqual(before)
})

test('a closed folder stays where it is if its new place can’t be closed', async () => {
  const { disk, levels, rename } = closedDiary()
  const full = endingPrograms.from(async () => {
    throw Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' })
  })
  onTestFinished(full.give())
  await expect(rename()).rejects.toThrow('couldn’t be saved for its new place')
  expect(await levels()).toEqual(['never', 'allow', 'allow'])

  // A damaged file holds no rules that could follow, and everything is closed until it is reset.
  disk.write(permissionsFileIn(disk.machineDir), '{')
  await rename()
})
