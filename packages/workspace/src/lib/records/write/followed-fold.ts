import type { FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '../../files/own-file.ts'
import { host } from '../../host.ts'
import { isMissingAt, readInSlices, withHandle } from '../../files/whole-lines.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import type { SessionId } from '../../ids/store-id.ts'
import { ChatFold } from '../fold/chat-fold.ts'
import { recordFilesIn } from '../fold/fold-folder.ts'
import type { PartReader } from '../fold/session-records.ts'
import { parseRecordFileName } from '../format/record-file-names.ts'

/** How much of one of its files this process has written. */
type Written = { name?: string; end: number }

/** Something of a chat that can't be shown now: it can't be read, was written by a newer version of the app, or hasn't arrived yet. */
export type Lacking = { device: DeviceId; why: 'late' | 'newer' | 'unreadable' }

const LINE_FEED = 10

type Given = {
  id: ChatId
  dir: string
  device: DeviceId
  readPart: PartReader
  /** Returns the files that this process writes. */
  written: () => readonly Written[]
  /** Called as soon as records from another device have been read. Without `session`, they may concern any session. */
  onOthersRead: (session?: SessionId) => void
}

/** Keeps the fold of a chat's folder up to date with what this process writes and with what sync services bring. */
export class FollowedFold {
  readonly #given: Given
  #fold: ChatFold
  /**
   * Files that still lacked some bytes when they were read, with the position of the last missing one. Those that a power loss left in a
   * device's own file never arrive. The device goes on in a new line right after them.
   */
  readonly #holes = new Map<string, { last: number; isLost: boolean }>()
  /** Files that couldn't be read when they were last tried. */
  readonly #unread = new Set<string>()
  #catchingUp: Promise<void> = Promise.resolve()

  constructor(given: Given) {
    this.#given = given
    this.#fold = new ChatFold(given.readPart, given.id)
  }

  /** The current fold. `catchUp` may replace it with a new one. */
  get now(): Pick<ChatFold, 'chat' | 'continuesFor' | 'has' | 'problems'> {
    return this.#fold
  }

  /** Whether the chat's folder ever held records. */
  get hasRead(): boolean {
    return this.#fold.readTo().size > 0
  }

  /** Whether some of the chat's files couldn't be read. `catchUp` tries them again. */
  get lacksFiles(): boolean {
    return this.#unread.size > 0
  }

  /** What is missing of the chat now, with the devices that wrote it. */
  lacking(): Lacking[] {
    const of = (names: Iterable<string>, why: Lacking['why']) =>
      Array.from(names).flatMap((name): Lacking[] => {
        const device = parseRecordFileName(name)?.device
        return device ? [{ device, why }] : []
      })
    const newer = this.#fold.problems().flatMap(({ name, reason }) => (reason === 'later-format' ? name : []))
    const late = Array.from(this.#holes).flatMap(([name, { isLost }]) => (isLost ? [] : name))
    const all: Lacking[] = [
      ...of(this.#unread, 'unreadable'),
      ...of(newer, 'newer'),
      ...of(late, 'late'),
      ...this.#fold.unarrived().map((device) => ({ device, why: 'late' as const })),
    ]
    return all.filter(({ device }, index) => all.findIndex((other) => other.device === device) === index)
  }

  /** Reads all record files of the chat. A chat without a folder is empty, and a file that can't be read only costs what is in it. */
  async load(): Promise<void> {
    for (const name of await this.#recordFiles()) await this.#readInto(this.#fold, name)
  }

  /**
   * Call this with the size of a file that this process continues to write. If the file has become shorter since it was read, it is read
   * again from the start.
   */
  goOn(name: string, size: number): void {
    if (this.#fold.cursor(name).offset > size) this.#fold.readAgain(name)
  }

  /** Adds bytes that this process has just written, which usually saves reading the file. */
  take({ name }: Written, bytes: Buffer, offset: number): void {
    if (name !== undefined && this.#fold.cursor(name).offset === offset) this.#fold.add(name, bytes)
  }

  /** Resolves once the fold includes everything that this process has written to a file. */
  async reach(file: Written): Promise<void> {
    while (file.name !== undefined && this.#fold.cursor(file.name).offset < file.end) {
      const fold = this.#fold
      const { offset } = fold.cursor(file.name)
      if ((await this.#grownInto(fold, file.name)) === 'replaced') fold.readAgain(file.name)
      // If the fold has been replaced in the meantime, try again with the new one.
      else if (fold === this.#fold && fold.cursor(file.name).offset <= offset) return
    }
  }

  /** Reads what other devices have added to their files. */
  catchUp(): Promise<void> {
    const caughtUp = this.#catchingUp.then(() => this.#catchUp())
    this.#catchingUp = caughtUp.catch(() => {})
    return caughtUp
  }

  async #catchUp() {
    const names = await this.#recordFiles()
    for (const name of this.#unread) if (!names.includes(name)) this.#unread.delete(name)
    for (const name of names) {
      if (this.#isOwn(name) && !this.#unread.has(name)) continue
      if ((await this.#readInto(this.#fold, name)) !== 'replaced') continue
      if (await this.#foldAnew()) return
      this.#fold.readAgain(name)
      await this.#readInto(this.#fold, name)
    }
  }

  /**
   * Reads the whole folder again after a sync service replaced a file. Returns false and keeps the current fold if one of its files is
   * missing now or can't be read, because its records still belong to the chat.
   */
  async #foldAnew(): Promise<boolean> {
    const names = new Set(await this.#recordFiles())
    if (Array.from(this.#fold.readTo().keys()).some((name) => !names.has(name))) return false
    const fold = new ChatFold(this.#given.readPart, this.#given.id)
    for (const name of names) {
      const isUnread = (await this.#readInto(fold, name)) === 'unread'
      if (isUnread && this.#fold.cursor(name).offset) return false
    }
    // Include what this process has written in the meantime. No confirmed record may ever be missing.
    for (let name = this.#behind(fold); name !== undefined; name = this.#behind(fold)) {
      const { offset } = fold.cursor(name)
      await this.#grownInto(fold, name)
      if (fold.cursor(name).offset <= offset) return false
    }
    this.#fold = fold
    this.#given.onOthersRead()
    return true
  }

  #behind(fold: ChatFold) {
    return this.#given.written().find(({ end, name }) => name !== undefined && fold.cursor(name).offset < end)?.name
  }

  /** Whether this process writes the file, so that it needn't be read. Copies made by sync services are read like any other file. */
  #isOwn(name: string) {
    const file = parseRecordFileName(name)
    return file?.device === this.#given.device && !file.copy
  }

  /** Like `#grownInto`, but also goes on if the file can't be read now. */
  async #readInto(fold: ChatFold, name: string): Promise<'grew' | 'kept' | 'replaced' | 'unread'> {
    try {
      const read = await this.#grownInto(fold, name)
      this.#unread.delete(name)
      return read
    } catch (error) {
      if (!this.#unread.has(name)) host.logger.warn(`Could not read ${path.join(this.#given.dir, name)}`, error)
      this.#unread.add(name)
      fold.addUnread(name)
      return 'unread'
    }
  }

  /** Reads what was added to a file since the fold last read it. A missing file counts as unchanged. */
  async #grownInto(fold: ChatFold, name: string): Promise<'grew' | 'kept' | 'replaced'> {
    try {
      return await withHandle(path.join(this.#given.dir, name), { ownFolder: this.#given.dir }, async (handle) => {
        const { size } = await handle.stat()
        const hole = this.#holes.get(name)
        if (hole !== undefined && !(await isMissingAt(handle, hole.last))) {
          this.#holes.delete(name)
          fold.readAgain(name)
        }
        const { offset } = fold.cursor(name)
        if (size === offset) return 'kept'
        if (size < offset || !(await hasBefore(handle, offset, fold.end(name)))) return 'replaced'
        const take = (bytes: Buffer) => {
          const missing = bytes.lastIndexOf(0)
          const isLost = this.#isOwn(name) || bytes[missing + 1] === LINE_FEED
          if (missing >= 0) this.#holes.set(name, { last: fold.cursor(name).offset + missing, isLost })
          const isRead = fold.add(name, bytes)
          if (fold.cursor(name).offset > offset) this.#tell(name)
          return isRead
        }
        await readInSlices(handle, () => fold.cursor(name).offset, take)
        return fold.cursor(name).offset > offset ? 'grew' : 'kept'
      })
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return 'kept'
      throw error
    }
  }

  #tell(name: string) {
    const file = parseRecordFileName(name)
    if (file?.kind === 'log' && file.device !== this.#given.device) this.#given.onOthersRead(file.session)
  }

  async #recordFiles() {
    try {
      return await recordFilesIn(this.#given.dir)
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return []
      throw error
    }
  }
}

/**
 * Whether a file still has these bytes just before an offset. After a power loss, a computer continues from what its disk had saved,
 * although a sync service may already have passed on more.
 */
async function hasBefore(handle: FileHandle, offset: number, bytes: Buffer): Promise<boolean> {
  const { length } = bytes
  if (!length) return true
  const { buffer } = await handle.read(Buffer.alloc(length), 0, length, offset - length)
  // Zeros are bytes that haven't arrived yet.
  return buffer.equals(bytes) || buffer.includes(0)
}
