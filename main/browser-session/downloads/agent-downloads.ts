import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import type { Download } from '@tesselwick/desktop/types/partitions.ts'
import { z } from 'zod'
import { isRunning } from '../../../src/shared/browser/downloads.ts'
import type { GuestEntry } from '../../guests/guest-entry.ts'

type Tab = Pick<GuestEntry, 'authorizedDownloadAt' | 'authorizedDownloadPath' | 'eventListeners' | 'targetId'>

const BehaviorSchema = z.object({ behavior: z.enum(['allow', 'allowAndName']), downloadPath: z.string() })

/** An agent says where its tab is to save the next download. Whatever else it says takes that back. */
export function applyDownloadBehavior(tab: Tab, params: unknown, now = Date.now()): object {
  // Each one counts by itself, also within the same moment.
  tab.authorizedDownloadAt = Math.max(now, (tab.authorizedDownloadAt ?? 0) + 1)
  tab.authorizedDownloadPath = BehaviorSchema.safeParse(params).data?.downloadPath ?? null
  return {}
}

const tell = ({ eventListeners }: Tab, method: string, params: object) =>
  Array.from(eventListeners).forEach((listener) => listener(method, params, undefined))
const tellBegin = (tab: Tab, { address: url, fileName: suggestedFilename, id: guid }: Download) =>
  tell(tab, 'Page.downloadWillBegin', { frameId: tab.targetId, guid, suggestedFilename, url })

/** The agent that waits for the download hears that it gets none. */
export function refuseForAgent(tab: Tab, download: Download): void {
  tab.authorizedDownloadPath = null
  tellBegin(tab, download)
  tell(tab, 'Page.downloadProgress', { guid: download.id, receivedBytes: 0, state: 'canceled', totalBytes: 0 })
}

type SaveForAgent = {
  /** Settles when a finished file bears the system's mark, or can't. */
  marked: Promise<unknown>
  /** The page that began it is still the tab's. */
  isStillOwned: () => boolean
}

/** Where a download goes that an agent asked for, by its DevTools id, as its program looks for it. The agent hears how it ends. */
export async function saveForAgent(tab: Tab, download: Download, { isStillOwned, marked }: SaveForAgent): Promise<string> {
  const { authorizedDownloadAt, authorizedDownloadPath: folder } = tab
  if (folder === null) throw new Error('No agent asked for this download')
  tellBegin(tab, download)
  const stop = download.onProgress(({ receivedBytes, state, totalBytes = receivedBytes }) => {
    if (isRunning({ state })) return
    stop()
    if (!isStillOwned()) return
    // The agent may have asked for the next one already.
    if (tab.authorizedDownloadAt === authorizedDownloadAt) tab.authorizedDownloadPath = null
    const told = state === 'completed' ? state : 'canceled'
    void marked.then(() => {
      if (isStillOwned()) tell(tab, 'Page.downloadProgress', { guid: download.id, receivedBytes, state: told, totalBytes })
    })
  })
  await mkdir(folder, { recursive: true })
  return path.join(folder, download.id)
}
