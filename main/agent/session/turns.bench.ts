/*
 * Times one whole turn, from the person's message until no session runs, in a chat of 10 and then
 * of 5000 stored messages. Each size gets its own provider and workspace, which are closed before
 * the next size starts.
 */
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { measure } from '../../../tests/bench/measure.ts'
import { startProvider } from '../../../tests/provider/start-provider.ts'
import { createTurnStages } from '../turn-stages.ts'
import { openTurns, userMessage } from './turns.fixture.ts'

// What a turn of one step costs in addition to the provider's own time. The floor sends the same request by hand.

const WORDS = 'Some words of a long conversation. '.repeat(10)

for (const count of [10, 5000]) {
  const provider = await startProvider()
  provider.answerWhen(({ method }) => method === 'POST', 'Fine.')
  const turns = await openTurns(provider, { stages: createTurnStages() })
  const { chatId, sessionId } = turns
  const written: Promise<unknown>[] = []
  for (let index = 0; index < count; index++) {
    const message = userMessage({ sessionId }, WORDS)
    const now = new Date()
    const reply = { ...message.metadata, finishedAt: now, finishReason: 'stop' }
    // Odd indexes become finished replies, so the history alternates: index 0 is the person's,
    // index 1 the assistant's.
    written.push(ChatWrites.saveMessageWithParts(index % 2 ? { ...message, role: 'assistant', metadata: reply } : message, chatId))
  }
  await Promise.all(written)

  await measure({
    name: `a turn in a chat of ${count} messages, against its request alone`,
    async ours() {
      await turns.say('Go on')
      await turns.rest()
    },
    async floor() {
      // Needs a POST that the provider has already received, so a turn must have run before the
      // first floor.
      const { path, text } = provider.requests.findLast(({ method }) => method === 'POST')!
      const answer = await fetch(`${provider.address}${path}`, { method: 'POST', body: text })
      await answer.text()
    },
  })
  await turns.close()
}
