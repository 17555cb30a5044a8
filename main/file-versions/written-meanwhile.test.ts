/*
 * Runs shell commands as turns and lets somebody else write, save or move files between or during
 * them. Most tests then check two things: the text is gone from the programs' folder, and it can
 * still be found in the trash, the store of changes or the chat's own folder. A command that waits
 * for the person creates `started` and polls for `saved`, so the two sides take turns by means of
 * files alone. The last tests let a turn end while its command still runs, and ask for the offer
 * again until it has changed.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { announcePersonsFile } from '../base/files/persons-files.ts'
import { changesDir } from '../shell/changes/journal.ts'
import { openPrograms, type Programs } from './undo/programs.fixture.ts'

let programs: Programs
const at = (name: string) => programs.at(name)
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

/**
 * Searches at any depth and joins everything, so a test needn't know under which name or in which
 * folder a copy is kept.
 */
const textIn = (place: string): string =>
  readdirSync(place, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(path.join(entry.parentPath, entry.name), 'utf8'))
    .join('\n')

/** What can come back: what is in the trash, in the store and among the chat's versions. */
const kept = () =>
  [programs.trash, changesDir(), workDir(programs.turns.chatId)].map((place) => (existsSync(place) ? textIn(place) : '')).join()

test.each([
  ['took the name of a file that the turn had changed and moved', ['echo 1 > a.txt; mv a.txt b.txt', 'rm a.txt']],
  ['was moved onto a file that the turn had changed', ['echo 1 > b.txt', 'mv a.txt b.txt', 'rm b.txt']],
  ['was moved onto a file that the turn had made', ['echo 1 > made.txt', 'mv a.txt made.txt', 'rm made.txt']],
  ['was in a file that the turn had changed and then moved', ['echo 1 > a.txt', 'mv a.txt c.txt', 'rm c.txt']],
  ['was in a file that the turn had changed and then moved onto another', ['echo 1 > a.txt', 'mv a.txt b.txt', 'rm b.txt']],
  ['was in a file that the turn had made and then moved', ['mv a.txt c.txt; echo 1 > a.txt', 'mv a.txt b.txt', 'rm b.txt']],
  ['was moved into a new folder', ['echo 1 > b.txt', 'mkdir new; mv a.txt new', 'rm -r new']],
  ['was moved into a new folder by the same command that removed it', ['echo 1 > b.txt', 'mkdir new; mv a.txt new; rm -r new']],
  ['was moved by a program', ['echo 1 > made.txt', `python3 -c "import os; os.replace('a.txt', 'made.txt')"`, 'rm made.txt']],
])('keeps a copy of what somebody wrote during the turn if it %s and was then removed', async (_, [first, ...then]) => {
  // Neither file holds the person's text at first, so a copy that is found later must come from
  // what is written between the commands.
  for (const name of ['a.txt', 'b.txt']) writeFileSync(at(name), 'old')
  // In the first row, a.txt gets 1 and becomes b.txt, the person writes a new a.txt, and `rm
  // a.txt` removes that one. What the turn noted about a.txt before is then about another file.
  await programs.turn(first, () => writeFileSync(at('a.txt'), 'by the person'), ...then)
  // Shows that the last command really took the text away. A copy elsewhere would otherwise say
  // nothing about a removal.
  expect(textIn(programs.folder)).not.toContain('by the person')
  expect(kept()).toContain('by the person')
})

/** The command waits here for the person. */
const WAITS = 'touch started; while [ ! -e saved ]; do sleep 0.02; done'

/**
 * Lets the person act in the middle of a command that waits. The watcher has to be running before
 * the turn is awaited, because the command goes no further until `saved` exists. Both files appear
 * in `from`, where the command runs.
 */
async function turnWith(command: string, person: () => unknown, from = '.') {
  const acted = vi
    .waitFor(() => readFileSync(at(`${from}/started`)), 10_000)
    .then(async () => {
      await person()
      // Comes after the person is done, since the command goes on as soon as this file exists.
      writeFileSync(at(`${from}/saved`), '')
    })
  await programs.turn(`cd ${from}; ${command}`)
  await acted
}

test.each([
  ['removes', `${WAITS}; rm a.txt`],
  ['overwrites', `${WAITS}; date > a.txt`],
  ['changed before and removes', `echo 1 > a.txt; ${WAITS}; rm a.txt`],
  ['changed before and overwrites', `echo 1 > a.txt; ${WAITS}; date > a.txt`],
  ['changed by a program before and removes', `sed -i s/old/new/ a.txt; ${WAITS}; rm a.txt`],
  ['removed before and removes again', `rm a.txt; ${WAITS}; rm a.txt`],
  ['made before and removes', `echo 1 > made.txt; mv made.txt a.txt; ${WAITS}; rm a.txt`],
  ['removes with its folder', `${WAITS}; rm -r "$PWD"/*`],
])('keeps a copy of what the person saves during a command in a file that the command %s', async (_, command) => {
  writeFileSync(at('a.txt'), 'old')
  await turnWith(command, () => {
    const bytes = Buffer.from('by the person')
    // Read before the rename below, so it describes the file that is about to be replaced. It is
    // undefined where the command has already removed a.txt.
    const was = statSync(at('a.txt'), { throwIfNoEntry: false })
    // Saves by renaming a new file over the old one. The name then leads to another file than the
    // one that the command may have changed before.
    writeFileSync(at('new'), bytes)
    renameSync(at('new'), at('a.txt'))
    announcePersonsFile({ at: at('a.txt'), saved: { bytes, was } })
  })
  expect(textIn(programs.folder)).not.toContain('by the person')
  expect(kept()).toContain('by the person')
})

test('keeps a copy of what the person moves back by undoing a reply if a running command then removes it', async () => {
  mkdirSync(at('songs'))
  writeFileSync(at('songs/a.txt'), 'by the person')
  const reply = await programs.turn('mv songs/a.txt a.txt')
  // A move alone leaves no copy, so the one found at the end must come from the later removal.
  expect(kept()).not.toContain('by the person')
  const undo = async () => {
    await reply.undo()
    expect(readFileSync(at('songs/a.txt'), 'utf8')).toBe('by the person')
  }
  // The command runs in `songs`, where a.txt is missing until the undo moves it back.
  await turnWith(`${WAITS}; rm a.txt`, undo, 'songs')
  expect(textIn(programs.folder)).not.toContain('by the person')
  expect(kept()).toContain('by the person')
})

test('keeps a copy of what a command removes after its turn has ended, which its Undo brings back, too', async () => {
  // The turn has to return while its command still waits, because `saved` is written only after
  // that.
  programs.yieldMs = 1000
  writeFileSync(at('a.txt'), 'by the person')
  const reply = await programs.turn(`${WAITS}; rm a.txt`)
  writeFileSync(at('saved'), '')
  // The removal follows at some moment after `saved` appears, so the offer is asked for until it
  // names a.txt.
  await vi.waitFor(async () => expect((await reply.offer())?.back.map(({ to }) => to)).toContain(at('a.txt')), 20_000)
  expect(kept()).toContain('by the person')
})

test('what still runs is named as in the chat', async () => {
  programs.yieldMs = 1000
  const reply = await programs.turn(
    `echo 1 > a.txt; python3 -c "import os, time
while not os.path.exists('saved'): time.sleep(0.02)"`,
  )
  const running = { name: 'Tries it', reason: 'Still running, and may change more' }
  await vi.waitFor(async () => expect((await reply.offer())?.stay).toEqual([running]), 20_000)
  writeFileSync(at('saved'), '')
  await vi.waitFor(async () => expect((await reply.offer())?.stay).toEqual([]), 20_000)
})
