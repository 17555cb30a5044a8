import { pathAfter, type Moved } from '../../../../common/files/live/moved-files.ts'
import { listingPathIn } from '../../../../common/files/listing/listing-path.ts'
import type { FilesIntent } from '../../screen/steps.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { openSinceOf } from '../../../../common/files/live/file-writer.ts'
import { followMoved } from '../../../../common/files/moved/follow-moved.ts'
import { rootHostPathOf } from '../host-paths.ts'

type Way = { go: (intent: FilesIntent) => void; root: string }

/**
 * Finds a file that has disappeared from its path, and lets its tabs and editors follow it. With `since`, when it was first seen there, older
 * moves don't count: they were of another file.
 */
export async function followMissingFile(hostPath: string, since?: number): Promise<Moved | undefined> {
  const open = openSinceOf(hostPath) ?? (since === undefined ? undefined : { since })
  const moved = await rpcClient.files.moved.call({ path: hostPath, ...(open && { open }) }).catch(() => null)
  if (moved) followMoved(moved)
  return moved ?? undefined
}

/** Finds a folder that has disappeared from its path, and shows it at its new one. Returns whether it was found. */
export async function followMissingFolder(hostPath: string, { go, root }: Way): Promise<boolean> {
  const moved = await followMissingFile(hostPath)
  if (!moved) return false
  const rootPath = rootHostPathOf(root)
  const [from, to] = [moved.from, moved.to].map((path) => (rootPath === undefined ? undefined : listingPathIn(rootPath, path)))
  // If the folder is the root of the listing or above it, it has no row, and the tab has its new address already.
  if (from && to) go({ type: 'rename', from: `${from}/`, to: `${to}/` })
  else if (from) go({ type: 'leaveGone', root: pathAfter(moved, hostPath) ?? moved.to })
  return true
}
