/*
 * Checks what bookmark and draft ops do to a list, which batches the two schemas accept, and how
 * acknowledgements merge. Everything runs through plain function calls, with no window, store or
 * disk. Each case passes a starting list and its ops, then compares the whole resulting list, so
 * an op that touched a neighbouring item would show up too.
 */
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { expect, test } from 'vitest'
import { applyBookmarkOps, BookmarkBatchSchema, inOrder, orderAfter, type Bookmark } from './bookmarks.ts'
import { applyDraftOps, DraftBatchSchema, type Draft, type DraftOp } from './drafts.ts'
import { acknowledge } from './op-batches.ts'

const bookmark = (id: string, order: number): Bookmark => ({ id, order, title: id, url: `https://${id}.test` })

test('bookmarks with the same order are sorted by id, and each operation only affects its own', () => {
  const start = [bookmark('b', 1), bookmark('B', 1), bookmark('a', 0)]
  expect(inOrder(start).map(({ id }) => id)).toEqual(['a', 'B', 'b'])
  // Adding an id that is already there is ignored: `a` keeps its title and gets only the order 5
  // from the later move. Removing an id that isn't there is no error.
  const changed = applyBookmarkOps(start, [
    { type: 'add', bookmark: { ...bookmark('a', 9), title: 'again' } },
    { type: 'move', id: 'a', order: 5 },
    { type: 'rename', id: 'b', title: 'New' },
    { type: 'remove', id: 'B' },
    { type: 'remove', id: 'gone' },
  ])
  expect(changed).toEqual([
    { ...bookmark('b', 1), title: 'New' },
    { ...bookmark('a', 5), title: 'a' },
  ])
  // The rename must not write into the caller's objects, so the starting list still has the old
  // title.
  expect(start[0].title).toBe('b')
})

// The next order is one above the highest, not the number of items: 0, 5, 2 gives 6. It doesn't go
// below 0, so -7 gives 0 and not -6.
test.each([
  [[], 0],
  [[0, 5, 2], 6],
  [[-7], 0],
])('after the orders %j comes %d', (orders, next) => {
  expect(orderAfter(orders.map((order) => bookmark(String(order), order)))).toBe(next)
})

const chat = ChatIdSchema.parse('2026-10-14-plans-x1')
const draft: Draft = { id: 'd', words: 'hi', createdAt: 1, updatedAt: 1, projectId: 'p' }

test.each<[string, DraftOp[], Draft[]]>([
  ['a second creation changes nothing', [{ type: 'create', draft: { ...draft, words: 'other' } }], [draft]],
  [
    'a claim holds the words being sent',
    [{ type: 'claim', id: 'd', chatId: chat, at: 5, words: 'hi!' }],
    [{ ...draft, sendingTo: chat, updatedAt: 5, words: 'hi!' }],
  ],
  [
    'a release takes the claim back',
    [
      { type: 'claim', id: 'd', chatId: chat, at: 5, words: 'hi' },
      { type: 'release', id: 'd' },
    ],
    [{ ...draft, updatedAt: 5 }],
  ],
  [
    'an update sets and takes away',
    [{ type: 'update', id: 'd', set: { words: 'new', chatId: undefined }, unset: ['projectId'], at: 9 }],
    [{ id: 'd', words: 'new', createdAt: 1, updatedAt: 9 }],
  ],
  ['a sent draft goes', [{ type: 'sent', id: 'd' }], []],
  ['an unknown id changes nothing', [{ type: 'remove', id: 'x' }], [draft]],
])('%s', (_, ops, drafts) => {
  // The strict comparison tells a missing key from one that is undefined. It thus proves that a
  // release leaves no `sendingTo`, and that setting `chatId` to undefined leaves no key.
  expect(applyDraftOps([draft], ops)).toStrictEqual(drafts)
})

test('a batch must be complete to be accepted', () => {
  const batch = { client: 'w', seq: 1, ops: [{ type: 'remove', id: 'a' }] }
  expect(BookmarkBatchSchema.safeParse(batch).success).toBe(true)
  expect(DraftBatchSchema.safeParse(batch).success).toBe(true)
  expect(BookmarkBatchSchema.safeParse({ ...batch, ops: [{ type: 'erase' }] }).success).toBe(false)
  expect(DraftBatchSchema.safeParse({ ...batch, ops: [{ type: 'update', id: 'a', set: {}, unset: ['id'] }] }).success).toBe(false)
  expect(DraftBatchSchema.safeParse({ ...batch, seq: '1' }).success).toBe(false)
})

test('a confirmation never goes back', () => {
  // A lower `seq` can't lower the mark: the larger of 3 and 2 stays.
  expect(acknowledge({ w: 3 }, { client: 'w', seq: 2 })).toEqual({ w: 3 })
  expect(acknowledge({ w: 3 }, { client: 'v', seq: 1 })).toEqual({ w: 3, v: 1 })
})
