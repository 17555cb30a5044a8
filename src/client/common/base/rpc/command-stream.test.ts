/*
 * Checks which listener gets a command, what goes back to the sender, and what happens to a
 * request that arrives before its listener. Commands go in through `take`, and the callback given
 * to `createWindowCommands` collects the answers.
 */
import { expect, test, vi } from 'vitest'

// The module touches `rpcClient` only inside callbacks that these tests never trigger, so an empty
// object is enough to load it.
vi.mock('./client.ts', () => ({ rpcClient: {} }))
const { createWindowCommands } = await import('./command-stream.ts')

const settled = () => new Promise((resolve) => setTimeout(resolve))

test('each command is handled once, by the most recent listener, and answered once', async () => {
  const answers: unknown[] = []
  const did: string[] = []
  const commands = createWindowCommands((...answer) => answers.push(answer))
  commands.on('showMenu', () => 'row-0')
  const stop = commands.on('showMenu', async () => 'row-1')
  commands.take({ type: 'showMenu', requestId: 'a', rows: [] })
  await settled()
  stop()
  commands.take({ type: 'showMenu', requestId: 'b', rows: [] })
  // Nothing listens for `showTab`, so its answer is `false`; other unhandled requests get `null`.
  commands.take({ type: 'showTab', requestId: 'c', href: '/chats' })
  commands.onChord('back', () => did.push('window'))
  commands.onChord('back', () => did.push('page'))
  commands.take({ type: 'chord', chord: 'back' })
  commands.take({ type: 'chord', chord: 'forward' })
  await settled()
  expect(did).toEqual(['page'])
  expect(answers).toEqual([
    ['a', 'row-1'],
    ['b', 'row-0'],
    ['c', false],
  ])
})

test('a request to show something waits for the screen that can', async () => {
  const put: unknown[] = []
  const commands = createWindowCommands(() => {})
  // With no listener yet, the command is queued, and the later `on('asks')` replays it.
  commands.take({ type: 'asks', asks: [{ type: 'openNewChat' }] })
  await settled()
  commands.on('asks', ({ asks }) => void put.push(...asks))
  await settled()
  expect(put).toEqual([{ type: 'openNewChat' }])
})
