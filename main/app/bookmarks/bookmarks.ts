/*
 * Connects the workspace's synced bookmarks to the app's windows. Batches from windows and address
 * updates after a move both go through the one store held here, which applies them in turn and
 * reports each new snapshot back over the bridge. The bridge has to be registered before the
 * workspace's bookmarks are opened, because the focus listener is attached only during opening.
 * Until opening finishes, windows that ask get the empty list, and their batches are refused.
 */
import path from 'node:path'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { BOOKMARKS_DOMAIN } from '@tesselwick/workspace/lib/synced/domains.ts'
import { openSyncedStore } from '@tesselwick/workspace/lib/synced/synced-store.ts'
import { BookmarkBatchSchema, NO_BOOKMARKS, type BookmarkOp } from '../../../src/shared/bookmarks.ts'
import { movedFilesAddress } from '../../../src/shared/files-addresses.ts'
import type { Places } from '../../base/files/moves/move-trail.ts'
import { movedAddress, movedPath } from '../../base/files/moves/moved-path.ts'
import { logger } from '../../base/logger.ts'
import type { WindowBridge } from '../window-bridge/window-bridge.ts'
import { getResolvedWorkspace } from '../workspaces/run.ts'
import { createBookmarkStore, type BookmarkStore } from './bookmark-store.ts'
import { importBookmarksFile } from './import-bookmarks-file.ts'

let store: BookmarkStore | undefined
let bridge: WindowBridge | undefined
/**
 * Numbers the batches that the main process sends as client 'main': the first is 1, the next 2. It
 * starts again with each run.
 */
let lastSeq = 0

/** Opens the workspace's bookmarks, in which this device writes its own changes. Later calls do nothing. */
export async function openBookmarks(device: DeviceId): Promise<void> {
  if (store) return
  const { dataDir, devicesDir } = workspaceLayout(getResolvedWorkspace().path)
  const synced = await openSyncedStore({
    device,
    devicesDir,
    domain: BOOKMARKS_DOMAIN,
    onError: (error) => logger.warn("Bookmarks: could not read another device's changes", error),
  })
  // The bridge is looked up at each change, so changes made by the import below are already
  // announced, before `store` is set.
  const opened = createBookmarkStore({ store: synced, onChange: (snapshot) => bridge?.tell('bookmarks', snapshot) })
  try {
    // The count is undefined without a file, but 0 for a file with no usable bookmarks, which is
    // still logged.
    const count = await importBookmarksFile(path.join(dataDir, 'bookmarks.json'), synced)
    if (count !== undefined) logger.info(`Bookmarks: took in ${count} from bookmarks.json`)
  } catch (error) {
    // A failed import doesn't keep the bookmarks from opening. If the synced store refused the
    // entries, the file is still in place, so the next start tries again.
    logger.error('Bookmarks: could not take in bookmarks.json', error)
  }
  // Look for changes when the person returns to the app, perhaps from another computer.
  bridge?.onFocus(() => void synced.look())
  // Set only after the import attempt, so no window's batch can come before the imported entries.
  store = opened
  // Replaces the empty list that windows got if they asked earlier.
  bridge?.tell('bookmarks', opened.snapshot())
}

/** Updates the addresses of bookmarked pages on this computer after something has moved. */
export async function followMoveInBookmarks(move: Places): Promise<void> {
  const where = (place: string) => movedPath(place, move)
  const ops = (store?.snapshot().bookmarks ?? []).flatMap((bookmark): BookmarkOp[] => {
    const url = movedFilesAddress(movedAddress(bookmark.url, where), where)
    if (url === bookmark.url) return []
    // Both ops carry the same id. If it is in the list once both are applied, the store writes a
    // single `set` and no `del`.
    return [
      { type: 'remove', id: bookmark.id },
      { type: 'add', bookmark: { ...bookmark, url } },
    ]
  })
  // Without a store or a changed address, `ops` is empty and no number is used up.
  if (ops.length) await store?.apply({ client: 'main', ops, seq: ++lastSeq })
}

/** Registers with the bridge. Call it once, before there is any window. */
export function serveBookmarks(windows: WindowBridge): void {
  bridge = windows
  windows.provide('bookmarks', () => store?.snapshot() ?? NO_BOOKMARKS)
  windows.hear('bookmarks.apply', (value) => {
    const batch = BookmarkBatchSchema.safeParse(value)
    if (!batch.success) throw new Error('Not a batch of bookmark changes')
    if (!store) throw new Error('The bookmarks were changed before the workspace opened')
    // The promise settles with the disk write, so a failed write rejects here too.
    return store.apply(batch.data)
  })
}
