import { readFile, rename, rm, stat } from 'node:fs/promises'
import type { SyncedStore } from '@tesselwick/workspace/lib/synced/synced-store.ts'
import { z } from 'zod'
import { BookmarkSchema } from '../../../src/shared/bookmarks.ts'
import { keyOf } from './bookmark-store.ts'

/** The single file in which earlier builds kept all bookmarks. */
const FormerFileSchema = z.object({ 'bookmarks.v1': z.array(z.unknown()) })
const FormerBookmarkSchema = BookmarkSchema.omit({ order: true })

/**
 * Imports an earlier build's bookmarks, each dated to its last change, so that anything that a device did since wins. Returns how many
 * there were, or undefined if there is no such file. A file with unreadable bookmarks is kept under another name.
 */
export async function importBookmarksFile(file: string, store: Pick<SyncedStore, 'apply'>): Promise<number | undefined> {
  const read = await readFormerFile(file)
  if (!read) return undefined
  const bookmarks = read.items.flatMap((item) => FormerBookmarkSchema.safeParse(item).data ?? [])
  await store.apply(
    bookmarks.map(({ id, title, url }, order) => ({ t: 'set', key: keyOf(id), value: { order, title, url }, at: read.changedAt })),
  )
  if (bookmarks.length < read.items.length) await rename(file, `${file}.unreadable-${Date.now()}`)
  else await rm(file, { force: true })
  return bookmarks.length
}

async function readFormerFile(file: string) {
  try {
    const { mtimeMs } = await stat(file)
    const former = FormerFileSchema.parse(JSON.parse(await readFile(file, 'utf8')))
    return { changedAt: Math.floor(mtimeMs), items: former['bookmarks.v1'] }
  } catch {
    return undefined
  }
}
