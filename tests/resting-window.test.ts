import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { connectProvider, say, startChatApp } from './app/chat-app.ts'

/** After the last press or key the caret blinks for ten seconds. */
const COMES_TO_REST_MS = 12_000
const LOOKED_AT_MS = 6000

/** How often the page was drawn anew so far, for whatever reason. */
async function drawings(window: Page): Promise<number> {
  const session = await window.context().newCDPSession(window)
  await session.send('Performance.enable')
  const { metrics } = await session.send('Performance.getMetrics')
  await session.detach()
  return metrics.find(({ name }) => name === 'RecalcStyleCount')?.value ?? NaN
}

test('a finished chat that nobody touches is not drawn anew, and nothing in it moves', async () => {
  const { provider, window } = await startChatApp()
  await connectProvider(window, provider)
  provider.answer('It has a room for five.')
  await say(window, 'And the hostel?')
  await window.getByText('It has a room for five.').first().waitFor()
  await wait(COMES_TO_REST_MS)
  const before = await drawings(window)
  await wait(LOOKED_AT_MS)
  // The ages in the inbox may change meanwhile.
  expect((await drawings(window)) - before).toBeLessThan(4)
  const moving = await window.evaluate(
    () => document.getAnimations().filter(({ playState, timeline }) => playState === 'running' && timeline === document.timeline).length,
  )
  expect(moving).toBe(0)
})
