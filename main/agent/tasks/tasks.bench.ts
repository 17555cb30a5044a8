/*
 * Measures two costs of tasks, each against a floor that does just the unavoidable part: running
 * one task from start to end, and listing 48 of them. Both use the same open chat, so the first
 * measurement has to be over before the stored tasks are added, and the chat is closed last.
 */
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { chatAgents } from '@tesselwick/workspace/lib/chats/chat-agents.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { call, createSession } from '@tesselwick/workspace/lib/transcript/transcript.fixture.ts'
import { measure } from '../../../tests/bench/measure.ts'
import { startProvider } from '../../../tests/provider/start-provider.ts'
import { addChildTask } from './add-task.ts'
import { startFork } from './hand-work.ts'
import { listedTasks } from './live-tasks.ts'
import { openTasks } from './tasks.fixture.ts'

const provider = await startProvider()
provider.answerWhen(({ method }) => method === 'POST', 'Fine.')
const chat = await openTasks(provider)
const { actor, chatId, model } = chat

// What starting a task costs in addition to the provider's own time.
await chat.say('Hello')
// The first turn has to be over before measuring, or its work would be counted as the task's.
await chat.rest()
await measure({
  name: 'a task from its start to its end, against its request alone',
  async ours() {
    await startFork({ assignment: 'Compare prices', chatId, model, title: 'Prices', workspaceRef: actor })
    await chat.rest()
  },
  async floor() {
    // Sends the latest recorded request again, so both sides have the provider answer a real
    // request body. The greeting above guarantees that there is one.
    const { path, text } = provider.requests.findLast(({ method }) => method === 'POST')!
    const answer = await fetch(`${provider.address}${path}`, { method: 'POST', body: text })
    await answer.text()
  },
})

// What reading the list costs while eight tasks are working, next to forty finished ones with 1,000 steps each.
const tasks = await Promise.all(
  Array.from({ length: 48 }, async (_, index) => {
    const id = StoreId.newSessionId()
    const now = new Date()
    await addChildTask(chatId, { id, createdAt: now, updatedAt: now, title: `Task ${index}` })
    const { agent, messages } = createSession(id)
    for (let step = 0; step < 1000; step++) agent([call('bash', { explanation: `Step ${step}` })])
    await Promise.all(messages.map((message) => ChatWrites.saveMessageWithParts(message, chatId)))
    return id
  }),
)
// The saved messages must have landed before the list is read.
await ChatWrites.landed(chatId)
const working = new Set(tasks.slice(40))
// Nothing really runs: the last eight ids are merely declared to be working, while the other
// chatAgents functions stay as they were.
chatAgents.from({ ...chatAgents(), isWorking: (_, sessionId) => sessionId !== undefined && working.has(sessionId) }).give()
await measure({
  name: 'the list of 48 tasks, against reading the eight that work',
  async ours() {
    await listedTasks(chatId, [])
  },
  async floor() {
    await Promise.all(Array.from(working, (sessionId) => ChatReads.transcript({ chatId, inherited: false, sessionId })))
  },
})
await chat.close()
