import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { BrowserTargetId, PagePicture } from '../../../src/shared/browser/targets.ts'
import type { GuestEntry } from '../guest-entry.ts'
import { captureFrame } from './capture-frame.ts'

/** In pixels: twice the largest size at which a picture is shown. */
const WIDTH = 800
const QUALITY = 70
const CAPTURE_DEADLINE_MS = 5000
const ENDING = '.jpg'
const PARTIAL_ENDING = '.partial'

/** `key` is the tab's id, and `page` the address that the tab reports. */
type PictureAsk = { key: string; targetId: BrowserTargetId; page: string }
type PagePicturesServices = {
  folder: () => string
  entryOf: (targetId: BrowserTargetId) => GuestEntry | undefined
  /** Whether windows that open later will have the tab. */
  isKeptTab: (key: string) => boolean
  openWindows: () => readonly string[]
  logger: Logger
}
export type PagePictures = ReturnType<typeof createPagePictures>

/**
 * The data of one tab until it is forgotten. Work begun before that then finds different data, or none, and can tell that it is outdated.
 */
type Held = { capture: number; picture?: PagePicture }

/** The latest picture of each tab's page, kept across restarts. The keys become file names, so validate them as tab ids first. */
export function createPagePictures({ entryOf, folder, isKeptTab, logger, openWindows }: PagePicturesServices) {
  const held = new Map<string, Held>()
  const namedBy = new Map<string, Set<string>>()
  let captures = 0
  let lastWork: Promise<void> = Promise.resolve()

  const fileOf = (key: string) => path.join(folder(), `${key}${ENDING}`)
  const isNamed = (key: string) => openWindows().some((windowId) => namedBy.get(windowId)?.has(key))
  function holdingOf(key: string): Held {
    const own = held.get(key) ?? { capture: 0 }
    held.set(key, own)
    return own
  }
  /** Runs all work in the folder one at a time, so that nothing is deleted while it is being written. */
  function inTurn(work: () => Promise<void>): Promise<void> {
    lastWork = lastWork.then(work).catch((error: unknown) => logger.warn('page pictures could not be kept', error))
    return lastWork
  }

  async function capture(key: string, entry: GuestEntry, guest: Guest): Promise<Uint8Array | undefined> {
    entry.capturesRunning += 1
    try {
      const take = () => guest.smallPicture({ width: WIDTH, quality: QUALITY })
      return await captureFrame(take, { deadlineMs: CAPTURE_DEADLINE_MS, guest })
    } catch (error) {
      logger.info(`page picture not taken key=${key} reason=${error instanceof Error ? error.message : 'unknown'}`)
      return undefined
    } finally {
      entry.capturesRunning -= 1
    }
  }
  /** An earlier picture of exactly this page, possibly from an earlier run of the app. */
  async function keptPicture(key: string, page: string): Promise<PagePicture | null> {
    const own = holdingOf(key)
    if (!own.picture) {
      const jpeg = await readFile(fileOf(key)).catch(() => undefined) // There is no picture yet.
      const address = jpeg && commentOf(jpeg)
      if (jpeg && address !== undefined) own.picture ??= pictureOf(address, jpeg)
    }
    return own.picture?.page === page ? own.picture : null
  }

  return {
    /**
     * Takes a new picture. A page that sleeps or isn't loaded isn't woken: the last picture is returned. Null if there is none, or a newer
     * one is already being taken.
     */
    async take({ key, page, targetId }: PictureAsk, windowId: string): Promise<PagePicture | null> {
      namedBy.set(windowId, (namedBy.get(windowId) ?? new Set()).add(key))
      const entry = entryOf(targetId)
      const guest = entry?.guestContents
      const { address, isCrashed } = guest?.state() ?? { address: '', isCrashed: false }
      if (!guest || entry.asleep || isCrashed || address === '' || address.startsWith('about:blank')) return keptPicture(key, page)

      const own = holdingOf(key)
      const number = ++captures
      const jpeg = await capture(key, entry, guest)
      const isThere = entryOf(targetId) === entry && guest.state().address === address
      if (!jpeg || !isThere || held.get(key) !== own || own.capture > number) return null
      own.capture = number
      own.picture = pictureOf(address, jpeg)
      const { picture } = own
      await inTurn(async () => {
        if (held.get(key) !== own || own.capture !== number) return
        await mkdir(folder(), { recursive: true })
        const partial = `${fileOf(key)}.${number}${PARTIAL_ENDING}`
        await writeFile(partial, withComment(jpeg, address), { mode: 0o600 })
        await rename(partial, fileOf(key))
      })
      return picture
    },
    /** Deletes the pictures of tabs that are neither in this window, nor in another open one, nor kept for later. */
    async keepOnly(keys: readonly string[], windowId: string): Promise<void> {
      namedBy.set(windowId, new Set(keys))
      for (const id of namedBy.keys()) if (!openWindows().includes(id)) namedBy.delete(id)
      const isGone = (key: string) => !isNamed(key) && !isKeptTab(key)
      for (const key of held.keys()) if (isGone(key)) held.delete(key)
      await inTurn(async () => {
        const files = await readdir(folder()).catch(() => []) // The folder doesn't exist before the first picture.
        const left = files.filter((file) => file.endsWith(PARTIAL_ENDING) || (file.endsWith(ENDING) && isGone(path.basename(file, ENDING))))
        for (const file of left) await rm(path.join(folder(), file), { force: true })
      })
    },
    /** Call when the window no longer has these tabs. */
    async forget(keys: readonly string[], windowId: string): Promise<void> {
      for (const key of keys) namedBy.get(windowId)?.delete(key)
      const gone = keys.filter((key) => !isNamed(key))
      for (const key of gone) held.delete(key)
      await inTurn(async () => {
        for (const key of gone) if (!held.has(key)) await rm(fileOf(key), { force: true })
      })
    },
  }
}

const pictureOf = (page: string, jpeg: Uint8Array): PagePicture => ({
  page,
  url: `data:image/jpeg;base64,${Buffer.from(jpeg).toString('base64')}`,
})

/** A JPEG starts with two bytes, after which a comment may follow: its marker, its length including the length field, and its text. */
const COMMENT_AT = 2
const COMMENT_MARK = 0xfffe
const LONGEST_COMMENT = 0xffff - 2

/** If the address is too long for a comment, the picture is stored without one and can be used only in this run. */
function withComment(jpeg: Uint8Array, text: string): Uint8Array {
  const comment = Buffer.from(text)
  if (comment.length > LONGEST_COMMENT) return jpeg
  const head = Buffer.alloc(4)
  head.writeUInt16BE(COMMENT_MARK)
  head.writeUInt16BE(comment.length + 2, 2)
  return Buffer.concat([jpeg.subarray(0, COMMENT_AT), head, comment, jpeg.subarray(COMMENT_AT)])
}
function commentOf(jpeg: Buffer): string | undefined {
  if (jpeg.length < COMMENT_AT + 4 || jpeg.readUInt16BE(COMMENT_AT) !== COMMENT_MARK) return undefined
  return jpeg.toString('utf8', COMMENT_AT + 4, COMMENT_AT + 2 + jpeg.readUInt16BE(COMMENT_AT + 2))
}
