import type { RmOptions } from 'just-bash'
import type { ShellFileSystem } from '../contracts.ts'
import { wrapCalls } from './wrap-calls.ts'

/** Puts a thing into the trash if it is the person's. Returns false if it is still to be deleted, and rejects if it has to stay. */
export type TrashRemoved = (hostPath: string) => Promise<boolean>

type TrashingFs = { delegate: ShellFileSystem; hostPathOf: (path: string) => string; trashRemoved: TrashRemoved }

/** Asks for each thing that a command removes whether it belongs in the trash. */
export function trashingFs({ delegate, hostPathOf, trashRemoved }: TrashingFs): ShellFileSystem {
  async function isTrashed(place: string, { recursive = false }: RmOptions = {}): Promise<boolean> {
    // What can't be looked at can't be removed either, and the removal says why.
    const stats = await delegate.lstat(place).catch(() => undefined)
    return stats !== undefined && (recursive || !stats.isDirectory) && trashRemoved(hostPathOf(place))
  }
  return wrapCalls(delegate, {
    around: ({ args, name, run }) =>
      name === 'rm' ? isTrashed(String(args[0]), args[1] as RmOptions).then((isDone) => (isDone ? undefined : run())) : run(),
  })
}
