import { ok } from '@tesselwick/shared/result.ts'
import { textForMessage } from '@tesselwick/workspace/lib/session-message/readings.ts'
import { afterEach, expect, test } from 'vitest'
import { openTurns, type TurnsOptions } from './turns.fixture.ts'

let turns: Awaited<ReturnType<typeof openTurns>>
const open = async (options?: TurnsOptions) => (turns = await openTurns(options))
afterEach(async () => {
  await turns.close()
  expect(turns.errors).toEqual([])
})

test('a message gets its answer, word by word', async () => {
  await open()
  turns.provider.answer('It is four.')
  await turns.say('What is two and two?')
  await turns.rest()
  const [question, answer] = await turns.transcript()
  expect([textForMessage(question), textForMessage(answer)]).toEqual(['What is two and two?', 'It is four.'])
})
