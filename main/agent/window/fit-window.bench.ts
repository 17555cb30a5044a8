/*
 * Seeds one chat with 5000 messages, then times full turns against a test provider and reports how
 * much of a turn goes into fitting the request. A wrapper around the real fitting is passed in
 * through the turn stages and leaves its result in a module variable. A step must therefore finish
 * before that variable is read, and the whole chat must be saved before the first step.
 */
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { measure } from '../../../tests/bench/measure.ts'
import { startProvider } from '../../../tests/provider/start-provider.ts'
import { openTurns, userMessage } from '../session/turns.fixture.ts'
import type { WindowFitting } from '../contracts.ts'
import { createTurnStages } from '../turn-stages.ts'
import { windowFitting } from './fit-window.ts'

// What it costs to fit a long chat into its model's window, compared with the whole step.

const COUNT = 5000
const OUTPUT = 'Some lines of a file that was read. '.repeat(20)

/** How long fitting the last request took. Converting its messages for the provider isn't included, because that is always necessary. */
let fitting = 0
const timed: WindowFitting = {
  ...windowFitting,
  // Wraps the caller's convert so that its time can be subtracted. The times are added up because
  // one fit may convert more than once, for example for clearing and again for untried media.
  async fit({ convert, ...given }) {
    const began = performance.now()
    let converting = 0
    const answer = await windowFitting.fit({
      ...given,
      async convert(history) {
        const from = performance.now()
        const converted = await convert(history)
        converting += performance.now() - from
        return converted
      },
    })
    fitting = performance.now() - began - converting
    return answer
  },
}

const provider = await startProvider()
provider.answerWhen(({ method }) => method === 'POST', { parts: ['Fine.'], usage: { input: 1_000_000, output: 2 } })
const turns = await openTurns(provider, { stages: createTurnStages({ fitting: timed }) })
const { chatId, model, sessionId } = turns
Object.assign(model, { contextLength: 4_000_000 })

const written: Promise<unknown>[] = []
// Indexes divisible by ten stay user messages, which gives 500 of them and 4500 bash results of
// 720 characters. The saves run together and are awaited before measuring starts.
for (let index = 0; index < COUNT; index++) {
  const message = userMessage({ sessionId }, 'Look at the next one')
  written.push(ChatWrites.saveMessageWithParts(index % 10 ? readsFile(message, index) : message, chatId))
}
await Promise.all(written)

function readsFile({ id, metadata, parts: [{ metadata: ofPart }] }: SessionMessage, index: number): SessionMessage {
  const now = new Date()
  const command = `cat ${index}.txt`
  const part = {
    type: 'tool-bash',
    toolCallId: `call_${index}`,
    state: 'output-available',
    input: { command },
    output: { command, commands: ['cat'], durationMs: 1, exitCode: 0, output: OUTPUT },
    metadata: ofPart,
  } as SessionMessagePart
  return { id, role: 'assistant', metadata: { ...metadata, finishedAt: now, finishReason: 'tool-calls' }, parts: [part] }
}

const step = async () => {
  await turns.say('Go on')
  await turns.rest()
}
await measure({
  name: `fitting a chat of ${COUNT} messages to its window, against the step`,
  // Returns the time that the wrapper stored during this step, not the duration of the step
  // itself.
  async ours() {
    await step()
    return fitting
  },
  floor: step,
  atMost: 0.1,
})
await turns.close()
