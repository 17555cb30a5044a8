/*
 * Checks Undo where a save puts a new file in the place of the old one, so that a file can't be
 * followed by its identity on the disk alone. `add` saves like that as another program, and
 * `write` does the same but announces it as the app's editor. To save while a command is running,
 * `turnWith` and the command wait for each other: the command creates `started`, the test then
 * saves and creates `saved`, and the command goes on. Other tests move files or a whole folder
 * away instead.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { announcePersonsFile } from '../../base/files/persons-files.ts'
import { openPrograms, type Programs } from './programs.fixture.ts'

// The app and most programs save by a new file that takes the place of the old one.

let programs: Programs
const at = (name: string) => programs.at(name)
const read = (name: string) => readFileSync(at(name), 'utf8')
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

/** Adds a line as another program does. */
function add(name: string, line: string) {
  const text = `${read(name)}\n${line}\n`
  // The rename replaces the old file in one step, and the name then leads to a file with another
  // number on the disk.
  writeFileSync(at('new~'), text)
  renameSync(at('new~'), at(name))
  return Buffer.from(text)
}
/** The same in the app's own editor. */
function write(name: string, line: string) {
  // Both have to be read before `add` runs, which happens while the announcement is put together:
  // afterwards the old file is no longer at this name.
  const [had, was] = [readFileSync(at(name)), statSync(at(name))]
  announcePersonsFile({ at: at(name), saved: { bytes: add(name, line), had, was } })
}

const CHAPTER = 'one\n\ntwo\n\nthree\n'
/**
 * Writes into the file that is there, or makes it if `name` is new, while `sed -i` puts a new file
 * in its place. The text comes from `1.md` in either case. The loop keeps the script running until
 * the person has saved.
 */
const script = (name: string) => `python3 -c "
import os, time
t = open('1.md').read()
open('${name}', 'w').write(t.replace('one', 'ONE'))
open('started', 'w').close()
while not os.path.exists('saved'): time.sleep(0.02)"`
const SED = 'sed -i s/one/ONE/ 1.md; touch started; while [ ! -e saved ]; do sleep 0.02; done'

/** The person saves as soon as the command has written, while it still runs. */
async function turnWith(command: string, save: () => void, ...then: (string | (() => unknown))[]) {
  // Has to watch before the turn starts, since the turn can't end until `saved` exists. `finally`
  // creates that even if the save fails; the command would otherwise wait forever.
  const saved = vi
    .waitFor(() => statSync(at('started')), { timeout: 10_000, interval: 1 })
    .then(save)
    .finally(() => writeFileSync(at('saved'), ''))
  const reply = await programs.turn(command, ...then)
  // If the save or the wait for `started` has failed, the test fails here.
  await saved
  return reply
}

test.each([
  ['a script', script('1.md')],
  ['sed', SED],
])('what the person writes in a chapter after %s has changed it stays, and the rest is undone', async (_, command) => {
  writeFileSync(at('1.md'), CHAPTER)
  // Two saves in a row, each by a new file, so the second replaces one that the agent has never
  // written.
  const save = () => ['mine', 'mine, too'].forEach((line) => write('1.md', line))
  const reply = await turnWith(command, save, () => write('1.md', 'and this'), 'true')
  expect(read('1.md')).toBe(`${CHAPTER.replace('one', 'ONE')}\nmine\n\nmine, too\n\nand this\n`)
  expect((await reply.undo()).refused).toEqual([])
  expect(read('1.md')).toBe(`${CHAPTER}\nmine\n\nmine, too\n\nand this\n`)
})

// The commands are joined into one, and the person saves once in the middle of it. The later ones
// don't wait, as `saved` is there by then, and they change the file that the person has put there.
test.each([
  ['a script', [script('1.md'), script('1.md').replace(`'one', 'ONE'`, `'three', '3'`)]],
  ['sed', [SED, 'sed -i s/two/2/ 1.md', 'sleep 0.5', 'sed -i s/three/3/ 1.md']],
])('all goes back that %s has changed in a chapter before and after the person wrote there', async (_, commands) => {
  writeFileSync(at('1.md'), CHAPTER)
  const reply = await turnWith(commands.join('\n'), () => write('1.md', 'mine'))
  expect((await reply.offer())?.stay).toEqual([])
  await reply.undo()
  expect(read('1.md')).toBe(`${CHAPTER}\nmine\n`)
})

test('all goes back that commands have changed before and after a program saved there that keeps a backup', async () => {
  writeFileSync(at('1.md'), CHAPTER)
  // After this, the file that the agent changed is called `1.md~`, and `1.md` is a new one with
  // the same text and the person's line.
  const save = () => {
    const text = read('1.md')
    renameSync(at('1.md'), at('1.md~'))
    writeFileSync(at('1.md'), `${text}\nmine\n`)
  }
  // The text is read completely before `>` empties the file, which stays the same file on the
  // disk. `$(…)` drops the newline at the end and `echo` adds it again.
  const change = (from: string, to: string) => `t="$(sed s/${from}/${to}/ 1.md)"; echo "$t" > 1.md`
  const reply = await programs.turn(change('one', 'ONE'), save, change('two', '2'))
  await reply.undo()
  expect(read('1.md')).toBe(`${CHAPTER}\nmine\n`)
})

test.each([
  ['changed', '1.md'],
  ['made', '2.md'],
])('what another program saves in a file that a running script has %s is never taken for the script’s', async (_, name) => {
  writeFileSync(at('1.md'), CHAPTER)
  // `add` announces nothing, unlike `write` in the tests above. So the file stays as it is, even
  // with the script's `ONE` in it, and is told of.
  const reply = await turnWith(script(name), () => add(name, 'mine'))
  expect((await reply.offer())?.stay).toMatchObject([{ name, reason: 'Changed since', opens: expect.any(String) }])
  await reply.undo()
  expect(read(name)).toBe(`${CHAPTER.replace('one', 'ONE')}\nmine\n`)
})

test('files that the agent moved come back with what the person has saved in them while the agent went on', async () => {
  for (const name of ['a.txt', 'b.txt', 'c.txt']) writeFileSync(at(name), name)
  // One file is saved by the app's editor and one by another program, both in the new folder;
  // `c.txt` is left alone. The `ls` after it keeps the reply going beyond the saves.
  const save = () => {
    write('new/a.txt', 'mine')
    add('new/b.txt', 'mine')
  }
  const reply = await programs.turn('mkdir new && mv *.txt new', save, 'ls')
  expect(await reply.offer()).toMatchObject({ stay: [] })
  await reply.undo()
  const names = readdirSync(programs.folder)
  // These are all the names in the folder, so `new` is gone as well.
  expect(names.map((name) => [name, read(path.basename(name))])).toEqual([
    ['a.txt', 'a.txt\nmine\n'],
    ['b.txt', 'b.txt\nmine\n'],
    ['c.txt', 'c.txt'],
  ])
})

test('a file that the person moves away by another program, after an agent had changed it, is told of with what it held', async () => {
  writeFileSync(at('1.md'), CHAPTER)
  const reply = await turnWith(script('1.md'), () => renameSync(at('1.md'), at('best.md')))
  const stay = (await reply.offer())?.stay ?? []
  expect(stay.map(({ name, opens = '', reason }) => [name, reason, readFileSync(opens, 'utf8')])).toEqual([
    ['1.md', 'Moved or removed since', CHAPTER],
  ])
  await reply.undo()
  // Undo doesn't follow the file to its new name: it keeps the agent's `ONE`, and the text from
  // before can be opened from what `offer` tells.
  expect(read('best.md')).toBe(CHAPTER.replace('one', 'ONE'))
})

test('what an agent changed on a stick that was pulled out meanwhile has its earlier version once the stick is back', async () => {
  mkdirSync(at('stick/photos'), { recursive: true })
  for (const name of ['1.md', 'stick/photos/1.md']) writeFileSync(at(name), CHAPTER)
  // Renaming the folder to a place outside the test's folder stands for pulling out the stick. It
  // happens while the script still runs, after it has written there.
  const [there, away] = [at('stick'), `${programs.folder}-away`]
  const reply = await turnWith(script('stick/photos/1.md'), () => renameSync(there, away))
  // Has to come before `offer`, which looks at the disk as it is then. The `1.md` that it tells of
  // is the one on the stick, as the script only reads the other.
  renameSync(away, there)
  expect((await reply.offer())?.stay.map(({ name, opens = '' }) => [name, readFileSync(opens, 'utf8')])).toEqual([['1.md', CHAPTER]])
})
