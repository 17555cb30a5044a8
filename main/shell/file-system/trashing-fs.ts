import { lstatSync } from 'node:fs'
import type { RmOptions } from 'just-bash'
import type { ShellFileSystem } from '../contracts.ts'
import { wrapCalls } from './wrap-calls.ts'

/** Puts a thing into the trash if it is the person's. Returns false if it is still to be deleted, and rejects if it has to stay. */
export type TrashRemoved = (hostPath: string) => Promise<boolean>

type TrashingFs = {
  delegate: ShellFileSystem
  /** The same files, without what keeps originals of them. */
  disk: Pick<ShellFileSystem, 'mv'>
  hostPathOf: (path: string) => string
  trashRemoved: TrashRemoved
}

/**
 * Undo has copies of smaller files, but not of a folder full of photos. Programs often write a small file anew and move it over the old one,
 * which would fill the trash.
 */
export const TRASHED_IF_REPLACED_BYTES = 64 * 1024

/** Asks for each thing that a command removes, and for each large file that it replaces by a move, whether it belongs in the trash. */
export function trashingFs({ delegate, disk, hostPathOf, trashRemoved }: TrashingFs): ShellFileSystem {
  async function isTrashed(place: string, { recursive = false }: RmOptions = {}): Promise<boolean> {
    // What can't be looked at can't be removed either, and the removal says why.
    const stats = await delegate.lstat(place).catch(() => undefined)
    return stats !== undefined && (recursive || !stats.isDirectory) && trashRemoved(hostPathOf(place))
  }
  async function trashReplaced(from: string, to: string): Promise<void> {
    const replaced = await delegate.lstat(to).catch(() => undefined)
    if (!replaced?.isFile || replaced.size < TRASHED_IF_REPLACED_BYTES) return
    // On a disk that ignores case, a file can get its own name in other letters.
    const [one, other] = [from, to].map((place) => lstatSync(hostPathOf(place), { throwIfNoEntry: false }))
    if (!one || !other || one.isDirectory() || (one.ino === other.ino && one.dev === other.dev)) return
    // If the move will be refused, the file has to stay. To its own place, a thing is moved under the same rules, but nothing changes.
    const isMovable = await disk.mv(from, from).then(
      () => true,
      () => false,
    )
    if (isMovable) await trashRemoved(hostPathOf(to))
  }
  return wrapCalls(delegate, {
    around({ args, name, run }) {
      if (name === 'mv') return trashReplaced(String(args[0]), String(args[1])).then(() => run())
      return name === 'rm' ? isTrashed(String(args[0]), args[1] as RmOptions).then((isDone) => (isDone ? undefined : run())) : run()
    },
  })
}
