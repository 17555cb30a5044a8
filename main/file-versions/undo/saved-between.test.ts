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
  expect((await reply.offer())?.isUndone).toBe(true)
})

test('what can’t be told from the person’s words stays, and then the reply is not undone', async () => {
  const file = programs.at('list.txt')
  writeFileSync(file, 'one\n')
  // Nobody has kept what the running command had left there.
  const saved = vi
    .waitFor(() => expect(existsSync(programs.at('started'))).toBe(true), 10_000)
    .then(() => {
      writeFileSync(file, 'one\nfirst by the agent\nby the person\n')
      writeFileSync(programs.at('saved'), '')
    })
  const reply = await programs.turn(
    `bash -c 'echo first by the agent >> list.txt'; bash -c 'sleep 1; touch started; while [ ! -e saved ]; do sleep 0.02; done'; bash -c 'echo second by the agent >> list.txt'`,
  )
  await saved
  const stay = [{ name: 'list.txt', reason: 'Changed since' }]
  expect(await reply.offer()).toMatchObject({ back: [{ file }, {}], stay, isUndone: false })
  await reply.undo()
  expect(readFileSync(file, 'utf8')).toBe('one\nfirst by the agent\nby the person\n')
  expect(await reply.offer()).toMatchObject({ back: [], stay, isUndone: false })
})

test('one own sentence doesn’t keep a chapter from going back, and only a line stays in which both changed the same words', async () => {
  const file = programs.at('1.md')
  const text = 'Captain Brandt slept. Nobody spoke.\n\nCaptain Brandt woke.\n'
  writeFileSync(file, text)
  const reply = await programs.turn(`sed -i 's/Captain Brandt/the captain/' 1.md`)
  writeFileSync(file, readFileSync(file, 'utf8').replace('spoke.', 'spoke. Mine.').replace('captain woke', 'old captain woke'))
  const told = async () => (await reply.offer())?.stay.map(({ opens = '', reason }) => [reason, readFileSync(opens, 'utf8')])
  expect(await told()).toEqual([['Changed since', text]])
  await reply.undo()
  expect(readFileSync(file, 'utf8')).toBe('Captain Brandt slept. Nobody spoke. Mine.\n\nthe old captain woke.\n')
  expect([await told(), (await reply.offer())?.back]).toEqual([[['Changed since', text]], []])
})
