import { readFileSync, writeFileSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openPrograms, type Programs } from './programs.fixture.ts'

let programs: Programs
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

test('all that a reply added to a text goes, and nothing of the person, who saved there between its commands', async () => {
  const file = programs.at('list.txt')
  const withLine = (line: string, at: number) => readFileSync(file, 'utf8').split('\n').toSpliced(at, 0, line).join('\n')
  writeFileSync(file, 'one\n\ntwo\n\nthree\n\nfour\n')
  const reply = await programs.turn(
    (program) => program.write('list.txt', withLine('first by the agent', 1)),
    async () => {
      await pause(50)
      writeFileSync(file, withLine('by the person', -2))
      await pause(50)
    },
    (program) => program.write('list.txt', withLine('second by the agent', 4)),
  )
  await reply.undo()
  expect(readFileSync(file, 'utf8')).toBe('one\n\ntwo\n\nthree\n\nby the person\nfour\n')
  expect((await reply.offer())?.isUndone).toBe(true)
})

test('what can’t be told from the person’s words stays, and then the reply is not undone', async () => {
  const file = programs.at('list.txt')
  writeFileSync(file, 'one\n')
  const reply = await programs.turn(async (program) => {
    program.write('list.txt', 'one\nfirst by the agent\n')
    await pause(50)
    // Nobody has kept what the running program had left there.
    writeFileSync(file, 'one\nfirst by the agent\nby the person\n')
    await pause(50)
    program.write('list.txt', 'one\nfirst by the agent\nby the person\nsecond by the agent\n')
  })
  const stay = [{ name: 'list.txt', reason: 'Changed since' }]
  expect(await reply.offer()).toMatchObject({ back: [{ file }], stay, isUndone: false })
  await reply.undo()
  expect(readFileSync(file, 'utf8')).toBe('one\nfirst by the agent\nby the person\n')
  expect(await reply.offer()).toMatchObject({ back: [], stay, isUndone: false })
})
