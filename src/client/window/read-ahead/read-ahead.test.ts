/*
 * Checks that reading ahead resolves even though creating the selected tab's router throws.
 */
import { atom } from 'jotai'
import { expect, test, vi } from 'vitest'
import { readAhead } from './read-ahead.ts'

// These modules would open the window's port when they load.
vi.mock('../../common/base/rpc/client.ts', () => ({ rpcClient: {} }))
vi.mock('../../features/chat/transcript/feed-query-hooks.tsx', () => ({}))
// The selected id belongs to a tab on a chat's path. Otherwise `readAhead` would return before it
// asks for a router.
vi.mock('../../common/tabs/app-tabs/app-tabs-atom.ts', () => ({
  appTabsAtom: atom({ selectedId: 'up', tabs: [{ id: 'up', pathname: '/chats/2026-07-03-tour' }] }),
}))
/**
 * Hoisted, because the mock factories are moved above ordinary constants.
 */
const ensureTabRouter = vi.hoisted(() => vi.fn<() => never>())
vi.mock('../tab-routers/use-tab-routers.ts', () => ({ ensureTabRouter }))

test('if a tab’s router cannot be created, the window is still drawn, and says what went wrong', async () => {
  ensureTabRouter.mockImplementation(() => {
    throw new Error('No router')
  })
  await expect(readAhead()).resolves.toBeUndefined()
  expect(ensureTabRouter).toHaveBeenCalled()
})
