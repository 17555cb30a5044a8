/*
 * Checks that closed folders stay closed when other programs rename them. The tests close real
 * folders, rename them with renameSync, which the app isn't told of, and then ask for the layout,
 * where renamed folders are found again and get a rule of their own. The folders must have been
 * noted before the rename, either by updatePermissionSettings or by an earlier layout.
 */
import { mkdirSync, renameSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createChatDisk, rule } from '../../shell/file-system/chat-disk.fixture.ts'
import { withFolderLevel } from '../folder-level.ts'
import { reachOf } from '../rules/reach.ts'
import { readPermissionSettings, updatePermissionSettings } from '../settings.ts'
import { lostClosedPaths } from './follow-closed.ts'

type Disk = ReturnType<typeof createChatDisk>

/**
 * Gives the levels in the order of the names. Asking has an effect, because the layout follows
 * renames, so call this after each rename that should be noticed.
 */
const levels = async (disk: Disk, ...names: string[]) => {
  const { rules } = await disk.layout()
  return names.map((name) => reachOf(rules, disk.at(name, 'a.txt'), 'read').level)
}

test.each([
  { what: 'the folder', moves: [['Mine/Work/Diary', 'Mine/Work/Book']], now: 'Mine/Work/Book' },
  { what: 'a folder above it', moves: [['Mine', 'Ours']], now: 'Ours/Work/Diary' },
  {
    what: 'the folder, whose name another one got',
    moves: [
      ['Mine/Work/Diary', 'Mine/Work/Book'],
      ['Mine/Other', 'Mine/Work/Diary'],
    ],
    now: 'Mine/Work/Book',
  },
])('a closed folder stays closed if another program renames $what', async ({ moves, now }) => {
  const disk = createChatDisk()
  for (const name of ['Mine/Work/Diary', 'Mine/Other']) mkdirSync(disk.at(name), { recursive: true })
  await updatePermissionSettings((settings) => withFolderLevel(settings, disk.at('Mine/Work/Diary'), 'never'))
  // The order matters: in the third case, Diary has to be gone before Other can take its name.
  for (const [from, to] of moves) renameSync(disk.at(from!), disk.at(to!))
  // The old path stays closed as well, even for the folder that took its name, while the parent
  // stays open.
  expect(await levels(disk, now, 'Mine/Work/Diary', path.dirname(now))).toEqual(['never', 'never', 'allow'])
  // The new name counts like one that the person chose.
  renameSync(disk.at(now), disk.at(`${now} 2`))
  expect(await levels(disk, now, `${now} 2`)).toEqual(['never', 'never'])
})

test('folders that were closed before the app noted them, built-in places and folders behind links follow, too', async () => {
  const disk = createChatDisk()
  for (const name of ['Diary', 'Documents', 'Disk/Taxes']) mkdirSync(disk.at(name), { recursive: true })
  symlinkSync(disk.at('Disk'), disk.at('Linked'))
  disk.set({ folders: [rule(disk.at('Diary'), 'never'), rule(disk.at('Linked/Taxes'), 'never')], places: { documents: 'never' } })
  // Notes the folders while they still lie at their closed paths. After the renames, nothing would
  // connect Diary with Diary 2.
  await disk.layout()
  for (const name of ['Diary', 'Documents', 'Disk/Taxes']) renameSync(disk.at(name), disk.at(`${name} 2`))
  expect(await levels(disk, 'Diary 2', 'Documents 2', 'Disk/Taxes 2', 'Disk')).toEqual(['never', 'never', 'never', 'allow'])
  // Now the path in the rule, Linked/Taxes, leads nowhere, yet the folder that it closed stays
  // closed.
  renameSync(disk.at('Linked'), disk.at('Link'))
  expect(await levels(disk, 'Disk/Taxes 2')).toEqual(['never'])
})

test('what was allowed doesn’t follow, and what the person opens under its new name stays open', async () => {
  const disk = createChatDisk()
  mkdirSync(disk.at('Diary/Tour'), { recursive: true })
  mkdirSync(disk.at('Open'))
  disk.set({ folders: [rule(disk.at('Diary'), 'never'), rule(disk.at('Diary/Tour'), 'allow'), rule(disk.at('Open'), 'allow')] })
  await disk.layout()
  for (const name of ['Diary', 'Open']) renameSync(disk.at(name), disk.at(`${name} 2`))
  // Only the closed rule gets a counterpart at the new path. The allow stays with Diary/Tour, so
  // Tour now falls under the never of Diary 2.
  expect(await levels(disk, 'Diary 2/Tour')).toEqual(['never'])
  expect(readPermissionSettings().folders.map(({ level, path: at }) => `${level} ${path.relative(disk.home, at)}`)).toEqual([
    'never Diary',
    'allow Diary/Tour',
    'allow Open',
    'never Diary 2',
  ])
  // This changes the rule that following added. The one for the old path Diary is still never, and
  // it must not close the folder again as Diary 3.
  await updatePermissionSettings((settings) => withFolderLevel(settings, disk.at('Diary 2'), 'allow'))
  renameSync(disk.at('Diary 2'), disk.at('Diary 3'))
  expect(await levels(disk, 'Diary 3')).toEqual(['allow'])
})

test('a closed folder that isn’t found is named, until it comes back beside its place', async () => {
  const disk = createChatDisk()
  for (const name of ['Diary', 'far/away']) mkdirSync(disk.at(name), { recursive: true })
  await updatePermissionSettings((settings) => withFolderLevel(settings, disk.at('Diary'), 'never'))
  expect(await lostClosedPaths()).toEqual([])
  // This is not beside the old place, so the folder isn't found there and counts as lost.
  renameSync(disk.at('Diary'), disk.at('far/away/Diary'))
  // Whatever has its name now is closed, too.
  mkdirSync(disk.at('Diary'))
  // The new Diary is another folder than the noted one, so its path is closed and still named as
  // lost. The levels are asked for first, so the layout has looked for the folder by then.
  expect([await levels(disk, 'Diary'), await lostClosedPaths()]).toEqual([['never'], [disk.at('Diary')]])
  renameSync(disk.at('far/away/Diary'), disk.at('Book'))
  expect([await levels(disk, 'Diary', 'Book'), await lostClosedPaths()]).toEqual([['never', 'never'], []])
})
