/*
 * Runs real shell and Python commands as an agent's turn in a folder of its own, then checks that
 * Undo restores what they removed, replaced or rewrote. A test writes its files, records their
 * state, runs the turn and compares the state again after the undo. The reply's offer tells
 * beforehand what would come back and what can't. Some tests also look into the trash, which keeps
 * items in `files` and their records in `info`.
 */
import { lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { NoTrashError } from '@tesselwick/shared/no-trash.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../base/workspace-config.ts'
import { addGrant } from '../permissions/grants/chat-grants.ts'
import { openPrograms, type Programs } from './undo/programs.fixture.ts'

let programs: Programs
/**
 * Looks up `programs` on every call, because each test gets a new one.
 */
const at = (name: string) => programs.at(name)
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

/**
 * Lists regular files with their size in bytes, such as "plan.txt 8". Folders, links and contents
 * don't show, so tests that depend on those compare them separately.
 */
const all = () =>
  readdirSync(programs.folder, { recursive: true, encoding: 'utf8' }).flatMap((name) =>
    lstatSync(at(name)).isFile() ? [`${name} ${readFileSync(at(name)).length}`] : [],
  )

test('what an agent’s rm removes comes back whole with the reply’s Undo, however large it is', async () => {
  mkdirSync(at('Photos/more'), { recursive: true })
  for (let number = 0; number < 41; number++)
    writeFileSync(at(`Photos/${number % 2 ? 'more/' : ''}${number}.jpg`), Buffer.alloc(number ? 1_000_000 : 12_000_000, number))
  for (const name of ['list.txt', 'Photos/titles.txt', 'Photos/places.txt']) writeFileSync(at(name), name)
  const was = all()
  // The first command removes only what it made itself, which must not come back. The second
  // changes three files before it removes the folder, so the trash holds places.txt with 1 byte
  // and titles.txt with none. Moving the folder back is therefore not enough: both had 17 bytes.
  const reply = await programs.turn(
    'mkdir made && echo x > made/x && rm -r made',
    `echo more >> list.txt && echo > Photos/places.txt && python3 -c "open('Photos/titles.txt', 'w')" && rm -r Photos`,
    'rm list.txt',
  )
  expect(all()).toEqual([])
  expect(readdirSync(path.join(programs.trash, 'files')).toSorted()).toEqual(['Photos', 'list.txt'])
  expect((await reply.offer())?.stay).toEqual([])
  expect((await reply.undo()).refused).toEqual([])
  expect(all()).toEqual(was)
  expect([readdirSync(path.join(programs.trash, 'files')), readdirSync(path.join(programs.trash, 'info'))]).toEqual([[], []])
})

test('what an agent removes comes back with Undo, also if the person wrote it while the clock was ahead', async () => {
  mkdirSync(at('trip'))
  for (const name of ['letter.txt', 'trip/list.txt']) writeFileSync(at(name), name)
  // What is as new as the turn would count as the turn's own.
  await pause(50)
  const was = all()
  const now = Date.now.bind(Date)
  // The disk takes its times from the system, not from Date.now. With this clock an hour behind,
  // the files seem to be written an hour after the turn. The original function is kept above, as
  // the replacement would otherwise call itself.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() - 60 * 60_000)
  onTestFinished(() => clock.mockRestore())
  const reply = await programs.turn('echo x > made.txt && rm made.txt letter.txt', 'rm -r trip')
  expect(all()).toEqual([])
  expect((await reply.undo()).refused).toEqual([])
  expect(all()).toEqual(was)
})

// Files are lost here without any rm. In the first row, 1.jpg replaces the film and 2.jpg replaces
// 1.jpg, so one file of 100,002 bytes is left of three. The last row also spells the same target
// in two ways.
test.each([
  ['one after the other', 'for each in film.mov 1.jpg 2.jpg; do mv "$each" 2024.jpg; done'],
  ['into a folder', `mkdir out && bash -c 'mv -- film.mov 1.jpg out && mv 2.jpg out/film.mov'`],
  ['over each other', 'mv -f 1.jpg film.mov && mv 2.jpg ./film.mov'],
])('what an agent’s mv replaces when it moves files %s comes back with Undo, however large it is', async (_, command) => {
  // The pictures differ by one byte so that the listing can tell them apart.
  for (const [name, size] of Object.entries({ 'film.mov': 12_000_000, '1.jpg': 100_001, '2.jpg': 100_002 }))
    writeFileSync(at(name), Buffer.alloc(size))
  await pause(50)
  const was = all()
  const reply = await programs.turn(command)
  expect(all()).not.toEqual(was)
  expect((await reply.offer())?.stay).toEqual([])
  expect((await reply.undo()).refused).toEqual([])
  expect([all(), readdirSync(path.join(programs.trash, 'files'))]).toEqual([was, []])
})

test('what can’t go to the trash comes back from the store, and a name that is no text is said to be gone', async () => {
  const names = () => readdirSync(programs.folder, 'latin1').toSorted()
  for (const name of ['tab\tend', 'line\nend']) writeFileSync(at(name), name)
  // The path is given as bytes because a string would be written as UTF-8, in which a lone E9 byte
  // is invalid. The names are read as latin1 for the same reason.
  writeFileSync(Buffer.from(`${programs.folder}/caf\xE9`, 'latin1'), 'written by an old program')
  const first = await programs.turn(`bash -c 'rm *'`)
  expect(readdirSync(path.join(programs.trash, 'files'))).toEqual(['line\nend', 'tab\tend'])
  expect((await first.offer())?.stay).toMatchObject([{ reason: 'Changed by a program, so no copy was kept' }])
  await first.undo()
  expect(names()).toEqual(['line\nend', 'tab\tend'])

  const full = new NoTrashError('the disk is full', { cause: withCode('ENOSPC', 'No room') })
  // From here on the trash refuses everything. The command still removes its file, so Undo can't
  // rely on the trash to bring it back.
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { trashItem: () => Promise.reject(full) }))
  const reply = await programs.turn(`rm -f tab*`)
  expect(names()).toEqual(['line\nend'])
  await reply.undo()
  expect(names()).toEqual(['line\nend', 'tab\tend'])
})

test('what the person gave to the chat goes to the trash even if the folder for temporary files around it is removed', async () => {
  const temp = path.join(programs.turns.root, 'temp')
  const project = path.join(temp, 'build/project')
  mkdirSync(project, { recursive: true })
  for (const file of [path.join(project, 'plan.txt'), path.join(temp, 'build/made.o')]) writeFileSync(file, file)
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { tempFolders: [temp] }))
  await addGrant(programs.turns.chatId, { path: project, source: 'card' })
  await programs.turn(`rm -r '${temp}/build'`)
  // The granted project is in the trash by itself, not inside `build`, and the other file around
  // it is simply gone.
  expect([readdirSync(temp), readdirSync(path.join(programs.trash, 'files'))]).toEqual([[], ['project']])
})

// Removal and writing happen within one command, so the state between turns or commands doesn't
// show what was lost. The last row also makes a file that wasn't there before, which Undo has to
// take away.
test.each([
  ['anew', 'rm plan.txt; echo new > plan.txt'],
  ['anew by a script', `bash -c 'echo more >> plan.txt; rm plan.txt; echo new > plan.txt'`],
  ['from another file', 'rm plan.txt; mv list.txt plan.txt'],
  ['in a folder', `bash -c 'rm -r tour; mkdir tour; echo new > tour/plan.txt; echo more > tour/more.txt'`],
])('a file that one command removes and writes %s is as before after Undo', async (_, command) => {
  mkdirSync(at('tour'))
  const names = ['plan.txt', 'list.txt', 'tour/plan.txt']
  for (const name of names) writeFileSync(at(name), `The old ${name}`)
  // What is as new as the turn would count as the turn's own.
  await pause(50)
  const was = all()
  const { undo } = await programs.turn(command)
  expect((await undo()).refused).toEqual([])
  expect(all()).toEqual(was)
  // The old plan.txt and list.txt are both 16 bytes long, so the listing alone wouldn't notice if
  // one had ended up in the other's place.
  for (const name of names) expect(readFileSync(at(name), 'utf8')).toBe(`The old ${name}`)
})

// Writing or copying to link.txt changes target.txt and leaves the link as it is, whereas `ln -sf`
// replaces the file itself. Undo must therefore restore the target in one case and the name in the
// other.
test.each([
  ['a shell writes through a link', 'echo agent > link.txt; echo agent >> link.txt'],
  ['a copy is made over a link', 'cp other.txt link.txt'],
  ['a program writes through a link', `python3 -c "open('link.txt', 'w').write('agent')"`],
  ['a link takes a file’s place', 'ln -sf other.txt file.txt'],
  ['a program puts a link in a file’s place', `python3 -c "import os; os.remove('file.txt'); os.symlink('other.txt', 'file.txt')"`],
  ['a program puts a file in a folder’s place', `python3 -c "import shutil; shutil.rmtree('songs'); open('songs', 'w').write('x')"`],
])('Undo puts back exactly what was changed when %s', async (_, command) => {
  mkdirSync(at('songs'))
  for (const name of ['file.txt', 'other.txt', 'songs/a.txt', 'target.txt']) writeFileSync(at(name), name)
  symlinkSync('target.txt', at('link.txt'))
  // Unlike `all`, this tells a link from a file with the same text, and includes folders.
  const state = () =>
    readdirSync(programs.folder, { recursive: true, encoding: 'utf8' }).map((name) => {
      const stats = lstatSync(at(name))
      const what = stats.isSymbolicLink() ? `-> ${readlinkSync(at(name))}` : stats.isFile() ? readFileSync(at(name), 'utf8') : 'folder'
      return `${name}: ${what}`
    })
  const was = state()
  const reply = await programs.turn(command)
  expect(state()).not.toEqual(was)
  expect((await reply.undo()).refused).toEqual([])
  expect(state()).toEqual(was)
})

test.each([
  ['the shell', 'mv plan.txt aside', 'mv aside plan.txt'],
  ['a program', `python3 -c "import os; os.rename('plan.txt', 'aside')"`, `python3 -c "import os; os.replace('aside', 'plan.txt')"`],
])('Undo leaves a file alone that %s has moved aside and back again', async (_, aside, back) => {
  writeFileSync(at('plan.txt'), 'the plan')
  const reply = await programs.turn(aside, 'echo other > plan.txt', back)
  // The 8 bytes are the person's own text. The agent's "other" with its newline would be 6.
  expect(all()).toEqual(['plan.txt 8'])
  expect((await reply.offer())?.back ?? []).toEqual([])
})

test('a file that a program rewrote without naming it, and that was then replaced, gets back what it held at first', async () => {
  for (const name of ['plan.txt', 'other.txt']) writeFileSync(at(name), `the ${name}`)
  const was = all()
  // The name is put together in Python, so the command's text doesn't contain it. When mv replaces
  // the file, it already holds "30", and a copy made only then would bring back the wrong text.
  const reply = await programs.turn(`python3 -c "open('pl' + 'an.txt', 'w').write('30')"`, 'mv other.txt plan.txt')
  await reply.undo()
  expect(all()).toEqual(was)
})

test('a file that a program was given, rewrote and renamed is surely the reply’s doing', async () => {
  writeFileSync(at('plan.txt'), 'the plan')
  const was = all()
  // `chr(50)` is "2", so the command names plan.txt but not plan.txt2. Undo has to link the two,
  // remove the new name and restore the old text.
  const reply = await programs.turn(
    `python3 -c "import os, sys; at = sys.argv[1]; open(at, 'w').write('new'); os.rename(at, at + chr(50))" plan.txt`,
  )
  expect(all()).toEqual(['plan.txt2 3'])
  await reply.undo()
  expect(all()).toEqual(was)
})

test('what a command has moved until its turn ends comes back with Undo, even if the command goes on', async () => {
  programs.yieldMs = 1000
  const names = ['1.txt', '2.txt', '3.txt']
  for (const name of names) writeFileSync(at(name), name)
  await pause(50)
  const was = all()
  // The last loop waits for a file called `stop`, so the command is still running when the turn
  // ends. The callback holds the turn open until all three files have been moved.
  const reply = await programs.turn('mkdir sub; for f in *.txt; do mv "$f" "sub/$f"; done; while [ ! -e stop ]; do sleep 0.1; done', () =>
    vi.waitFor(() => expect(all()).toEqual(names.map((name) => `sub/${name} 5`))),
  )
  expect((await reply.undo()).refused).toEqual([])
  expect(all()).toEqual(was)
  // Lets the waiting command finish. It comes after the comparison, in which this file would be
  // one too many.
  writeFileSync(at('stop'), '')
})
