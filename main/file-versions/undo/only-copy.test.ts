/*
 * Checks what Undo leaves on the disk when it can't bring everything back to its old place. Each
 * test starts with two pictures in `Laptop` and lets replies copy or rewrite them with shell
 * commands. Before the undo, either the trash is emptied or a new file takes an old place. The
 * paths of the pictures left are then compared, so a lost copy and a surplus one both fail.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openPrograms, type Programs } from './programs.fixture.ts'

// What an agent has made can be all that is left of what it has removed.

let programs: Programs
beforeEach(async () => {
  programs = await openPrograms()
  mkdirSync(programs.at('Laptop'))
  for (const name of ['1.jpg', '2.jpg']) writeFileSync(programs.at(`Laptop/${name}`), `picture ${name}`)
})
afterEach(() => programs.close())

/**
 * Without `force`, `rmSync` throws if the trash has no `files` folder.
 */
const emptyTrash = () => rmSync(path.join(programs.trash, 'files'), { recursive: true })
const pictures = () => Object.keys(programs.all()).filter((name) => name.endsWith('.jpg'))

/** Programs do the same to move something to another disk. */
const COPY = 'mkdir Disk; cp -rp Laptop Disk/'
const REMOVE = 'rm -r Laptop'

test('undoing a move to another disk leaves the copies if the trash was emptied since', async () => {
  const reply = await programs.turn(`${COPY} && ${REMOVE}`)
  emptyTrash()
  expect(await reply.offer()).toMatchObject({ back: [], stay: [{ name: 'Laptop' }, { name: '1.jpg' }, { name: '2.jpg' }] })
  await reply.undo()
  expect(pictures()).toEqual(['Disk/Laptop/1.jpg', 'Disk/Laptop/2.jpg'])
})

test('also if a later reply has removed the originals', async () => {
  const replies = [await programs.turn(COPY), await programs.turn(REMOVE)]
  emptyTrash()
  // Newest first, so the removal is undone before the copying that it relied on.
  for (const { undo } of replies.toReversed()) await undo()
  expect(pictures()).toEqual(['Disk/Laptop/1.jpg', 'Disk/Laptop/2.jpg'])
})

test('a picture that a program saved anew stays in its new folder if another has taken its old place', async () => {
  // `mogrify` saves like this.
  const shrink = 'for p in *.jpg; do mv $p $p~ && echo small > $p && rm $p~; done'
  const reply = await programs.turn(`cd Laptop && ${shrink} && mkdir june && mv *.jpg june/`)
  writeFileSync(programs.at('Laptop/1.jpg'), 'next card')
  await reply.undo()
  // `Laptop/1.jpg` is the next card, so the small picture stays in `june`. The place of `2.jpg`
  // was free, so that one goes back with its old content.
  expect(pictures()).toEqual(['Laptop/1.jpg', 'Laptop/2.jpg', 'Laptop/june/1.jpg'])
  expect(readFileSync(programs.at('Laptop/2.jpg'), 'utf8')).toBe('picture 2.jpg')
})
