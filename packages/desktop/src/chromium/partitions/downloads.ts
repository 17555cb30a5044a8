import { mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { isOutOfRoom } from '@tesselwick/shared/system-errors.ts'
import type { Download, DownloadPlace, DownloadProgress } from '../../types/partitions.ts'
import type { HelperExtension } from '../helper-extension.ts'
import type { Session } from '../pipe.ts'
import { originalAddress } from './local-files.ts'
import type { RuledGuest } from './ruled-guest.ts'

/** How often to check a download that the browser reports as canceled although it goes on. No more events arrive for it. */
const LOOK_MS = 500
/** What the browser tells extensions about a download, as far as it is used here. */
type Item = {
  id: number
  url: string
  state: 'in_progress' | 'interrupted' | 'complete'
  paused: boolean
  error?: string
  bytesReceived: number
  totalBytes: number
  filename: string
}

type PlaceOf = (download: Download) => Promise<DownloadPlace | undefined>

type DownloadsOptions = {
  browser: Session
  helper: HelperExtension
  /** The folder for incomplete downloads. */
  folder: string
  logger: Logger
  /** Finds the guest that a frame belongs to, and where its downloads go. */
  ownerOf: (frame: string) => { one: RuledGuest; placeOf: PlaceOf } | undefined
  /** Where the app's own windows save files. */
  ownPlaceOf: (fileName: string) => Promise<DownloadPlace | undefined>
}

/** Follows all downloads of the browser, from the first `begin` on. */
export function createDownloads({ browser, helper, folder, logger, ownerOf, ownPlaceOf }: DownloadsOptions) {
  const running = new Map<string, (told: { state: string; receivedBytes: number; totalBytes: number }) => void>()
  let beginning: Promise<void> | undefined

  browser.on('Browser.downloadWillBegin', ({ frameId, guid, url, suggestedFilename }) => {
    const owner = ownerOf(frameId)
    const fileName = path.basename(suggestedFilename.replaceAll('\\', '/')) || 'download'
    const placeOf = owner?.placeOf ?? (() => ownPlaceOf(fileName))
    void follow(guid, { url, fileName, owner: owner?.one, placeOf })
  })
  browser.on('Browser.downloadProgress', (told) => running.get(told.guid)?.(told))

  const itemOf = async (guid: string) =>
    (await helper.run(`chrome.downloads.search({ filenameRegex: ${JSON.stringify(guid)} }).then(([one]) => one)`)) as Item | undefined
  const act = async (guid: string, what: 'pause' | 'resume') => {
    const item = await itemOf(guid)
    if (item) await helper.run(`chrome.downloads.${what}(${item.id})`)
  }

  async function follow(guid: string, file: { url: string; fileName: string; owner?: RuledGuest; placeOf: PlaceOf }) {
    const listeners = new Set<(progress: DownloadProgress) => void>()
    const staged = path.join(folder, guid)
    let progress: DownloadProgress = { state: 'progressing', isPaused: false, receivedBytes: 0 }
    let isOver = false
    let isCanceled = false
    const place = Promise.withResolvers<DownloadPlace | undefined>()

    function move(part: Partial<DownloadProgress>) {
      const next = { ...progress, ...part }
      if (JSON.stringify(next) === JSON.stringify(progress)) return
      progress = next
      for (const listener of Array.from(listeners)) {
        try {
          listener(progress)
        } catch (error) {
          logger.error('A listener of a download failed', error)
        }
      }
    }
    async function end(state: 'completed' | 'canceled' | 'failed', why: Pick<DownloadProgress, 'isDiskFull'> = {}) {
      if (isOver) return
      isOver = true
      running.delete(guid)
      const to = state === 'completed' ? await place.promise : undefined
      try {
        const filePath = await to?.put(staged)
        if (!to) await rm(staged, { force: true })
        move(
          to === undefined && state === 'completed'
            ? { state: 'canceled' }
            : { state, isPaused: false, ...(filePath && { filePath }), ...why },
        )
      } catch (error) {
        logger.warn('A download could not be put into its place', error)
        await rm(staged, { force: true }).catch(() => {}) // The next launch empties this folder.
        move({ state: 'failed', isPaused: false, ...(isOutOfRoom(error) && { isDiskFull: true }) })
      }
      // Nobody sees the browser's own list of downloads.
      const item = await itemOf(guid).catch(() => undefined)
      if (item) await helper.run(`chrome.downloads.erase({ id: ${item.id} })`).catch(() => {})
    }
    /** The browser reports "canceled" for whatever ended or interrupted the download. */
    async function stopped() {
      if (isCanceled) return end('canceled')
      for (;;) {
        const item = await itemOf(guid).catch(() => undefined)
        if (isCanceled || isOver) return end('canceled')
        // The browser has retried by itself, and has given up.
        if (!item || item.state === 'interrupted')
          return end(
            !item || item.error?.startsWith('USER_') ? 'canceled' : 'failed',
            item?.error === 'FILE_NO_SPACE' ? { isDiskFull: true } : {},
          )
        if (item.state === 'complete') return end('completed')
        move({ state: 'progressing', isPaused: item.paused, receivedBytes: item.bytesReceived })
        await wait(LOOK_MS, undefined, { ref: false })
      }
    }
    running.set(guid, ({ state, receivedBytes, totalBytes }) => {
      move({ receivedBytes, ...(totalBytes > 0 && { totalBytes }) })
      if (state === 'completed') void end('completed')
      if (state === 'canceled') {
        running.delete(guid)
        void stopped()
      }
    })

    // The download may not have its file yet, by which `itemOf` finds it. Without the item, it is named after its last address.
    const latest = JSON.stringify({ finalUrl: file.url, orderBy: ['-startTime'], limit: 1 })
    const asked = (await helper.run(`chrome.downloads.search(${latest}).then(([one]) => one)`).catch(() => undefined)) as Item | undefined
    const download: Download = {
      id: guid,
      askedAddress: originalAddress(asked?.url || file.url),
      address: originalAddress(file.url),
      fileName: file.fileName,
      guest: file.owner?.guest,
      progress: () => progress,
      onProgress(listener) {
        listeners.add(listener)
        return () => void listeners.delete(listener)
      },
      async pause() {
        await act(guid, 'pause')
        if (!isOver) move({ isPaused: true })
      },
      async resume() {
        await act(guid, 'resume')
        if (!isOver) move({ isPaused: false, state: 'progressing' })
      },
      async cancel() {
        isCanceled = true
        if (isOver) return
        browser.tell('Browser.cancelDownload', { guid })
        await end('canceled')
      },
    }
    place.resolve(file.placeOf(download))
    if ((await place.promise) === undefined) await download.cancel()
  }

  return {
    /** Wait for this before starting any download. */
    begin: () =>
      (beginning ??= (async () => {
        // Remove what an earlier run has left.
        await rm(folder, { recursive: true, force: true })
        await mkdir(folder, { recursive: true, mode: 0o700 })
        await helper.id()
        await browser.send('Browser.setDownloadBehavior', { behavior: 'allowAndName', downloadPath: folder, eventsEnabled: true })
      })()),
  }
}
