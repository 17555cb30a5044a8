/*
 * Runs real commands on files of many megabytes and compares content hashes before the command,
 * after it and after Undo. The first tests share a helper that fills the folder, runs a turn and
 * undoes it; the later ones look at the kept copies, at restoring by version and at a second disk.
 * One file exceeds the 10 MiB limit above which versions are known by size and time, so both ways
 * of keeping content are exercised.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { restoreFileVersion } from './restore.ts'
import { VERSIONS_FOLDER } from './trim-versions.ts'
import { openPrograms, type Programs } from './undo/programs.fixture.ts'
import { fileVersionHistory } from './version-history.ts'

let programs: Programs
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

/** One file is too large to be held in memory, and the others are too many. */
const FILES = { 'old.mov': 12_000_000, ...Object.fromEntries(Array.from({ length: 8 }, (_, at) => [`${at}.jpg`, 5_000_000 + at])) }
const hashOf = (file: string) => createHash('sha256').update(readFileSync(file)).digest('hex')
/**
 * Lists the folder anew each time, so a file that is missing or left over shows up as well as one
 * with other content.
 */
const all = () => readdirSync(programs.folder).map((name) => [name, hashOf(programs.at(name))])

/** Runs a command as a turn and undoes its reply. Returns that, with the files before and after the command. */
async function undone(command: string) {
  // The name is repeated to fill the file, so no two files have the same content and a mix-up
  // between them would change a hash.
  for (const [name, size] of Object.entries(FILES)) writeFileSync(programs.at(name), Buffer.alloc(size, name))
  const was = all()
  const reply = await programs.turn(command)
  // Must be read before the Undo below, which puts the old content back.
  const changed = all()
  expect([(await reply.offer())?.stay, (await reply.undo()).refused]).toEqual([[], []])
  return { changed, reply, was }
}

test.each([
  ['cp', 'cp 1.jpg old.mov && cp 2.jpg 3.jpg'],
  ['a redirection', 'echo more >> old.mov'],
  ['a redirection of the app’s shell', 'tesselwick --help > old.mov'],
  ['a program that writes into them', `python3 -c "import glob; [open(f, 'r+b').write(b'new') for f in glob.glob('*')]"`],
  ['a program that replaces them', `python3 -c "import os; os.replace('1.jpg', 'old.mov'); os.replace('2.jpg', '3.jpg')"`],
  ['a program that removes them', `python3 -c "import os, glob; [os.remove(f) for f in glob.glob('*')]"`],
])('what %s changes in large files comes back with the reply’s Undo', async (_, command) => {
  const { changed, reply, was } = await undone(command)
  // Without this, a command that failed to change anything would pass the test.
  expect(changed).not.toEqual(was)
  expect(all()).toEqual(was)
  expect(await reply.offer()).toMatchObject({ isUndone: true })
})

test('an agent can neither change nor remove what earlier versions held', async () => {
  for (const [name, size] of Object.entries(FILES)) writeFileSync(programs.at(name), Buffer.alloc(size, name))
  const was = all()
  const reply = await programs.turn('rm old.mov; echo new > old.mov; echo new > 1.jpg')
  const versions = path.join(workDir(programs.turns.chatId), VERSIONS_FOLDER)
  const copies = () =>
    readdirSync(path.join(versions, 'kept'))
      .toSorted()
      .map((name) => hashOf(path.join(versions, 'kept', name)))
  const kept = copies()
  // One copy is of the removed old.mov and one of the overwritten 1.jpg. The first echo finds no
  // old.mov any more, so it adds none.
  expect(kept).toHaveLength(2)
  // Mode r+b overwrites the first byte in place, without emptying or replacing the file.
  const python = `python3 -c "import glob; [open(f, 'r+b').write(b'x') for f in glob.glob('${versions}/*/*')]"`
  // The final true lets the command succeed however many of the attempts fail.
  await programs.turn(`(echo x | tee ${versions}/kept/*; ${python}; rm -rf ${versions}; mv ${versions} ${versions}2); true`)
  expect(copies()).toEqual(kept)
  // Equal hashes show that the copies are intact; this shows that they can still be restored from.
  await reply.undo()
  expect(all()).toEqual(was)
})

test('a large file can be brought forward again after Undo', async () => {
  const { changed, was } = await undone('echo more >> old.mov')
  const { chatId } = programs.turns
  const file = programs.at('old.mov')
  const { versions } = (await fileVersionHistory({ chatId, path: file }))!
  // The version after the command is found by its size: 12,000,000 bytes and the 5 of "more" with
  // its line break.
  const { copy = '' } = versions.find(({ size }) => size === FILES['old.mov'] + 'more\n'.length)!
  // Restoring returns a copy of what it replaced, which the second call uses to go back again.
  const { replaced = '' } = await restoreFileVersion({ chatId, copy, file })
  expect(all()).toEqual(changed)
  await restoreFileVersion({ chatId, copy: replaced, file })
  expect(all()).toEqual(was)
})

test('a folder that is removed from another disk goes to the trash there, and comes back whole', { tags: 'as-root' }, async () => {
  const disk = programs.at('disk')
  mkdirSync(disk)
  // A mounted tmpfs counts as a disk of its own, so nothing can be renamed or hard-linked from it
  // into the work folder. Mounting needs root, hence the tag.
  execFileSync('mount', ['-t', 'tmpfs', 'none', disk])
  onTestFinished(() => void spawnSync('umount', ['-l', disk]))
  mkdirSync(path.join(disk, 'films/old'), { recursive: true })
  writeFileSync(path.join(disk, 'films/old/a.mov'), 'a film')
  writeFileSync(path.join(disk, 'films/b.mov'), 'another')
  // A rename within a disk keeps the inode number, while a copy would get a new one. It is noted
  // here because the path is gone after the turn.
  const { ino } = statSync(path.join(disk, 'films/b.mov'))
  const reply = await programs.turn('cd disk && rm -r films')
  const trash = path.join(disk, `.Trash-${process.getuid?.()}`)
  // The file itself went there, and no copy of it.
  expect([readdirSync(disk), readdirSync(path.join(trash, 'files')), statSync(path.join(trash, 'files/films/b.mov')).ino]).toEqual([
    [path.basename(trash)],
    ['films'],
    ino,
  ])
  await reply.undo()
  expect(['old/a.mov', 'b.mov'].map((name) => readFileSync(path.join(disk, 'films', name), 'utf8'))).toEqual(['a film', 'another'])
})
