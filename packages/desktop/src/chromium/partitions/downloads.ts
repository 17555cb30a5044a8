import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { copyFile, lstat, mkdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { Download, DownloadProgress } from '../../types/partitions.ts'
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

type PlaceOf = (download: Download) => Promise<string | undefined>

type DownloadsOptions = {
  browser: Session
  helper: HelperExtension
  /** The folder for incomplete downloads. */
  folder: string
  logger: Logger
  /** Finds the guest that a frame belongs to, and where its downloads go. */
  ownerOf: (frame: string) => { one: RuledGuest; placeOf: PlaceOf } | undefined
  /** Where the app's own windows save files: in the folder that the person chose for that. */
  ownPlaceOf: (fileName: string) => Promise<string>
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

  /**
   * Moves a complete file to its place and returns the path. Whatever somebody else has put there since stays, and the file gets another
   * name. If a file held its name in a folder that is gone or takes nothing now, it goes to the person's own folder.
   */
  async function settle(staged: string, { at, before }: { at: string; before: string | undefined }): Promise<string> {
    const [folder, name] = [path.dirname(at), path.basename(at)]
    const now = await versionAt(at)
    const to = now === undefined || now === before || now === EMPTY ? at : freePlace(folder, name)
    try {
      await put(staged, to)
      return to
    } catch (error) {
      if (before === undefined) throw error
      const own = await ownPlaceOf(name)
      await put(staged, own)
      return own
    }
  }

  async function follow(guid: string, file: { url: string; fileName: string; owner?: RuledGuest; placeOf: PlaceOf }) {
    const listeners = new Set<(progress: DownloadProgress) => void>()
    const staged = path.join(folder, guid)
    let progress: DownloadProgress = { state: 'progressing', isPaused: false, receivedBytes: 0 }
    let isOver = false
    let isCanceled = false
    const chosen = Promise.withResolvers<string | undefined>()
    const place = chosen.promise.then(async (at) => (at === undefined ? undefined : { at, before: await versionAt(at) }))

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
      const to = state === 'completed' ? await place : undefined
      try {
        const filePath = to && (await settle(staged, to))
        if (!to) await rm(staged, { force: true })
        move(
          to === undefined && state === 'completed'
            ? { state: 'canceled' }
            : { state, isPaused: false, ...(filePath && { filePath }), ...why },
        )
      } catch (error) {
        logger.warn('A download could not be put into its place', error)
        await rm(staged, { force: true }).catch(() => {}) // The next launch empties this folder.
        const isDiskFull = /^(?:ENOSPC|EDQUOT)$/.test(String((error as NodeJS.ErrnoException).code))
        move({ state: 'failed', isPaused: false, ...(isDiskFull && { isDiskFull }) })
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

    const asked = await itemOf(guid).catch(() => undefined) // Without the item, the download is named after its last address.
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
    chosen.resolve(file.placeOf(download))
    if ((await place) === undefined) await download.cancel()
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

/** An empty file, whichever it is: it only holds the name. */
const EMPTY = 'empty'

/** Tells whether a path still has the same file with the same content; undefined if nothing is there. */
const versionAt = (at: string): Promise<string | undefined> =>
  lstat(at).then(
    (found) => (found.isFile() && found.size === 0 ? EMPTY : [found.ino, found.size, found.mtimeMs].join()),
    () => undefined,
  )

/** Returns the first free name, numbered as browsers do. */
export function freePlace(folder: string, fileName: string): string {
  const { name, ext } = path.parse(fileName)
  for (let count = 0; ; count++) {
    const place = path.join(folder, count ? `${name} (${count})${ext}` : fileName)
    if (!existsSync(place)) return place
  }
}

/** Moves a file so that it appears in one step, even from another disk. */
async function put(from: string, to: string) {
  try {
    await rename(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    // Use a unique name: another browser may be writing to "film.mp4.part".
    const beside = path.join(path.dirname(to), `.${randomUUID()}.part`)
    try {
      await copyFile(from, beside)
      await rename(beside, to)
    } catch (failure) {
      await rm(beside, { force: true }).catch(() => {}) // Report the first failure, not this one.
      throw failure
    }
    await rm(from, { force: true })
  }
}
