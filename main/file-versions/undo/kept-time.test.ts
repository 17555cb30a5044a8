import { readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { giveTime } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openPrograms, type Programs } from './programs.fixture.ts'

let programs: Programs
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

// `exiftool -P` and services that keep files the same on several computers do that, and a rating is as long as the one before.
test.each([
  ['in place', false, 0],
  ['in place, with an earlier time', false, 3600],
  ['by a new file', true, 0],
])('undo leaves what another program has saved %s since, although size and time are as before', async (_, isNew, earlier) => {
  const large = Buffer.alloc(isNew ? 11 * 1024 * 1024 : 0)
  const photo = programs.at('photo.jpg')
  writeFileSync(photo, Buffer.concat([Buffer.from('artist Ada\0 rating 1\0'), large]))
  const reply = await programs.turn(`sed -i 's/Ada/Bea/' photo.jpg`)
  const { mtimeMs } = statSync(photo)
  const saved = isNew ? `${photo}_tmp` : photo
  writeFileSync(saved, readFileSync(photo, 'latin1').replace('rating 1', 'rating 5'), 'latin1')
  giveTime(saved, mtimeMs - earlier * 1000)
  renameSync(saved, photo)
  await reply.undo().catch(() => {})
  expect(readFileSync(photo, 'latin1')).toContain('rating 5')
})

test('a file goes back also if the person has given it another name and back, and if the agent had set its time', async () => {
  for (const name of ['a.jpg', 'b.jpg']) writeFileSync(programs.at(name), 'old\0')
  const reply = await programs.turn('sed -i s/old/new/ *.jpg', `python3 -c "import os; os.utime('a.jpg', (1e9, 1e9))"`)
  for (const name of ['a.jpg', 'b.jpg']) {
    renameSync(programs.at(name), programs.at('c.jpg'))
    renameSync(programs.at('c.jpg'), programs.at(name))
  }
  await reply.undo()
  expect(['a.jpg', 'b.jpg'].map((name) => readFileSync(programs.at(name), 'utf8'))).toEqual(['old\0', 'old\0'])
})
