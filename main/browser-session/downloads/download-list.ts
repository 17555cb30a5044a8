import { randomUUID } from 'node:crypto'
import { lstat } from 'node:fs/promises'
import { unlink } from '@tesselwick/workspace/lib/files/held-calls.ts'
import type { Download, DownloadProgress } from '@tesselwick/desktop/types/partitions.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { z } from 'zod'
import { DOWNLOAD_STATES, isRunning, type DownloadRecord } from '../../../src/shared/browser/downloads.ts'
import type { Places } from '../../base/files/moves/move-trail.ts'
import { movedPath } from '../../base/files/moves/moved-path.ts'
import { atPersonsPlace } from '../../permissions/places/persons-place.ts'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'

/** Not counting the newest entry and running downloads. */
const MAX_FINISHED = 999

const DownloadRecordSchema: z.ZodType<DownloadRecord> = z.object({
  id: z.string(),
  filename: z.string(),
  path: z.string().nullable(),
  url: z.string(),
  receivedBytes: z.number(),
  totalBytes: z.number(),
  startedAt: z.number(),
  endedAt: z.number().exactOptional(),
  state: z.enum(DOWNLOAD_STATES),
  isDiskFull: z.literal(true).exactOptional(),
})
const StoredSchema = z.object({ downloads: z.array(DownloadRecordSchema).default([]) })
type Stored = z.infer<typeof StoredSchema>

export const getDownloadsStore = (folder: string): SettingsStore<Stored> =>
  createSettingsStore({ folder, name: 'downloads', schema: StoredSchema, title: 'browser downloads' })

/** Where a download began: its tab, the tab's window, and the point at which the person clicked. */
export type DownloadOrigin = { targetId: string; windowId: string | null; x?: number; y?: number }
type TrackedDownload = {
  /** Call when the person has chosen where to save. */
  moveTo(path: string): void
}

/** Downloads that the person removed from their history: those to `path` that ended between `since` and `at`, inclusive. */
type RemovedDownload = { at: number; path: string; since: number }
type DownloadRow = { at: string; kind: 'download'; path: string; url?: string }

export type DownloadList = {
  /** Newest first. */
  all(): readonly DownloadRecord[]
  originOf(id: string): DownloadOrigin | undefined
  /** The running transfer of an entry. */
  transferOf(id: string): Download | undefined
  /**
   * Adds a download to the list and tracks it. Without a save path, it is listed as failed, unless the person is still being asked for one.
   */
  trackDownload(download: Download, savePath: string | null, options?: { asked?: boolean; origin?: DownloadOrigin }): TrackedDownload
  /** Lists a download that failed before it could begin, because its server didn't answer. */
  noteFailed(download: Pick<Download, 'address' | 'fileName'>, origin?: DownloadOrigin): void
  /** Call when the browser process ends, and all transfers with it. They can be started again from the list. */
  loseTransfers(): Promise<void>
  removeDownloadsAt(removed: readonly RemovedDownload[]): void
  /** Call when a file or folder has moved. */
  moveFiles(move: Places): void
  remove(which: (entry: DownloadRecord) => boolean): void
  /** The files downloaded in a period, latest first. */
  downloadsBetween(range: { since: number; until: number; limit?: number }): DownloadRow[]
  /** Also called on progress. */
  onChange(listener: () => void): () => void
}

type DownloadListServices = {
  store: SettingsStore<Stored>
  logger: Pick<Logger, 'warn'>
  now?: () => number
  /** Called when a download ends that began in a page since the app started. */
  ended?: (entry: DownloadRecord, origin: DownloadOrigin) => void
}

/** The person's downloads, as stored on this computer. */
export function createDownloadList({ ended, logger, now = Date.now, store }: DownloadListServices): DownloadList {
  const running = new Map<string, Download>()
  const origins = new Map<string, DownloadOrigin>()
  const listeners = new Set<() => void>()
  let entries: readonly DownloadRecord[] = store.get('downloads').map(asEnded)
  for (const entry of store.get('downloads')) if (isRunning(entry)) void dropHeldName(entry)

  const tell = () => listeners.forEach((listener) => listener())
  /** Progress alone isn't written to disk. */
  function change(next: readonly DownloadRecord[]) {
    entries = next
    const ids = new Set(next.map(({ id }) => id))
    for (const id of Array.from(origins.keys())) if (!ids.has(id)) origins.delete(id)
    try {
      store.set('downloads', Array.from(next))
    } catch (error) {
      logger.warn('The list of downloads could not be written', error)
    }
    tell()
  }
  function tellEnd(id: string) {
    const entry = entries.find((one) => one.id === id)
    const origin = origins.get(id)
    if (entry && origin) ended?.(entry, origin)
  }
  const patched = (id: string, part: Partial<DownloadRecord>) => entries.map((entry) => (entry.id === id ? { ...entry, ...part } : entry))

  /** The newest entries, to which one is about to be added. */
  function keptEntries(): DownloadRecord[] {
    let finished = 0
    return entries.filter((entry) => isRunning(entry) || ++finished <= MAX_FINISHED)
  }
  const begin = ({ address, fileName }: Pick<Download, 'address' | 'fileName'>, path: string | null, origin?: DownloadOrigin) => {
    const id = randomUUID()
    if (origin) origins.set(id, origin)
    return { id, filename: fileName, path, url: keptAddress(address), startedAt: now() }
  }
  function noteFailed(download: Pick<Download, 'address' | 'fileName'>, origin?: DownloadOrigin, totalBytes = 0) {
    const began = begin(download, null, origin)
    change([{ ...began, receivedBytes: 0, totalBytes, state: 'failed', endedAt: now() }, ...keptEntries()])
    tellEnd(began.id)
  }

  function remove(which: (entry: DownloadRecord) => boolean) {
    const left = entries.filter((entry) => isRunning(entry) || !which(entry))
    if (left.length < entries.length) change(left)
  }

  return {
    all: () => entries,
    originOf: (id) => origins.get(id),
    transferOf: (id) => running.get(id),
    trackDownload(download, savePath, { asked = false, origin } = {}) {
      const size = sizeOf(download.progress())
      if (savePath === null && !asked) {
        noteFailed(download, origin, size.totalBytes)
        return { moveTo() {} }
      }
      let place = savePath
      const began = begin(download, place, origin)
      const { id } = began

      function follow(progress: DownloadProgress) {
        const { filePath, isDiskFull, state } = progress
        const part = { ...sizeOf(progress), path: filePath ?? place, state, ...(isDiskFull && { isDiskFull }) }
        if (isRunning({ state })) {
          entries = patched(id, part)
          return tell()
        }
        stop()
        running.delete(id)
        change(patched(id, { ...part, endedAt: now() }))
        tellEnd(id)
        if (state !== 'completed') void dropHeldName({ ...began, path: place })
      }
      running.set(id, download)
      change([{ ...began, ...size, state: 'progressing' }, ...keptEntries()])
      const stop = download.onProgress(follow)
      if (!isRunning(download.progress())) follow(download.progress())
      return {
        moveTo(chosen) {
          place = chosen
          if (running.has(id)) change(patched(id, { path: chosen }))
        },
      }
    },
    noteFailed: (download, origin) => noteFailed(download, origin),
    async loseTransfers() {
      if (!running.size) return
      running.clear()
      const lost = entries.filter(isRunning)
      change(entries.map(asEnded))
      await Promise.all(lost.map(dropHeldName))
    },
    removeDownloadsAt(removed) {
      remove((entry) => removed.some(({ at, path, since }) => path === entry.path && endOf(entry) >= since && endOf(entry) <= at))
    },
    moveFiles(move) {
      const moved = entries.map((entry) => {
        const place = entry.path && !isRunning(entry) ? movedPath(entry.path, move) : entry.path
        return place === entry.path ? entry : { ...entry, path: place }
      })
      if (moved.some((entry, index) => entry !== entries[index])) change(moved)
    },
    remove,
    downloadsBetween({ limit, since, until }) {
      const rows = entries.flatMap((entry) => {
        const end = endOf(entry)
        if (entry.state !== 'completed' || entry.path === null || end < since || end > until) return []
        // The query may contain a signature that opens the file to anyone.
        const url = entry.url.replace(/\?.*$/s, '')
        return [
          {
            end,
            row: { at: new Date(end).toISOString(), kind: 'download', path: entry.path, ...(/^https?:/i.test(url) && { url }) } as const,
          },
        ]
      })
      return rows
        .toSorted((one, other) => other.end - one.end)
        .slice(0, limit)
        .map(({ row }) => row)
    },
    onChange(listener) {
      const own = () => listener()
      listeners.add(own)
      return () => void listeners.delete(own)
    },
  }
}

const endOf = ({ endedAt, startedAt }: DownloadRecord) => endedAt ?? startedAt
const sizeOf = ({ receivedBytes, totalBytes = 0 }: DownloadProgress) => ({ receivedBytes, totalBytes })

/** Downloads that were running when the app quit have ended. */
const asEnded = (entry: DownloadRecord): DownloadRecord => (isRunning(entry) ? { ...entry, state: 'failed', endedAt: endOf(entry) } : entry)

/** A data address contains the whole file and can be as long. */
const keptAddress = (address: string) => (/^(?:data|blob):/i.test(address) ? address.slice(0, 100) : address)

/** The empty placeholder file is created just before the download is listed. */
const HELD_WITHIN_MS = 10_000

/** Deletes the empty file that reserved a name for a download that never arrived. */
async function dropHeldName({ path, startedAt }: Pick<DownloadRecord, 'path' | 'startedAt'>): Promise<void> {
  if (path === null) return
  try {
    await atPersonsPlace(path, async ({ at }) => {
      const info = await lstat(at)
      if (info.isFile() && info.size === 0 && info.mtimeMs > startedAt - HELD_WITHIN_MS) await unlink(at)
    })
  } catch {
    // The file or its folder is already gone.
  }
}
