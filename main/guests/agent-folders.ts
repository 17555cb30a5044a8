import path from 'node:path'
import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { publisher } from '../base/publisher.ts'
import type { GuestEntry } from './guest-entry.ts'
import { guests } from './registry.ts'

/** Whether an agent's page leads itself to a file outside the agent's folders. Where the person sends it, it may go. */
export function leavesAgentFolders({ agentFileRoots, askedAddress }: Pick<GuestEntry, 'agentFileRoots' | 'askedAddress'>, address: string) {
  if (!agentFileRoots || address === askedAddress || !address.startsWith('file:')) return false
  const file = hostPathOfFileUrl(address)
  return file === undefined || !agentFileRoots.some((root) => isWithin(file, root))
}

const isWithin = (file: string, folder: string) => {
  const way = path.relative(folder, file)
  return way !== '..' && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way)
}

/** Keeps pages that agents hold from taking their tabs to other files, and has the window say so. */
export function keepInAgentFolders(session: Pick<Partition, 'beforeRequest'>, logger: Logger): void {
  session.beforeRequest(
    ({ address, guest }) => {
      const entry = guests.get(guest.targetId)?.entry
      if (!entry || !leavesAgentFolders(entry, address)) return 'pass'
      logger.warn(`refused a page taking its tab outside the agent's folders targetId=${entry.targetId}`)
      publisher.publish('browser.navigation-refused', { targetId: entry.targetId })
      return 'block'
    },
    { kinds: ['mainFrame'], schemes: ['file:'] },
  )
}
