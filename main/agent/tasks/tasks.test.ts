import { afterEach, expect, test, vi } from 'vitest'
import { startProvider, type Provider } from '../../../tests/provider/start-provider.ts'
import { openTasks, startingTask } from './tasks.fixture.ts'

let chat: Awaited<ReturnType<typeof openTasks<Provider>>>
const open = async () => (chat = await openTasks(await startProvider()))
afterEach(() => chat.close())

/** What a request of a task carries, and none of its chat. */
const OF_TASK = 'carrying on in the background while the conversation goes on without you'
/** Answers each request of the task whose assignment has these words. */
const answerTask = (words: string, answer: Parameters<Provider['answerWhen']>[1]) =>
  chat.provider.answerWhen(({ text }) => text.includes(OF_TASK) && text.lastIndexOf(`TASK ${words}`) > text.lastIndexOf(OF_TASK), answer)

test('a chat starts a task, goes on without it, and tells the person what came of it', async () => {
  await open()
  const work = Promise.withResolvers<void>()
  answerTask('prices', { parts: [work.promise, 'The blue one is cheapest.\n```files\nprices.md\n```'] })
  chat.provider.answer({ parts: [startingTask('prices', "--name 'Compare prices'")] }, 'I am on it.', 'Take the blue one.')
  await chat.say('Which one is cheapest?')
  await vi.waitFor(async () => expect(await chat.said()).toEqual(['I am on it.']), 10_000)
  const [task] = await chat.tasks()
  expect(task).toMatchObject({ handle: 't1', title: 'Compare prices' })
  await vi.waitFor(() => expect(chat.actor.sessionsOf(chat.chatId).map(({ sessionId }) => sessionId)).toEqual([task.id]))
  work.resolve()
  await vi.waitFor(async () => expect(await chat.said()).toEqual(['I am on it.', 'Take the blue one.']), 10_000)
  expect(await chat.told()).toEqual([
    [
      expect.objectContaining({
        files: ['prices.md'],
        handle: 't1',
        sessionId: task.id,
        status: 'done',
        summary: expect.stringContaining('blue'),
      }),
    ],
  ])
})
