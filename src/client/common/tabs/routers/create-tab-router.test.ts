/*
 * Checks that a tab's router starts at the entry its stored history points to, and that the
 * history read back follows later steps.
 */
import { expect, test } from 'vitest'
import { createTabRouter, getRouterHistory } from './create-tab-router.ts'

const entries = ['/chats', '/files', '/apps']

// The index 9 is clamped to 2, the last of three entries. An empty or absent history leaves only
// the pathname, at index 0.
test.each([
  [{ entries, index: 0 }, '/chats', 0],
  [{ entries, index: 1 }, '/files', 1],
  [{ entries, index: 9 }, '/apps', 2],
  [{ entries: [], index: 0 }, '/browser', 0],
  [undefined, '/browser', 0],
])('a tab stored with %j is restored at %s', (history, href, index) => {
  const router = createTabRouter({ history, pathname: '/browser' })
  expect(router.history.location.href).toBe(href)
  expect(getRouterHistory(router)).toEqual({ entries: history?.entries.length ? entries : ['/browser'], index })
})

test('a new step from the middle replaces what came after it', () => {
  const router = createTabRouter({ history: { entries, index: 1 }, pathname: '/files' })
  router.history.push('/browser')
  expect(getRouterHistory(router)).toEqual({ entries: ['/chats', '/files', '/browser'], index: 2 })
  router.history.go(-2)
  expect(getRouterHistory(router).index).toBe(0)
})
