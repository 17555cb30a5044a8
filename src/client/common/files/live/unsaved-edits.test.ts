/*
 * Checks that edits reach the main process together with their base text when the browser's
 * storage can't be opened.
 */
import { expect, test, vi } from 'vitest'
import { createEditKeeper } from './unsaved-edits.ts'

/**
 * Mock factories run before the imports, so the array they fill must be hoisted too.
 */
const kept = vi.hoisted(() => [] as unknown[])
vi.mock('../../base/rpc/client.ts', () => ({
  rpcClient: {
    unsavedEdits: { hasBrowserRoom: { call: async () => true }, keep: { call: async (edits: unknown) => void kept.push(edits) } },
  },
}))

test('without the browser’s storage, the main process keeps even the first edits', async () => {
  vi.stubGlobal('indexedDB', {
    open() {
      throw new Error('No storage')
    },
  })
  vi.stubGlobal('navigator', { locks: { request: async () => {} } })
  const keeper = createEditKeeper('/home/ada/tour.md')
  keeper.keep(() => ({ base: 'here', baseVersion: '1', edits: ['a'] }))
  // Ending stores the waiting edits without waiting for the timer.
  keeper.end()
  await vi.waitFor(() => expect(kept).toMatchObject([{ hostPath: '/home/ada/tour.md', base: 'here', edits: ['a'] }]))
})
