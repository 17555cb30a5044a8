import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { publisher } from '../base/publisher.ts'
import { thisDisk, type Disk } from '../files/disk/disk.ts'
import type { GuestEntry } from './guest-entry.ts'
import { guests } from './registry.ts'

type Held = Pick<GuestEntry, 'agentFileRoots' | 'askedAddress'>

/** Whether an agent's page leads itself to a file that really lies outside the agent's folders. Where the person sends it, it may go. */
export async function leavesAgentFolders({ agentFileRoots, askedAddress }: Held, address: string, disk: Pick<Disk, 'look'> = thisDisk) {
  if (!agentFileRoots || address === askedAddress || !address.startsWith('file:')) return false
  const file = hostPathOfFileUrl(address)
  if (file === undefined) return true
  const [real, ...realRoots] = await Promise.all(
    [file, ...agentFileRoots].map((at) => disk.look('realPath', { at }).catch(() => undefined)),
  )
  // Where nothing is, there is nothing to read, and its name decides.
  if (real === undefined) return !agentFileRoots.some((root) => isAtOrIn(root, file))
  return !realRoots.some((root) => root !== undefined && isAtOrIn(root, real))
}

/** Keeps pages that agents hold from taking their tabs to other files, and has the window say so. */
export function keepInAgentFolders(session: Pick<Partition, 'beforeRequest'>, logger: Logger): void {
  session.beforeRequest(
    async ({ address, guest }) => {
      const entry = guests.get(guest.targetId)?.entry
      if (!entry || !(await leavesAgentFolders(entry, address))) return 'pass'
      logger.warn(`refused a page taking its tab outside the agent's folders targetId=${entry.targetId}`)
      publisher.publish('browser.navigation-refused', { targetId: entry.targetId })
      return 'block'
    },
    { kinds: ['mainFrame'], schemes: ['file:'] },
  )
}
