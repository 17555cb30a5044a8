/*
 * Checks that limits go with a folder that the app renames, copies, trashes or replaces, and that
 * a failed move leaves them as they were. The tests turn following on with letPermissionsFollow
 * and off again when they finish. Moves are announced through moving, which runs its work once the
 * new place is closed, or told afterwards through hasMoved. Results are read from newly made rules
 * or from the saved settings.
 */
import { mkdirSync, readdirSync, renameSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { hasMoved, moving } from '../../base/files/moves.ts'
import { isPassingName, PLACING_PREFIX } from '../../base/files/passing-names.ts'
import { createActionsIn } from '../../files/actions/actions-in.fixture.ts'
import { deleteReplaced } from '../../files/actions/trash/trash-thing.ts'
import { createLeftovers } from '../../files/finder-placing/leftovers.ts'
import { createChatDisk, rule } from '../../shell/file-system/chat-disk.fixture.ts'
import { reachOf } from '../rules/reach.ts'
import { permissionsFileIn, readPermissionSettings } from '../settings.ts'
import { view } from '../settings-view.ts'
import { endingPrograms, letPermissionsFollow } from './follow-moves.ts'

/**
 * No file named May is made in the folders: levels asks the rules about a path, so it can answer
 * for places that don't exist yet.
 */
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
    // The default work goes from Diary to Book whatever into says. A test that passes another new
    // place has to pass its own work too.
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
    // Taken has two rules at this point, never and then allow. The first one counts, so the limit
    // has to be put in front.
    expect(await levels()).toEqual(['never', 'allow', 'never'])
    throw new Error('taken')
  }, disk.at('Taken'))
  await expect(fails).rejects.toThrow('taken')
  // Only the limit written ahead is taken out. The allow rule for Taken stood behind it all along.
  expect(readPermissionSettings()).toEqual(before)
})

test('what has just been closed follows at once, in the midst of other moves', async () => {
  const disk = createChatDisk()
  onTestFinished(letPermissionsFollow())
  const move = (from: string, to: string) => hasMoved({ from: disk.at(from), to: disk.at(to), kind: 'moved', by: 'agent' })
  const closed = () => readPermissionSettings().folders.map((each) => `${each.level} ${path.relative(disk.home, each.path)}`)
  for (const name of ['Book', 'Letters']) mkdirSync(disk.at(name))
  // These moves concern no rule. They have the places that the settings name worked out before
  // Diary is closed, so an answer kept from then would miss it.
  for (const name of ['a', 'b', 'c']) await move(`${name}.txt`, `${name}.md`)
  disk.set({ folders: [rule(disk.at('Diary'), 'never')], places: { documents: 'never' } })
  await move('Diary', 'Book')
  expect(closed()).toEqual(['never Book'])
  // The system keeps documents elsewhere now.
  const told = { now: { documents: disk.at('Papers') }, earlier: {} }
  // No setting changes here, only where documents are. Papers is closed through the place, which
  // can't go along to Letters, so the move has to write a folder rule.
  disk.write(disk.at('.config/Tesselwick/known-folders.json'), JSON.stringify({ [disk.home]: told }))
  await move('Papers', 'Letters')
  expect(closed()).toEqual(['never Book', 'never Letters'])
})

test('a copy under way stays closed while other things move', async () => {
  const disk = createChatDisk()
  onTestFinished(letPermissionsFollow())
  mkdirSync(disk.at('Mine/Diary'), { recursive: true })
  disk.set({ folders: [rule(disk.at('Mine/Diary'), 'never')] })
  const copy = disk.at(`${PLACING_PREFIX}1`)
  await moving({ from: disk.at('Mine'), to: copy, kind: 'copied', by: 'person' }, async () => {
    mkdirSync(copy)
    // Mine/Diary hasn't been copied yet, so the rule for its copy is for a thing that doesn't
    // exist. A move removes such passing rules, unless they are among those in writtenAhead.
    await hasMoved({ from: disk.at('Song'), to: disk.at('Hymn'), kind: 'moved', by: 'agent' })
    const { rules } = await disk.layout()
    expect(reachOf(rules, path.join(copy, 'Diary/May'), 'read').level).toBe('never')
  })
})

test('a closed folder that another one replaces is closed until it is deleted or back', async () => {
  const { disk, from, levels } = closedDiary()
  const before = readPermissionSettings()
  const { putBack } = await deleteReplaced(createLeftovers({ read: () => [], change() {} }))(from)
  const aside = readdirSync(disk.home).find(isPassingName)!
  const { rules } = await disk.layout()
  expect(reachOf(rules, disk.at(aside, 'May'), 'read').level).toBe('never')
  await putBack()
  expect([await levels(), readPermissionSettings()]).toEqual([['never', 'allow', 'allow'], before])
})

test('a closed folder stays where it is if its new place can’t be closed', async () => {
  const { disk, levels, rename } = closedDiary()
  // Never calls the change it is given, so nothing is saved. closeAhead comes through here because
  // its changes count as closing.
  const full = endingPrograms.from(async () => {
    throw Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' })
  })
  onTestFinished(full.give())
  await expect(rename()).rejects.toThrow('couldn’t be saved for its new place')
  expect(await levels()).toEqual(['never', 'allow', 'allow'])

  // A damaged file holds no rules that could follow, and everything is closed until it is reset.
  disk.write(permissionsFileIn(disk.machineDir), '{')
  // endingPrograms still fails, so this only succeeds if nothing is written. It also proves that
  // the refused rename left Diary in place, since renameSync would otherwise find nothing there.
  await rename()
})

test('a closed folder stays closed through everything that the person does with it in Files', async () => {
  const disk = createChatDisk({ dangerouslyAllowEveryFolder: true })
  onTestFinished(letPermissionsFollow())
  const { actions, undo } = createActionsIn(disk.root)
  for (const name of ['Mine/Diary', 'Tour']) mkdirSync(disk.at(name), { recursive: true })
  disk.write(disk.at('Mine/Diary/May'), 'SECRET')
  disk.set({ folders: [rule(disk.at('Mine/Diary'), 'never'), rule(disk.at('Tour'), 'allow')], dangerouslyAllowEveryFolder: true })
  /** Where agents can read the diary, and which rules Settings shows. */
  const found = async () => {
    const { rules } = await disk.layout()
    // The search includes the trash, which is in the home folder here. Copies are counted because
    // a lost file would otherwise pass for a closed one.
    const copies = readdirSync(disk.home, { recursive: true, encoding: 'utf8' }).filter((name) => path.basename(name) === 'May')
    const shown = view(readPermissionSettings()).folders.map(({ level, path: folder }) => `${level} ${path.relative(disk.home, folder)}`)
    return {
      copies: copies.length,
      open: copies.filter((name) => reachOf(rules, disk.at(name), 'read').level !== 'never'),
      shown: shown.toSorted(),
    }
  }
  await actions.rename({ path: disk.at('Mine/Diary'), name: 'Book' })
  expect(await found()).toEqual({ copies: 1, open: [], shown: ['allow Tour', 'never Mine/Book'] })
  await actions.placeInto({ op: 'copy', folder: disk.at('Tour'), paths: [disk.at('Mine')] })
  expect(await found()).toEqual({ copies: 2, open: [], shown: ['allow Tour', 'never Mine/Book', 'never Tour/Mine/Book'] })
  const whole = await actions.trash({ path: disk.at('Tour/Mine') })
  const file = await actions.trash({ path: disk.at('Mine/Book/May') })
  expect(await found()).toEqual({ copies: 2, open: [], shown: ['allow Tour', 'never Mine/Book', 'never Tour/Mine/Book'] })
  // Tour/Mine is in the trash now, but its rule is renamed with Tour. Undo then puts the folder
  // back below Trip, where the rule is waiting.
  await actions.rename({ path: disk.at('Tour'), name: 'Trip' })
  await undo({ journalId: whole.journalId! })
  await undo({ journalId: file.journalId! })
  expect(await found()).toEqual({ copies: 2, open: [], shown: ['allow Trip', 'never Mine/Book', 'never Trip/Mine/Book'] })
  // Settings doesn't show passing rules, so the saved ones are counted too: those for the trash
  // are gone.
  expect(readPermissionSettings().folders).toHaveLength(3)
  await actions.placeInto({ op: 'move', folder: disk.at('Trip'), paths: [disk.at('Mine/Book/May')] })
  // The rule is for the folder and not for what was once in it: May now has the level of Trip,
  // which is allow.
  expect((await found()).open).toEqual(['Trip/May'])
})
