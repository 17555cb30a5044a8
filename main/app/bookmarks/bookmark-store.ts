import { isDeepStrictEqual } from 'node:util'
import type { SyncedOp } from '@tesselwick/workspace/lib/synced/synced-lines.ts'
import type { SyncedStore } from '@tesselwick/workspace/lib/synced/synced-store.ts'
import {
  applyBookmarkOps,
  BookmarkSchema,
  inOrder,
  type Bookmark,
  type BookmarkBatch,
  type BookmarksSnapshot,
} from '../../../src/shared/bookmarks.ts'
import { acknowledge, type Acks } from '../../../src/shared/op-batches.ts'

/** Each bookmark is one key of the synced store. */
const PREFIX = 'bookmark:'
const ValueSchema = BookmarkSchema.omit({ id: true })

export type BookmarkStore = {
  /** Settles once the batch is on the disk. Rejects if it couldn't be written. */
  apply(batch: BookmarkBatch): Promise<void>
  snapshot(): BookmarksSnapshot
  /** Stops following the synced store. */
  close(): void
}

/** The workspace's bookmarks. They are stored in files in which every device keeps its own changes. */
export function createBookmarkStore({
  store,
  onChange,
}: {
  store: Pick<SyncedStore, 'entries' | 'apply' | 'subscribe'>
  onChange: (snapshot: BookmarksSnapshot) => void
}): BookmarkStore {
  let acks: Acks = {}
  let applying = 0
  let last: Promise<unknown> = Promise.resolve()

  const current = () =>
    inOrder(
      Array.from(store.entries(PREFIX)).flatMap(([key, value]) => {
        const read = ValueSchema.safeParse(value)
        return read.success ? [{ id: key.slice(PREFIX.length), ...read.data }] : []
      }),
    )
  const snapshot = (): BookmarksSnapshot => ({ acks: { ...acks }, bookmarks: current() })
  // `apply` announces its own changes, together with its acknowledgement.
  const close = store.subscribe(() => {
    if (!applying) onChange(snapshot())
  })

  async function applyNow(batch: BookmarkBatch) {
    const before = current()
    applying++
    try {
      await store.apply(changesBetween(before, applyBookmarkOps(before, batch.ops)))
    } finally {
      applying--
      acks = acknowledge(acks, batch)
      onChange(snapshot())
    }
  }

  return {
    /** One batch at a time, because each builds on the result of the one before. */
    apply(batch) {
      const turn = last.then(() => applyNow(batch))
      last = turn.catch(() => {})
      return turn
    },
    snapshot,
    close,
  }
}

export const keyOf = (id: string): string => PREFIX + id
const valueOf = ({ id: _id, ...value }: Bookmark): Omit<Bookmark, 'id'> => value

/** Returns the synced changes that turn one list of bookmarks into another. */
function changesBetween(before: readonly Bookmark[], after: readonly Bookmark[]): SyncedOp[] {
  const held = new Map(before.map((bookmark) => [bookmark.id, bookmark]))
  const kept = new Set(after.map(({ id }) => id))
  return [
    ...after.flatMap((bookmark): SyncedOp[] =>
      isDeepStrictEqual(held.get(bookmark.id), bookmark) ? [] : [{ t: 'set', key: keyOf(bookmark.id), value: valueOf(bookmark) }],
    ),
    ...before.flatMap(({ id }): SyncedOp[] => (kept.has(id) ? [] : [{ t: 'del', key: keyOf(id) }])),
  ]
}
