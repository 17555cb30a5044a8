/*
 * Checks the width that the inbox column gets at first, from kept state and window size.
 */
import { expect, test } from 'vitest'
import { firstInboxWidth } from './inbox-column.ts'
import { APP_TABS_KEY } from './kept-files.ts'

/**
 * The selected tab is second, behind a chats tab, so picking the first tab would show the column
 * for Files.
 */
const at = (pathname: string) => ({
  [APP_TABS_KEY]: {
    selectedId: 'b',
    tabs: [
      { id: 'a', pathname: '/chats' },
      { id: 'b', pathname },
    ],
  },
})

// In the damaged row, the strip has no readable tabs, which counts as being at the chats, and the
// text '9' isn't a number, so the first width of 296 applies.
test.each([
  ['a window that never was', {}, 1280, 296],
  ['a chat', { window: at('/chats/2026-10-14-plans-x1'), layout: { 'inbox-width.v1': 340 } }, 1280, 340],
  ['files', { window: at('/files?root=%7E') }, 1280, 0],
  ['an inbox that was put away', { window: { 'inbox-open.v1': false } }, 1280, 0],
  ['a narrow window', {}, 900, 0],
  ['damaged state', { window: { [APP_TABS_KEY]: [null] }, layout: { 'inbox-width.v1': '9' } }, 1280, 296],
])('%s starts with its inbox column in its final width', (_name, kept, width, expected) => {
  expect(firstInboxWidth(kept, { width, zoom: 1 })).toBe(expected)
})
