import { writeSync } from 'node:fs'
import { publisher } from '../../base/publisher.ts'
import { openTasks } from './tasks.fixture.ts'

// One run of the app that is killed as soon as its first task has finished.

const [address] = process.argv.slice(2)
const chat = await openTasks({ address, stop: async () => {} })
publisher.subscribe('session.done', ({ sessionId }) => {
  const { chatId, deviceId, root, sessionId: own } = chat
  if (sessionId !== own) writeSync(1, `${JSON.stringify({ deviceId, of: { chatId, sessionId: own }, root })}\n`)
})
await chat.say('Go')
