/*
 * Plays several changes of a window's tabs against the function that decides which pages to close,
 * passing the memo of one call on to the next, and then checks which pages count as put away.
 */
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { expect, test } from 'vitest'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { everyPageId, NO_GUESTS, putAwayGuests, reconcileGuests } from './reconcile-guests.ts'

const [open, early, agents, past] = [1, 2, 3, 4].map(() => StoreId.newTabId())

test('a page closes once no tab has it any more, even if it was late, but an agent’s own stays', () => {
  let memo = NO_GUESTS
  const look = (attached: string[], held: string[]) => {
    const { close, memo: next } = reconcileGuests({ attached: new Set(attached), heldIds: new Set(held), memo })
    memo = next
    return close
  }
  // Early is in a tab but not attached yet, so the memo keeps it as pending. That is why it closes
  // two looks later, when it is attached and no tab has it.
  expect(look([agents], [open, early, 'no page'])).toEqual([])
  expect(look([agents, open], [open])).toEqual([])
  expect(look([agents, open, early], [open])).toEqual([early])
  expect(look([agents, open, early], [])).toEqual([open])
  // Open was already asked to close in the look before, so it isn't returned again.
  expect(look([agents, open], [])).toEqual([])
  // The page couldn't be closed.
  memo = { ...memo, closing: new Set() }
  expect(look([agents, open], [])).toEqual([open])
})

test('a page that its tab has left is kept, and reported as put away', () => {
  const tabs: WindowTab[] = [
    {
      id: open,
      kind: 'page',
      past: [
        { id: past, kind: 'page' },
        { id: 'home', kind: 'screen', href: '/new-tab' },
      ],
    },
  ]
  const heldIds = everyPageId(tabs)
  expect(heldIds).toEqual(new Set([open, past]))
  expect(putAwayGuests({ attached: new Set([open, past, agents]), heldIds, tabs })).toEqual([past])
})
