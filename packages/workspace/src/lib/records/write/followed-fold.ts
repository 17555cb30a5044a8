import type { FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { codeOf } from '../../files/own-file.ts'
import { isMissingAt, readInSlices, withHandle } from '../../files/whole-lines.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import type { SessionId } from '../../ids/store-id.ts'
import { ChatFold } from '../fold/chat-fold.ts'
import { recordFilesIn } from '../fold/fold-folder.ts'
import type { PartReader } from '../fold/session-records.ts'
import { parseRecordFileName } from '../format/record-file-names.ts'

/** How far this process has written a file of its own. */
type Written = { name?: string; end: number }

type Given = {
  dir: string
  device: DeviceId
  readPart: PartReader
  /** The files that this process writes. */
  written: () => readonly Written[]
  /** Called in the tick in which records of another device came in; without a session, of any. */
  onOthersRead: (session?: SessionId) => void
}

/** The fold of a chat's folder, kept up with what this process writes and with what a sync service brings. */
export class FollowedFold {
  readonly #given: Given
  #fold: ChatFold
  /** Files that were read while bytes of them were still to come, with the place of the last of those. */
  readonly #holes = new Map<string, number>()
  #catchingUp: Promise<void> = Promise.resolve()

  constructor(given: Given) {
    this.#given = given
    this.#fold = new ChatFold(given.readPart)
  }

  /** The fold as it now is: a catch-up can put another in its place. */
  get now(): Pick<ChatFold, 'chat' | 'continuesFor' | 'problems'> {
    return this.#fold
  }

  /** Whether the chat's folder ever held records. */
  get hasRead(): boolean {
    return this.#fold.readTo().size > 0
  }

  /** Folds every record file of the chat's folder; a chat without a folder is empty. */
  async load(): Promise<void> {
    for (const name of await this.#recordFiles()) await this.#grownInto(this.#fold, name)
  }

  /** To be told how long a file is that this process goes on with: cut short since it was read, it is read from its start. */
  goOn(name: string, size: number): void {
    if (this.#fold.cursor(name).offset > size) this.#fold.readAgain(name)
  }

  /** Takes bytes in as this process writes them. Mostly the fold stands exactly where they begin, and need not read the file. */
  take({ name }: Written, bytes: Buffer, offset: number): void {
    if (name !== undefined && this.#fold.cursor(name).offset === offset) this.#fold.add(name, bytes)
  }

  /** Resolves once all that this process wrote to a file is folded. */
  async reach(file: Written): Promise<void> {
    while (file.name !== undefined && this.#fold.cursor(file.name).offset < file.end) {
      const fold = this.#fold
      const { offset } = fold.cursor(file.name)
      if ((await this.#grownInto(fold, file.name)) === 'replaced') fold.readAgain(file.name)
      // Another fold may have taken its place, which then has to read the line itself.
      else if (fold === this.#fold && fold.cursor(file.name).offset <= offset) return
    }
  }

  /** Folds in what other devices' files gained. */
  catchUp(): Promise<void> {
    const caughtUp = this.#catchingUp.then(() => this.#catchUp())
    this.#catchingUp = caughtUp.catch(() => {})
    return caughtUp
  }

  async #catchUp() {
    for (const name of await this.#recordFiles()) {
      if (this.#isOwn(name)) continue
      if ((await this.#grownInto(this.#fold, name)) !== 'replaced') continue
      if (await this.#foldAnew()) return
      this.#fold.readAgain(name)
      await this.#grownInto(this.#fold, name)
    }
  }

  /**
   * Folds the folder from its start after a sync service replaced a file. Answers false, and leaves the
   * fold, when a file is missing of which it holds records: they still belong to the chat.
   */
  async #foldAnew(): Promise<boolean> {
    const names = new Set(await this.#recordFiles())
    if (Array.from(this.#fold.readTo().keys()).some((name) => !names.has(name))) return false
    const fold = new ChatFold(this.#given.readPart)
    for (const name of names) await this.#grownInto(fold, name)
    // What this process wrote meanwhile: nothing that was acknowledged may be missing for a moment.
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

  /** Whether this process writes the file, and folds what it writes. A copy that a sync service made of it is read like any other. */
  #isOwn(name: string) {
    const file = parseRecordFileName(name)
    return file?.device === this.#given.device && !file.copy
  }

  /** Reads a file into a fold from where that stands in it. A missing one counts as unchanged. */
  async #grownInto(fold: ChatFold, name: string): Promise<'grew' | 'kept' | 'replaced'> {
    try {
      return await withHandle(path.join(this.#given.dir, name), { ownFolder: this.#given.dir }, async (handle) => {
        const { size } = await handle.stat()
        const hole = this.#holes.get(name)
        if (hole !== undefined && !(await isMissingAt(handle, hole))) {
          this.#holes.delete(name)
          fold.readAgain(name)
        }
        const { offset } = fold.cursor(name)
        if (size === offset) return 'kept'
        if (size < offset || !(await hasBefore(handle, offset, fold.end(name)))) return 'replaced'
        const take = (bytes: Buffer) => {
          const missing = bytes.lastIndexOf(0)
          if (missing >= 0) this.#holes.set(name, fold.cursor(name).offset + missing)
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
 * Whether a file still has these bytes right before an offset. A computer that lost power goes on from what its disk
 * had kept, although a sync service may have passed on more.
 */
async function hasBefore(handle: FileHandle, offset: number, bytes: Buffer): Promise<boolean> {
  const { length } = bytes
  if (!length) return true
  const { buffer } = await handle.read(Buffer.alloc(length), 0, length, offset - length)
  // Zeros are still to be filled in.
  return buffer.equals(bytes) || buffer.includes(0)
}
