import path from 'node:path'
import type { Download } from '@tesselwick/desktop/types/partitions.ts'
import { z } from 'zod'
import { isRunning } from '../../../src/shared/browser/downloads.ts'
import { makePersonsFolder } from '../../permissions/places/persons-place.ts'
import type { GuestEntry } from '../../guests/guest-entry.ts'

type Tab = Pick<GuestEntry, 'authorizedDownloadAt' | 'authorizedDownloadPath' | 'eventListeners' | 'targetId'>

const BehaviorSchema = z.object({ behavior: z.enum(['allow', 'allowAndName']), downloadPath: z.string() })

/** Applies an agent's setting for where its tab saves the next download. Any other behavior clears it. */
export function applyDownloadBehavior(tab: Tab, params: unknown, now = Date.now()): object {
  // Makes each time unique, even within the same millisecond.
  tab.authorizedDownloadAt = Math.max(now, (tab.authorizedDownloadAt ?? 0) + 1)
  tab.authorizedDownloadPath = BehaviorSchema.safeParse(params).data?.downloadPath ?? null
  return {}
}

const tell = ({ eventListeners }: Tab, method: string, params: object) =>
  Array.from(eventListeners).forEach((listener) => listener(method, params, undefined))
const tellBegin = (tab: Tab, { address: url, fileName: suggestedFilename, id: guid }: Download) =>
  tell(tab, 'Page.downloadWillBegin', { frameId: tab.targetId, guid, suggestedFilename, url })

/** Tells the agent that waits for the download that it won't get it. */
export function refuseForAgent(tab: Tab, download: Download): void {
  tab.authorizedDownloadPath = null
  tellBegin(tab, download)
  tell(tab, 'Page.downloadProgress', { guid: download.id, receivedBytes: 0, state: 'canceled', totalBytes: 0 })
}

type SaveForAgent = {
  /** Settles once a finished file has the system's mark, or can't get it. */
  marked: Promise<unknown>
  /** Whether the tab still shows the page that started the download. */
  isStillOwned: () => boolean
}

/**
 * Saves a download that an agent asked for under its DevTools id, where the agent's program looks for it. The agent is told how it ends.
 */
export async function saveForAgent(tab: Tab, download: Download, { isStillOwned, marked }: SaveForAgent): Promise<string> {
  const { authorizedDownloadAt, authorizedDownloadPath: folder } = tab
  if (folder === null) throw new Error('No agent asked for this download')
  tellBegin(tab, download)
  const stop = download.onProgress(({ receivedBytes, state, totalBytes = receivedBytes }) => {
    if (isRunning({ state })) return
    stop()
    if (!isStillOwned()) return
    // The agent may already have asked for the next one.
    if (tab.authorizedDownloadAt === authorizedDownloadAt) tab.authorizedDownloadPath = null
    const told = state === 'completed' ? state : 'canceled'
    void marked.then(() => {
      if (isStillOwned()) tell(tab, 'Page.downloadProgress', { guid: download.id, receivedBytes, state: told, totalBytes })
    })
  })
  await makePersonsFolder(folder)
  return path.join(folder, download.id)
}
