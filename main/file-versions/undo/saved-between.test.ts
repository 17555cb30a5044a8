/*
 * Has the agent and the person change the same text, during a reply or after it, and checks whose
 * words are left after Undo. Callbacks given to `programs.turn` save between two commands; a save
 * during a running command needs marker files on which both sides wait. What can be told apart
 * goes back, by lines or paragraphs, and the person's words stay. For the rest, `offer` lists the
 * file under `stay`, and `opens` leads to a copy of what it held before.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openPrograms, type Programs } from './programs.fixture.ts'

let programs: Programs
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

test('all that a reply added to a text goes, and nothing of the person, who saved there between its commands', async () => {
  const file = programs.at('list.txt')
  writeFileSync(file, 'one\n\ntwo\n\nthree\n\nfour\n')
  const reply = await programs.turn(
    `sed -i '2i first by the agent' list.txt`,
    () => writeFileSync(file, readFileSync(file, 'utf8').replace('four', 'by the person\nfour')),
    `sed -i '5i second by the agent' list.txt`,
  )
  await reply.undo()
  expect(readFileSync(file, 'utf8')).toBe('one\n\ntwo\n\nthree\n\nby the person\nfour\n')
  // The reply counts as undone although the file differs from the start, since what is left over
  // is the person's.
  expect((await reply.offer())?.isUndone).toBe(true)
})

test('a text gets back what the person had last left in it if what the reply did before can’t be told from their words', async () => {
  const file = programs.at('list.txt')
  writeFileSync(file, 'one\n')
  // Nobody has kept what the running command had left there.
  const saved = vi
    .waitFor(() => expect(existsSync(programs.at('started'))).toBe(true), 10_000)
    .then(() => {
      // The person's save includes the agent's first line, so it can't be told from their own.
      // `saved` has to come after it: that file ends the loop, and the last `echo` must append to
      // what the person wrote.
      writeFileSync(file, 'one\nfirst by the agent\nby the person\n')
      writeFileSync(programs.at('saved'), '')
    })
  const reply = await programs.turn(
    `bash -c 'echo first by the agent >> list.txt'; bash -c 'sleep 1; touch started; while [ ! -e saved ]; do sleep 0.02; done'; bash -c 'echo second by the agent >> list.txt'`,
  )
  await saved
  expect(await reply.offer()).toMatchObject({ back: [{ file }, {}], stay: [] })
  await reply.undo()
  // Just the line added after the person's save is gone. The agent's first one is still there, so
  // the file is then told of as changed since.
  expect(readFileSync(file, 'utf8')).toBe('one\nfirst by the agent\nby the person\n')
  expect((await reply.offer())?.stay).toMatchObject([{ name: 'list.txt', reason: 'Changed since' }])
})

test('a chapter of which both changed the same paragraph stays where it is, and what it held can be opened', async () => {
  const text = 'Captain Brandt slept.\n\nNobody spoke.\n'
  for (const name of ['1.md', '2.md', '3.md']) writeFileSync(programs.at(name), text)
  const reply = await programs.turn(`sed -i 's/Captain Brandt/The captain/' *.md; mv 3.md last.md`)
  // By the names after the turn, so `3.md` is `last.md` here. In `1.md` the person changes the
  // second paragraph, which the agent left alone; in the other two it is the first, where the
  // agent replaced the name.
  const mine = { '1.md': ['spoke.', 'spoke. Mine.'], '2.md': ['slept.', 'slept well.'], 'last.md': ['slept.', 'slept well.'] }
  for (const [name, [from, to]] of Object.entries(mine))
    writeFileSync(programs.at(name), readFileSync(programs.at(name), 'utf8').replace(from, to))
  const told = async () => (await reply.offer())?.stay.map(({ name, opens = '', reason }) => [name, reason, readFileSync(opens, 'utf8')])
  const stay = ['2.md', 'last.md'].map((name) => [name, 'Changed since', text])
  expect(await told()).toEqual(stay)
  await reply.undo()
  expect(Object.keys(mine).map((name) => readFileSync(programs.at(name), 'utf8'))).toEqual([
    'Captain Brandt slept.\n\nNobody spoke. Mine.\n',
    ...['2.md', 'last.md'].map(() => 'The captain slept well.\n\nNobody spoke.\n'),
  ])
  // Undo changes nothing about the two that stay: they are told of as before, with the same
  // earlier text, and nothing more can go back.
  expect([await told(), (await reply.offer())?.back]).toEqual([stay, []])
})

const CHAPTER = [
  'The captian slept.',
  'Nobody spoke for an houre.',
  'The see was calm.',
  'A gull cryed above the mast.',
  'Then it was morning.',
]
/**
 * Without changes this is the chapter as it was before the reply. Each pair replaces the first
 * match only.
 */
const chapter = (...changes: [string, string][]) =>
  `${changes.reduce((text, [from, to]) => text.replace(from, to), CHAPTER.join('\n\n'))}\n`
/**
 * Returns a function, so that it can be a step of a turn. The file is read when that step runs and
 * thus has what the agent wrote until then.
 */
const write = (file: string, from: string, to: string) => () => writeFileSync(file, readFileSync(file, 'utf8').replace(from, to))

test('a chapter that was corrected in several steps is put back but for the paragraph in which the person wrote, which is told of', async () => {
  const file = programs.at('chapter.md')
  writeFileSync(file, chapter())
  // The second command also changes the person's `Or two.` to `Or three.`, so their paragraph has
  // changes by the agent from before and after their save.
  const reply = await programs.turn(
    `sed -i 's/captian/captain/; s/houre/hour/' chapter.md`,
    write(file, 'an hour.', 'an hour. Or two.'),
    `sed -i 's/see/sea/; s/two/three/' chapter.md`,
    `sed -i 's/cryed/cried/' chapter.md`,
  )
  const [back] = (await reply.offer())?.back ?? []
  expect([back.file, back.isPart, readFileSync(back.opens ?? '', 'utf8')]).toEqual([file, true, chapter()])
  await reply.undo()
  // The person's paragraph is as they saved it: `three` is `two` again, but the earlier correction
  // from `houre` to `hour` stays with their words. The other paragraphs have their old mistakes
  // back.
  expect(readFileSync(file, 'utf8')).toBe(chapter(['houre.', 'hour. Or two.']))
  const after = await reply.offer()
  expect(after).toMatchObject({ back: [], isUndone: false, stay: [{ name: 'chapter.md', reason: 'Changed since' }] })
  expect(readFileSync(after?.stay[0].opens ?? '', 'utf8')).toBe(chapter())
  // Once the person has taken their words out, the rest can go back, too.
  write(file, ' Or two.', '')()
  await reply.undo()
  expect([readFileSync(file, 'utf8'), (await reply.offer())?.isUndone]).toEqual([chapter(), true])
})

test('a chapter of which every paragraph was corrected is put back but for the one that the person changed afterwards', async () => {
  const file = programs.at('chapter.md')
  writeFileSync(file, chapter())
  const reply = await programs.turn(`sed -i 's/captian/captain/; s/houre/hour/; s/see/sea/; s/cryed/cried/; s/Then it/It/' chapter.md`)
  write(file, 'was calm', 'was very calm')()
  expect((await reply.offer())?.back).toMatchObject([{ file, isPart: true }])
  await reply.undo()
  // The third paragraph keeps the agent's `sea` next to the person's `very`. The other four are as
  // before the reply.
  expect(readFileSync(file, 'utf8')).toBe(chapter(['see was calm', 'sea was very calm']))
})
