import { lstatSync, readdirSync } from 'node:fs'
import { lstat, readdir, statfs } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fewAtOnce } from '@tesselwick/shared/few-at-once.ts'
import { makeFolderInData } from '../../files/data-folder.ts'
import { keptByNameOnly } from '../../files/found-files.ts'
import { codeOf } from '../../files/own-file.ts'
import { watchOne } from '../../files/watch-devices.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import { ChatIdSchema, type ChatId } from '../../ids/folder-name.ts'
import type { RecordChange } from '../../topics.ts'
import { parseRecordFileName } from '../format/record-file-names.ts'
import { readArrived, type ReadTo } from './read-arrived.ts'

/** Changes to one chat by other devices since the last check. */
export type Arrival = {
  chat: ChatId
  /** The chat's folder is new, so its records weren't read. */
  new: boolean
  /** Something other than messages changed. */
  session: boolean
  /** In the order of the files; one message can come several times. */
  messages: NonNullable<RecordChange['message']>[]
}

export type RecordArrivalsOptions = {
  chatsDir: string
  /** This device. Changes to its own files are already known. */
  device: DeviceId
  /** Whether a chat has been found. While it hasn't, this device's own files count too, because they may return from a backup. */
  isFound?: (chat: ChatId) => boolean
  /** Called for one chat at a time: the next one waits until this resolves. */
  onArrival: (arrival: Arrival) => Promise<void> | void
  onGone?: (chat: ChatId) => Promise<void> | void
  onError?: (error: unknown) => void
  /** When chats were first read, in milliseconds. Chats that have changed since then are reported after the start. */
  since?: number
  platform?: NodeJS.Platform
  settleMs?: number
  sweepMs?: number
  /** If false, only `look` checks for changes. */
  watch?: boolean
  watchFs?: typeof watchOne
}

/** A sync service writes several files at once. Wait this long and check them together. */
const SETTLE_MS = 150
/** How often all chats are checked while a window of the app is in front. */
const SWEEP_MS = 30_000

/** How long to go through names before other work gets a turn. */
const LISTING_MS = 4

/**
 * How long each part of a sweep may take, and the share of the thread's time that sweeps may use. They are low because nobody is waiting.
 */
const SWEEP_TURN_MS = 4
const SWEEP_SHARE = 0.01

/** Linux's ids for file systems on local disks, which respond immediately: ext4, Btrfs, XFS, F2FS, Bcachefs, ZFS, tmpfs, overlayfs. */
const OWN_DISKS = new Set([0xef53, 0x9123683e, 0x58465342, 0xf2f52010, 0xca451a4e, 0x2fc12fc1, 0x01021994, 0x794c7630])

/** With thousands of chats, checking one after the other takes several times as long. */
const LOOKS_AT_ONCE = 8

type Seen = ReadTo & { size: number; mtimeMs: number; ctimeMs: number }
type Attended = { holders: number; stop: () => void }

/**
 * Notices what other computers write to the chats' folders, and reports the chats and messages that changed. A check only lists the folder
 * and reads what was added to its files. On macOS and Windows, one watcher covers all chats. On Linux, only the chats on screen are
 * watched, and regular sweeps find changes to the others.
 */
export class RecordArrivals {
  readonly #options: Required<RecordArrivalsOptions>
  readonly #seen = new Map<ChatId, Map<string, Seen>>()
  readonly #attended = new Map<ChatId, Attended>()
  readonly #dirty = new Set<ChatId>()
  #isEverythingDirty = false
  #looks: Promise<void> = Promise.resolve()
  #settling: NodeJS.Timeout | undefined
  #sweeping: NodeJS.Timeout | undefined
  /** A new object each time that a window comes to the front. Identifies the current series of sweeps. */
  #round: object | undefined
  #stopWatch = () => {}
  #isStopped = false

  constructor(options: RecordArrivalsOptions) {
    this.#options = {
      onGone: () => {},
      onError: () => {},
      isFound: () => true,
      since: Infinity,
      platform: process.platform,
      settleMs: SETTLE_MS,
      sweepMs: SWEEP_MS,
      watch: true,
      watchFs: watchOne,
      ...options,
    }
  }

  /** Starts watching. Everything that exists now counts as known, because each chat is read completely when it is first needed. */
  async start(): Promise<void> {
    const { chatsDir, onError, watch } = this.#options
    // Don't create the folder again after stopping, as it may have been removed.
    if (this.#isStopped) return
    try {
      await makeFolderInData(chatsDir)
    } catch (error) {
      onError(error)
      return
    }
    // Start watching before listing the folders, so that no change is missed in between.
    if (watch && !this.#isStopped) this.#stopWatch = this.#watchChats()
    this.#looks = this.#looks.then(() => this.#takeAsSeen()).catch(onError)
    await this.#looks
  }

  /** Reports changes to this chat immediately. Returns a function that ends this. */
  attend(chat: ChatId): () => void {
    if (this.#isStopped || !this.#options.watch || this.#watchesTree) return () => {}
    const attended = this.#attended.get(chat) ?? { holders: 0, stop: this.#watchChat(chat) }
    attended.holders++
    this.#attended.set(chat, attended)
    let isHeld = true
    return () => {
      if (!isHeld) return
      isHeld = false
      if (--attended.holders) return
      attended.stop()
      this.#attended.delete(chat)
    }
  }

  /** Checks these chats, or all of them. Resolves once all changes have been reported. */
  look(chats?: readonly ChatId[]): Promise<void> {
    this.#looks = this.#looks.then(() => this.#look(chats)).catch(this.#options.onError)
    return this.#looks
  }

  /** Call this when a chat has been deleted. If its folder comes back unchanged, that is news. */
  forget(chat: ChatId): void {
    this.#seen.delete(chat)
  }

  /** Call this when a window of the app comes to the front, and when none is in front any more. */
  setForeground(isInFront: boolean): void {
    clearTimeout(this.#sweeping)
    const round = isInFront && !this.#isStopped ? {} : undefined
    this.#round = round
    const isOver = () => !round || this.#round !== round
    const sweep = async (look: () => Promise<void>) => {
      await look()
      // Wait after the end of each sweep, because checking many chats on a slow disk takes a while.
      if (!isOver()) this.#sweeping = setTimeout(() => void sweep(() => this.#lookInPassing(isOver)), this.#options.sweepMs).unref()
    }
    if (round) void sweep(() => this.look())
  }

  stop(): void {
    this.setForeground(false)
    this.#isStopped = true
    clearTimeout(this.#settling)
    this.#stopWatch()
    for (const { stop } of this.#attended.values()) stop()
    this.#attended.clear()
  }

  get isStopped(): boolean {
    return this.#isStopped
  }

  get #watchesTree() {
    return this.#options.platform === 'darwin' || this.#options.platform === 'win32'
  }

  #watchChats() {
    const { chatsDir, onError, watchFs } = this.#options
    const heard = (name: string | undefined) => {
      if (name === undefined) return this.#mark()
      const [chat, file, ...deeper] = name.split(/[\\/]/)
      const id = ChatIdSchema.safeParse(chat).data
      if (id && !deeper.length && (file === undefined || this.#isNews(id, file))) this.#mark(id)
    }
    return watchFs(chatsDir, { persistent: false, recursive: this.#watchesTree }, heard, onError)
  }

  #watchChat(chat: ChatId) {
    const { chatsDir, onError, watchFs } = this.#options
    const heard = (file: string | undefined) => {
      if (file === undefined || this.#isNews(chat, file)) this.#mark(chat)
    }
    const stop = watchFs(path.join(chatsDir, chat), { persistent: false }, heard, onError)
    // Check for changes since the last sweep.
    this.#mark(chat)
    return stop
  }

  /** If a folder was removed and created again, the old watcher no longer notices its changes. */
  #watchAgain(chat: ChatId) {
    const attended = this.#attended.get(chat)
    if (!attended) return
    attended.stop()
    attended.stop = this.#watchChat(chat)
  }

  /**
   * Whether changes to this file may be unknown: it belongs to another device, is a sync service's copy of one of ours, or its chat hasn't
   * been found.
   */
  #isNews(chat: ChatId, name: string) {
    const file = parseRecordFileName(name)
    return file !== undefined && (file.device !== this.#options.device || file.copy !== undefined || !this.#options.isFound(chat))
  }

  #mark(chat?: ChatId) {
    if (this.#isStopped) return
    if (chat) this.#dirty.add(chat)
    else this.#isEverythingDirty = true
    clearTimeout(this.#settling)
    this.#settling = setTimeout(() => {
      const chats = this.#isEverythingDirty ? undefined : Array.from(this.#dirty)
      this.#isEverythingDirty = false
      this.#dirty.clear()
      void this.look(chats)
    }, this.#options.settleMs).unref()
  }

  async #look(chats?: readonly ChatId[]) {
    if (this.#isStopped) return
    const { onArrival, onError, onGone } = this.#options
    const all = chats ?? (await Array.fromAsync(this.#changedChats(() => new Promise(setImmediate))))
    const looked = await fewAtOnce(new Set(all), LOOKS_AT_ONCE, async (chat) => ({ chat, found: await this.#lookAt(chat).catch(onError) }))
    for (const { chat, found } of looked) {
      if (this.#isStopped) return
      try {
        if (found === 'gone') await onGone(chat)
        else if (found) await onArrival(found)
        if (found && found !== 'gone' && found.new) this.#watchAgain(chat)
      } catch (error) {
        // The change wasn't processed, so the next check has to report it again.
        this.#seen.delete(chat)
        onError(error)
      }
    }
  }

  /** Checks all chats while nobody waits for it. */
  async #lookInPassing(isOver: () => boolean) {
    const rest = (worked: number) => wait(worked / SWEEP_SHARE, undefined, { ref: false })
    try {
      if (!(await isOnOwnDisk(this.#options.chatsDir))) return await this.look()
      for await (const chat of this.#changedChats(rest, isOver)) await this.look([chat])
    } catch (error) {
      this.#options.onError(error)
    }
  }

  /**
   * Goes through all chats in short turns, and yields those that may have changed. Handing thousands of short calls to other threads would
   * cost far more than the calls themselves, so they run synchronously if the disk responds immediately. Otherwise, yields every chat.
   */
  async *#changedChats(rest: (worked: number) => Promise<unknown>, isOver = () => this.#isStopped): AsyncGenerator<ChatId> {
    const isNear = await isOnOwnDisk(this.#options.chatsDir)
    let began = performance.now()
    for (const chat of new Set([...(await this.#chatsThere()), ...this.#seen.keys()])) {
      if (!isNear || this.#mayHaveChanged(chat)) yield chat
      const worked = performance.now() - began
      if (worked < SWEEP_TURN_MS) continue
      await rest(worked)
      if (isOver()) return
      began = performance.now()
    }
  }

  #mayHaveChanged(chat: ChatId): boolean {
    const files = this.#seen.get(chat)
    if (!files) return true
    const folder = path.join(this.#options.chatsDir, chat)
    try {
      const names = readdirSync(folder)
      const isOther = (name: string) => {
        const seen = files.get(name)
        if (!seen) return this.#isNews(chat, name)
        const { mtimeMs, size } = lstatSync(path.join(folder, name))
        return size !== seen.size || mtimeMs !== seen.mtimeMs
      }
      return names.some(isOther) || Array.from(files.keys()).some((name) => !names.includes(name))
    } catch {
      return true // Reading the files will show what is wrong.
    }
  }

  async #chatsThere(): Promise<ChatId[]> {
    const entries = await readdir(this.#options.chatsDir, { withFileTypes: true })
    const chats: ChatId[] = []
    let pause = performance.now() + LISTING_MS
    for (const entry of entries) {
      const id = this.#seen.has(entry.name as ChatId) ? (entry.name as ChatId) : ChatIdSchema.safeParse(entry.name).data
      if (id && entry.isDirectory()) chats.push(id)
      if (performance.now() < pause) continue
      await new Promise(setImmediate)
      pause = performance.now() + LISTING_MS
    }
    return chats
  }

  async #takeAsSeen() {
    const { onError, since } = this.#options
    await fewAtOnce(await this.#chatsThere(), LOOKS_AT_ONCE, async (chat) => {
      if (this.#isStopped) return
      await this.#lookAt(chat).catch(onError)
      // Report chats that may have been read before their latest change arrived.
      const files = Array.from(this.#seen.get(chat)?.values() ?? [])
      if (!files.some(({ ctimeMs }) => ctimeMs >= since)) return
      this.#seen.delete(chat)
      this.#mark(chat)
    })
  }

  async #lookAt(chat: ChatId): Promise<Arrival | 'gone' | undefined> {
    const folder = path.join(this.#options.chatsDir, chat)
    const names = await namesIn(folder)
    if (names === 'closed') return undefined
    if (!names) {
      // If their disk is away, so are all chats, but they will be back.
      const isDiskThere = await lstat(this.#options.chatsDir).catch(() => undefined)
      return isDiskThere && this.#seen.delete(chat) ? 'gone' : undefined
    }
    const known = this.#seen.get(chat)
    const files = known ?? new Map<string, Seen>()
    this.#seen.set(chat, files)
    const arrival: Arrival = { chat, new: !known, session: false, messages: [] }
    let isChanged = !known
    for (const name of names) {
      if (!this.#isNews(chat, name)) {
        files.delete(name)
        continue
      }
      const seen = files.get(name)
      const file = path.join(folder, name)
      // The file is gone or hasn't been downloaded yet. Another event will follow when it arrives.
      const stats = await lstat(file).catch(() => undefined)
      if (!stats?.isFile() || keptByNameOnly(stats)) continue
      const { ctimeMs, mtimeMs, size } = stats
      if (seen?.size === size && seen.mtimeMs === mtimeMs) continue
      const isShorter = seen && size < seen.offset
      const read = known ? await readArrived(file, isShorter ? undefined : seen, arrival) : { offset: size, isUnread: true }
      isChanged = true
      // The file is locked, perhaps by the sync service. The next check tries again, and until then the chat says that it lacks something.
      if (read) files.set(name, { ...read, ctimeMs, mtimeMs, size })
    }
    for (const name of files.keys()) {
      if (names.includes(name)) continue
      files.delete(name)
      arrival.session = true
      isChanged = true
    }
    return isChanged ? arrival : undefined
  }
}

/** Whether a folder is on a local disk, where calls can't hang. On network disks and virtual file systems they can. */
async function isOnOwnDisk(folder: string): Promise<boolean> {
  return process.platform === 'linux' && OWN_DISKS.has((await statfs(folder)).type)
}

/** The names in a folder, or undefined if it doesn't exist. `closed`: the folder exists but belongs to another account. */
async function namesIn(folder: string): Promise<string[] | 'closed' | undefined> {
  try {
    return await readdir(folder)
  } catch (error) {
    if (codeOf(error) === 'ENOENT' || codeOf(error) === 'ENOTDIR') return undefined
    if (codeOf(error) === 'EACCES') return 'closed'
    throw error
  }
}
