import { access } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { deepEqual } from '@tesselwick/shared/deep-equal.ts'
import { recordChanged } from '../../chats/record-changes.ts'
import { dataFolderOf } from '../../files/data-folder.ts'
import { doubtLater, noteRefusal, untilTaken } from '../../files/refusing-disks.ts'
import { host } from '../../host.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import type { ChatOrder } from '../../ids/chat-order.ts'
import { idCreatedAt } from '../../ids/mint.ts'
import type { MessageId, SessionId } from '../../ids/store-id.ts'
import { TypedError } from '../../typed-error.ts'
import type { FoldedChat, FoldedSession } from '../fold/folded-chat.ts'
import type { PartReader } from '../fold/session-records.ts'
import { isReplaced } from '../format/record-writer.ts'
import { FollowedFold, type Lacking } from './followed-fold.ts'
import { openLog, openSettingsFile, type WantedHeader } from './open-log.ts'
import { OwnRecordFile, type RecordBuilder } from './own-record-file.ts'
import { keepOwnLogCursor, keepOwnLogCursors, ownLogCursor } from './own-log-cursors.ts'
import {
  addIn,
  addOne,
  isQueued,
  overlaid,
  pendingOf,
  startedSession,
  withPending,
  type NewSetting,
  type Pending,
  type PendingSession,
  type Release,
  type SessionStart,
} from './pending.ts'

export const BEING_DELETED = 'The chat is being deleted'

/** While the disk refused a reply, another computer wrote in the session. The reply is kept, but the turn can't go on from it. */
export class WrittenElsewhere extends Error {
  constructor() {
    super('Another computer has written in the chat meanwhile')
  }
}

/** The longest pause between two attempts at a write, although its disk takes others. */
const MOST_PATIENCE_S = 60

/** A record that is to be written to a session's log. */
export type Writing = {
  /** Adds the record to what is pending. */
  add: (pending: PendingSession, ticket: number) => Release
  build: RecordBuilder
  /** When the record was made. Missing if it doesn't count as a change to the session. */
  at?: Date
  /** The messages that the record changes. Missing if it changes the session itself. */
  messages?: readonly MessageId[]
}

/** What happens to a write that the disk refuses. Without either, it fails at once. */
type Patience = {
  /** The running turn. It waits until the disk takes the write, or somebody stops the turn. */
  turn?: AbortSignal | undefined
  /** The records stay in the chat even if no turn waits for them, and are written as soon as the disk takes them. */
  stays?: boolean
}

/** A write whose records are pending until it is done. */
type Pends = { announce?: () => void; patience?: Patience; releases: readonly Release[] }

type Given = {
  id: ChatId
  dir: string
  app: string
  device: DeviceId
  order: ChatOrder
  /** Whether to flush important records to disk. */
  fsync: boolean
  readPart: PartReader
  onError: (error: unknown) => void
}

/**
 * A chat in memory: the records of all devices, this device's own files, and pending writes to them. Methods update the state
 * synchronously, so that every later read sees the change.
 */
export class OpenChat {
  readonly id: ChatId
  readonly dir: string
  /** Aborted when the chat is deleted or closed for good: what its disk refuses now isn't tried again. */
  readonly #over = new AbortController()
  /** Never reset. Creating a file now would bring the chat's folder back. */
  #isBeingDeleted = false
  readonly #given: Given
  /** What is written together with this chat, and refused together. */
  readonly #place: string
  readonly #fold: FollowedFold
  readonly #pending: Pending = new Map()
  /** Writes that are under way. Those that wait for a disk aren't among them. None of these promises rejects. */
  readonly #writes = new Set<Promise<void>>()
  readonly #logs = new Map<SessionId, OwnRecordFile>()
  #settings: OwnRecordFile | undefined
  /** Sessions with new records from other devices. Their logs must be opened again before the next write. */
  readonly #reopen = new Set<SessionId>()
  /** What the app's log already says about the chat's files. */
  readonly #logged = new Map<string, string>()
  #tickets = 0

  constructor(given: Given) {
    const { device, dir, id, readPart } = given
    this.#given = given
    this.#place = dataFolderOf(dir) ?? path.dirname(dir)
    this.id = id
    this.dir = dir
    this.#fold = new FollowedFold({
      id,
      dir,
      device,
      readPart,
      written: () => this.#ownFiles(),
      onOthersRead: (session) => this.#othersRead(session),
    })
  }

  async load(): Promise<void> {
    await this.#fold.load()
    this.#goOn()
    this.#logProblems()
  }

  /** Reads what other devices have added to their files. */
  async catchUp(): Promise<void> {
    const before = this.lacking()
    await this.#fold.catchUp()
    if (!deepEqual(before, this.lacking())) recordChanged(this.id, 'session')
    this.#goOn()
    this.#logProblems()
  }

  /** Logs what couldn't be read of the chat's files, once for each state of a file. */
  #logProblems() {
    for (const { name, reason, skipped } of this.#fold.now.problems()) {
      const state = `${skipped} ${reason ?? ''}`
      if (this.#logged.get(name) === state) continue
      this.#logged.set(name, state)
      const what = reason
        ? `was not read (${reason})`
        : `has lines that were skipped (${skipped}): damaged, repeated or from a newer version`
      host.logger.warn(`Chat ${this.id}: ${name} ${what}`)
    }
  }

  /** Whether some of the chat's files couldn't be read. `catchUp` tries them again. */
  get lacksFiles(): boolean {
    return this.#fold.lacksFiles
  }

  lacking(): Lacking[] {
    return this.#fold.lacking()
  }

  /** Whatever is added from now on comes after all that has been read. */
  #goOn() {
    const { order } = this.#given
    for (const { messages, settings, stopped, updatedAt } of this.#fold.now.chat().sessions) {
      const last = messages.at(-1)
      if (last) order.follow(idCreatedAt(last.id))
      if (stopped) order.follow(stopped.at.getTime())
      for (const { at } of Object.values(settings)) order.follow(at.getTime())
      order.follow(updatedAt.getTime())
    }
  }

  /**
   * Called immediately, even if the rest of the update fails, because the header of the session's log no longer names everything that has
   * been read.
   */
  #othersRead(session: SessionId | undefined) {
    for (const id of session ? [session] : this.#logs.keys()) if (this.#logs.has(id)) this.#reopen.add(id)
  }

  /** The chat, including all pending writes. */
  now(): FoldedChat {
    return withPending(this.#fold.now.chat(), this.#pending, this.id, this.#given.device)
  }

  /** One session, including pending writes. */
  session(id: SessionId): FoldedSession | undefined {
    const pending = this.#pending.get(id)
    const session = this.foldedSession(id) ?? (pending?.header && startedSession(this.id, pending.header))
    return session && pending ? overlaid(session, pending, this.#given.device) : session
  }

  /** One session as it is on the disk. */
  foldedSession(id: SessionId): FoldedSession | undefined {
    return this.#fold.now.chat().sessions.find((session) => session.id === id)
  }

  /** Whether the session exists or is being created. Much cheaper than `session`. */
  hasSession(id: SessionId): boolean {
    return this.#logs.has(id) || this.isStarting(id) || this.#fold.now.has(id)
  }

  isStarting(id: SessionId): boolean {
    return this.#pending.get(id)?.header !== undefined
  }

  pendingIn(id: SessionId): Pick<PendingSession, 'messages' | 'parts' | 'settings'> | undefined {
    return this.#pending.get(id)
  }

  /** Call this before the chat is deleted, or closed for good. What its disk refuses is then no longer tried again. */
  giveUp({ isBeingDeleted = false } = {}): void {
    this.#isBeingDeleted ||= isBeingDeleted
    this.#over.abort()
  }

  /** Whether the chat can be removed from memory without losing anything. */
  get isIdle(): boolean {
    return !this.#writes.size && !this.#pending.size
  }

  /**
   * Makes records visible to all reads immediately, and appends them to the session's log in one write. Resolves once all are written. If
   * one fails, the others are still written.
   */
  write(
    id: SessionId,
    records: readonly Writing[],
    { isCommit = false, removed = false, ...patience }: Patience & { isCommit?: boolean; removed?: boolean } = {},
  ): Promise<void> {
    this.#checkSession(id)
    const pending = pendingOf(this.#pending, id)
    const ticket = ++this.#tickets
    const releases = records.map((record) => record.add(pending, ticket))
    pending.at = Math.max(pending.at, ...records.map(({ at }) => at?.getTime() ?? 0))
    const builds = records.map(({ build }) => build)
    const append = () => this.#log(id).append(builds, { flush: isCommit && this.#given.fsync })
    const messages = new Set(records.flatMap((record) => record.messages ?? []))
    const announce = () => {
      if (!messages.size) recordChanged(this.id, 'session')
      for (const message of messages) recordChanged(this.id, 'session', { message: { id: message, sessionId: id, removed } })
    }
    return this.#written(id, () => append().then(throwFirst), { announce, patience, releases })
  }

  /** Creates a session by starting a log with its header. */
  start(start: SessionStart, at: Date): Promise<void> {
    const pending = pendingOf(this.#pending, start.id)
    pending.at = Math.max(pending.at, at.getTime())
    const release = addOne(pending, 'header', { ticket: ++this.#tickets, value: { ...start, app: this.#given.app, at } })
    return this.#written(start.id, () => this.#log(start.id).opened(), { releases: [release] })
  }

  /** Resolves once the log of a new session exists. */
  started(id: SessionId): Promise<void> {
    return this.#log(id).opened()
  }

  set(record: NewSetting): Promise<void> {
    this.#checkSession(record.session)
    const pending = pendingOf(this.#pending, record.session)
    const release = addIn(pending.settings, record.field, { ticket: ++this.#tickets, value: record })
    const append = () => this.#settingsFile().append([() => record])
    return this.#written(record.session, () => append().then(throwFirst), { releases: [release] })
  }

  /**
   * Runs a write, and runs it again for as long as its disk refuses and somebody has the patience. Until it is done, its records are pending.
   * Announces it twice: when it is queued, and when it is done.
   */
  #written(
    id: SessionId,
    write: () => Promise<void>,
    { announce = () => recordChanged(this.id, 'session'), patience = {}, releases }: Pends,
  ): Promise<void> {
    const { stays = false, turn } = patience
    const unawaited = Promise.withResolvers<void>()
    let end = () => {}
    const tries = async () => {
      let before: MessageId | 'none' | undefined
      let isReopened = false
      for (let refusals = 0; ;) {
        const attempt = write()
        end = this.#begin()
        const answered = doubtLater(this.#place)
        try {
          return await attempt.finally(answered)
        } catch (error) {
          if (isReplaced(error) && !isReopened && !this.#over.signal.aborted) {
            // Only the write itself finds out that a sync service has taken the file away. The next try opens it again.
            isReopened = true
            end()
            continue
          }
          const isOver = () => this.#over.signal.aborted || !(stays || (turn && !turn.aborted))
          if (isOver() || !noteRefusal(this.#place, error)) throw error
          end()
          before ??= this.#newestOfOthers(id)
          if (stays && (!turn || turn.aborted)) unawaited.resolve()
          else if (stays) turn?.addEventListener('abort', () => unawaited.resolve(), { once: true })
          const signal = AbortSignal.any([this.#over.signal, ...(stays || !turn ? [] : [turn])])
          await untilTaken(this.#place, signal)
          // The disk may take everything but this.
          await pause(Math.min(refusals++, MOST_PATIENCE_S) * 1000, undefined, { ref: false, signal }).catch(() => {})
          if (isOver()) throw error
          await this.catchUp().catch(this.#given.onError)
          if (stays && this.#newestOfOthers(id) !== before) unawaited.reject(new WrittenElsewhere())
        }
      }
    }
    const written = tries().finally(() => {
      for (const release of releases) release()
      const pending = this.#pending.get(id)
      if (pending && !isQueued(pending)) this.#pending.delete(id)
      end()
      announce()
    })
    announce()
    return Promise.race([written, unawaited.promise])
  }

  /** Counts a write as under way until the returned function is called. */
  #begin(): () => void {
    const { promise, resolve } = Promise.withResolvers<void>()
    this.#writes.add(promise)
    return () => {
      this.#writes.delete(promise)
      resolve()
    }
  }

  /** The newest message of a session that another device wrote. */
  #newestOfOthers(id: SessionId): MessageId | 'none' {
    const { messages = [], writtenBy } = this.foldedSession(id) ?? {}
    return messages.findLast((message) => writtenBy?.get(message.id) !== this.#given.device)?.id ?? 'none'
  }

  #checkSession(id: SessionId) {
    if (!this.hasSession(id)) throw new Error(`Chat ${this.id} has no session ${id}`)
  }

  /**
   * Call this right before creating anything in the chat's folder. If the chat has been deleted, that would bring the folder back with only
   * the latest records.
   */
  async checkStays(): Promise<void> {
    // The folder was deleted in a file manager or on another computer. If the whole workspace is missing, another error says so.
    const isDeleted = this.#fold.hasRead && !(await isThere(this.dir)) && (await isThere(path.dirname(this.dir)))
    if (this.#isBeingDeleted) throw new Error(BEING_DELETED)
    if (isDeleted) throw new TypedError.NotFound('The chat has been deleted.')
  }

  /** This device's log of a session. */
  #log(id: SessionId): OwnRecordFile {
    const open = this.#logs.get(id)
    if (open && !open.isLost && !this.#reopen.has(id)) return open
    this.#reopen.delete(id)
    // A new log's header names what has been read so far. A log that is opened again first waits for all pending writes, so that its header
    // includes them and no two writers use the same file.
    const header = open ? undefined : this.#header(id)
    const before = open && this.#ended(open)
    const whose = { chat: this.id, session: id, device: this.#given.device }
    const file: OwnRecordFile = new OwnRecordFile({
      fold: this.#fold,
      open: async (onWrite) => {
        await before
        await this.checkStays()
        return openLog({
          dir: this.dir,
          header: header ?? this.#header(id),
          last: ownLogCursor(whose),
          onCommit: (cursor) => file.name !== undefined && keepOwnLogCursor(whose, { name: file.name, cursor }),
          onWrite,
        })
      },
      onFailure: () => {
        if (this.#logs.get(id) === file) this.#logs.delete(id)
      },
    })
    this.#logs.set(id, file)
    return file
  }

  #header(id: SessionId): WantedHeader {
    const start = this.#pending.get(id)?.header?.value ?? this.foldedSession(id)
    if (!start) throw new Error(`Chat ${this.id} has no session ${id}`)
    const { createdAt, forkedAt, handle, parent, startedAs } = start
    const continues = this.#fold.now.continuesFor(id)
    return {
      app: this.#given.app,
      chat: this.id,
      createdAt,
      device: this.#given.device,
      id,
      ...(parent && { parent }),
      ...(forkedAt && { forkedAt }),
      ...(handle !== undefined && { handle }),
      ...(startedAs !== undefined && { startedAs }),
      ...(Object.keys(continues).length > 0 && { continues }),
    }
  }

  /** This device's settings of the chat's sessions. */
  #settingsFile(): OwnRecordFile {
    const open = this.#settings
    if (open && !open.isLost) return open
    const before = open && this.#ended(open)
    const file: OwnRecordFile = new OwnRecordFile({
      fold: this.#fold,
      open: async (onWrite) => {
        await before
        await this.checkStays()
        return openSettingsFile(this.dir, this.#given.device, { onWrite })
      },
      onFailure: () => {
        if (this.#settings === file) this.#settings = undefined
      },
    })
    this.#settings = file
    return file
  }

  /** Closes a file before a new one replaces it. Waits for all pending writes, because later flushes won't cover this file. */
  async #ended(file: OwnRecordFile) {
    await Promise.all(this.#writes)
    await file.close({ flush: this.#given.fsync }).catch(this.#given.onError)
  }

  #ownFiles(): OwnRecordFile[] {
    return [...this.#logs.values(), ...(this.#settings ? [this.#settings] : [])]
  }

  /** Resolves once all pending writes are done. With `all`, also waits for those that begin in the meantime. */
  async landed({ all = false } = {}): Promise<void> {
    do await Promise.all(this.#writes)
    while (all && this.#writes.size)
  }

  /** Flushes and closes this device's files. A later write opens them again. */
  async close(): Promise<void> {
    const flush = this.#given.fsync && !this.#isBeingDeleted
    const closed = await Promise.allSettled(this.#ownFiles().map((file) => file.close({ flush })))
    keepOwnLogCursors()
    throwFirst(closed)
  }
}

const isThere = (folder: string) =>
  access(folder).then(
    () => true,
    () => false,
  )

/** Throws the first error, if any, of several operations that all had to run to the end. */
export function throwFirst(outcomes: readonly PromiseSettledResult<void>[]): void {
  const failed = outcomes.find((outcome) => outcome.status === 'rejected')
  if (failed) throw failed.reason
}
