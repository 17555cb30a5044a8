import { writeSync } from 'node:fs'
import { openTurns } from '../session/turns.fixture.ts'

// One run of the app that never ends by itself. With a provider's address, it sends a message and reports where its data is once the agent
// is working. Then it is killed.

const [address, until] = process.argv.slice(2)
const running = Promise.withResolvers<never>()
const provider = { address, stop: async () => {} }
const turns = await openTurns(provider, {
  tools: {
    hangs: {
      readOnly: true,
      execute: () => {
        if (until === 'call') tell()
        return running.promise
      },
    },
  },
})
await turns.say('Go')
if (until === 'reply') tell()

function tell() {
  const { chatId, deviceId, root, sessionId } = turns
  writeSync(1, `${JSON.stringify({ deviceId, of: { chatId, sessionId }, root })}\n`)
}
