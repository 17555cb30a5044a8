/*
 * Builds by hand what an undo leaves when it stops halfway, then checks that Undo finishes the
 * work and that the reply counts as undone.
 */
import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { openPrograms } from './programs.fixture.ts'

test.each([
  ['rmdir Photos/Easter', 'Photos/Easter'],
  ['rm -r Photos', 'Photos'],
])('an undo that was cut off once the folder was back can be finished: %s', async (remove, folder) => {
  const programs = await openPrograms()
  const at = (name: string) => programs.at(name)
  mkdirSync(at('Photos/Easter'), { recursive: true })
  for (const name of ['1.jpg', '2.jpg', '3.jpg']) writeFileSync(at(`Photos/Easter/${name}`), name)
  const was = programs.all()
  const reply = await programs.turn(`mkdir Sorted && mv Photos/Easter/* Sorted && ${remove}`)
  // After rm -r Photos, the trash holds Photos with the empty Easter inside; after rmdir, it holds
  // Easter alone.
  renameSync(path.join(programs.trash, 'files', path.basename(folder)), at(folder))
  // One of three pictures is back, so 2.jpg and 3.jpg are still in Sorted.
  renameSync(at('Sorted/1.jpg'), at('Photos/Easter/1.jpg'))

  expect((await reply.offer())?.stay).toMatchObject([{ name: '1.jpg', reason: 'As before this reply', opens: at('Photos/Easter/1.jpg') }])
  await reply.undo()
  expect(programs.all()).toEqual(was)
  expect(await reply.offer()).toMatchObject({ isUndone: true, stay: [] })
  await programs.close()
})
