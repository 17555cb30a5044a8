import { existsSync } from 'node:fs'
import path from 'node:path'
import { recordChanged } from '../../chats/record-changes.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { goOnAfter, goOnAfterMoment } from '../../ids/mint.ts'
import type { MessageId, SessionId } from '../../ids/store-id.ts'
import { TypedError } from '../../typed-error.ts'
import type { FoldedChat, FoldedSession } from '../fold/folded-chat.ts'
import type { PartReader } from '../fold/session-records.ts'
import { FollowedFold } from './followed-fold.ts'
import { openLog, openSettingsFile, type WantedHeader } from './open-log.ts'
import { OwnRecordFile, type RecordBuilder } from './own-record-file.ts'
import { keepOwnLogCursor, keepOwnLogCursors, ownLogCursor } from './own-log-cursors.ts'
import {
  holdIn,
  holdOne,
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

/** One record of a session's log, on its way. */
export type Writing = {
  hold: (held: PendingSession, ticket: number) => Release
  build: RecordBuilder
  /** When it was made, where that is the session's last change. */
  at?: Date
  /** The messages that it changes; none for a change of the session itself. */
  messages?: readonly MessageId[]
}

type Given = {
  id: ChatId
  dir: string
  app: string
  device: DeviceId
  /** Whether what must not be lost is flushed. */
  fsync: boolean
  readPart: PartReader
  onError: (error: unknown) => void
}

/**
 * A chat as this process holds it: the records of all devices folded, this device's own files of it,
 * and what is on its way into them. Its methods do in the caller's tick all that a later read must see.
 */
export class OpenChat {
  readonly id: ChatId
  readonly dir: string
  /** Set for good once the chat is being deleted: making a file would bring its folder back. */
  isBeingDeleted = false
  readonly #given: Given
  readonly #fold: FollowedFold
  readonly #pending: Pending = new Map()
  /** The writes that have not settled; none of them rejects. */
  readonly #writes = new Set<Promise<void>>()
  readonly #logs = new Map<SessionId, OwnRecordFile>()
  #settings: OwnRecordFile | undefined
  /** Sessions of which other devices' records came: their logs are opened again before the next write. */
  readonly #reopen = new Set<SessionId>()
  /** No record of a session may be made before this moment, in milliseconds. */
  readonly #notBefore = new Map<SessionId, number>()
  #tickets = 0

  constructor(given: Given) {
    const { device, dir, id, readPart } = given
    this.#given = given
    this.id = id
    this.dir = dir
    this.#fold = new FollowedFold({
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
  }

  /** Folds in what other devices' files gained. */
  async catchUp(): Promise<void> {
    await this.#fold.catchUp()
    this.#goOn()
  }

  /** The chat's order is that of its ids, so new ones come after all that was read. */
  #goOn() {
    for (const { messages, stopped } of this.#fold.now.chat().sessions) {
      const last = messages.at(-1)
      if (last) goOnAfter(last.id)
      if (stopped) goOnAfterMoment(stopped.at.getTime())
    }
  }

  /** Marked at once, whatever becomes of the rest of a catch-up: the session's log no longer says all that was read. */
  #othersRead(session: SessionId | undefined) {
    for (const id of session ? [session] : this.#logs.keys()) if (this.#logs.has(id)) this.#reopen.add(id)
    if (session) this.#notBefore.delete(session)
    else this.#notBefore.clear()
  }

  /** The chat with everything that was asked to be written. */
  now(): FoldedChat {
    return withPending(this.#fold.now.chat(), this.#pending, this.id, this.#given.device)
  }

  /** One session of it. */
  session(id: SessionId): FoldedSession | undefined {
    const held = this.#pending.get(id)
    const session = this.foldedSession(id) ?? (held?.header && startedSession(this.id, held.header))
    return session && held ? overlaid(session, held, this.#given.device) : session
  }

  /** One session as it is on the disk. */
  foldedSession(id: SessionId): FoldedSession | undefined {
    return this.#fold.now.chat().sessions.find((session) => session.id === id)
  }

  /** Whether there is such a session, be it only about to be. Far cheaper than looking at it. */
  hasSession(id: SessionId): boolean {
    return this.#logs.has(id) || this.isStarting(id) || Object.keys(this.#fold.now.continuesFor(id)).length > 0
  }

  isStarting(id: SessionId): boolean {
    return this.#pending.get(id)?.header !== undefined
  }

  held(id: SessionId): Pick<PendingSession, 'parts' | 'settings'> | undefined {
    return this.#pending.get(id)
  }

  /** Whether letting go of the chat would lose nothing. */
  get isIdle(): boolean {
    return !this.#writes.size && !this.#pending.size
  }

  /**
   * The moment of a session's next record. Of two records the one made later stands, so none may be made
   * before those whose place it takes, although clocks are set back and differ between computers.
   */
  moment(id: SessionId, now: Date): Date {
    const latest = () => Math.max(this.foldedSession(id)?.updatedAt.getTime() ?? -1, this.#pending.get(id)?.at ?? -1)
    const notBefore = this.#notBefore.get(id) ?? latest() + 1
    this.#notBefore.set(id, notBefore)
    return notBefore > now.getTime() && notBefore < LAST_MOMENT ? new Date(notBefore) : now
  }

  /**
   * Holds records for every read from now on, and appends them to the session's log in one go. Resolves
   * once all of them landed; the failure of one does not keep the others from being written.
   */
  write(id: SessionId, records: readonly Writing[], { isCommit = false, removed = false } = {}): Promise<void> {
    this.#checkSession(id)
    const log = this.#log(id)
    const held = pendingOf(this.#pending, id)
    const ticket = ++this.#tickets
    const releases = records.map((record) => record.hold(held, ticket))
    held.at = Math.max(held.at, ...records.map(({ at }) => at?.getTime() ?? 0))
    this.#notBefore.set(id, Math.max(held.at, this.#notBefore.get(id) ?? 0))
    // One flush covers all of them.
    const written = log.append(
      records.map(({ build }) => build),
      { flush: isCommit && this.#given.fsync },
    )
    const messages = new Set(records.flatMap((record) => record.messages ?? []))
    return this.#settled(id, written.then(throwFirst), releases, () => {
      if (!messages.size) recordChanged(this.id, 'session')
      for (const message of messages) recordChanged(this.id, 'session', { message: { id: message, sessionId: id, removed } })
    })
  }

  /** Begins a session, whose log's first line says how. */
  start(start: SessionStart, at: Date): Promise<void> {
    const held = pendingOf(this.#pending, start.id)
    held.at = Math.max(held.at, at.getTime())
    const release = holdOne(held, 'header', { ticket: ++this.#tickets, value: { ...start, app: this.#given.app, at } })
    return this.#settled(start.id, this.#log(start.id).opened(), [release], () => recordChanged(this.id, 'session'))
  }

  /** Resolves once a session that is being started has its log. */
  started(id: SessionId): Promise<void> {
    return this.#log(id).opened()
  }

  set(record: NewSetting): Promise<void> {
    this.#checkSession(record.session)
    const file = this.#settingsFile()
    const held = pendingOf(this.#pending, record.session)
    const release = holdIn(held.settings, record.field, { ticket: ++this.#tickets, value: record })
    const written = file.append([() => record])
    return this.#settled(record.session, written.then(throwFirst), [release], () => recordChanged(this.id, 'session'))
  }

  /** Announces a write that is held, and again once it has settled and is held no longer. */
  #settled(id: SessionId, write: Promise<void>, releases: readonly Release[], announce: () => void): Promise<void> {
    const settled = write.finally(() => {
      for (const release of releases) release()
      const held = this.#pending.get(id)
      if (held && !isQueued(held)) this.#pending.delete(id)
      announce()
    })
    const ended = settled.then(
      () => void this.#writes.delete(ended),
      () => void this.#writes.delete(ended),
    )
    this.#writes.add(ended)
    announce()
    return settled
  }

  #checkSession(id: SessionId) {
    if (!this.hasSession(id)) throw new Error(`Chat ${this.id} has no session ${id}`)
  }

  /** To be called right before anything is made in the chat's folder, which would bring that back with nothing but the latest in it. */
  checkStays() {
    if (this.isBeingDeleted) throw new Error(BEING_DELETED)
    // Deleted in a file manager or on another computer. A workspace that is gone as a whole has an error of its own.
    const isDeleted = this.#fold.hasRead && !existsSync(this.dir) && existsSync(path.dirname(this.dir))
    if (isDeleted) throw new TypedError.NotFound('The chat has been deleted.')
  }

  /** This device's log of a session. */
  #log(id: SessionId): OwnRecordFile {
    const open = this.#logs.get(id)
    if (open && !open.isLost && !this.#reopen.has(id)) return open
    this.#reopen.delete(id)
    // On a first opening the header says what is known now. Reopened, a log waits for all that was to be
    // written before, so that the header names it and no two writers are on one file.
    const header = open ? undefined : this.#header(id)
    const before = open && this.#ended(open)
    const whose = { chat: this.id, session: id, device: this.#given.device }
    const file: OwnRecordFile = new OwnRecordFile({
      fold: this.#fold,
      open: async (onWrite) => {
        await before
        this.checkStays()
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
        this.checkStays()
        return openSettingsFile(this.dir, this.#given.device, { onWrite })
      },
      onFailure: () => {
        if (this.#settings === file) this.#settings = undefined
      },
    })
    this.#settings = file
    return file
  }

  /** Ends a file that another is to follow, once all that was asked for has landed: no later flush would cover it. */
  async #ended(file: OwnRecordFile) {
    await Promise.all(this.#writes)
    await file.close({ flush: this.#given.fsync }).catch(this.#given.onError)
  }

  #ownFiles(): OwnRecordFile[] {
    return [...this.#logs.values(), ...(this.#settings ? [this.#settings] : [])]
  }

  /** Resolves once all writes have landed that were asked for until now, or with `all` those that begin meanwhile too. */
  async landed({ all = false } = {}): Promise<void> {
    do await Promise.all(this.#writes)
    while (all && this.#writes.size)
  }

  /** Makes this device's files safe on the disk and lets go of them. A later write opens them again. */
  async close(): Promise<void> {
    const flush = this.#given.fsync && !this.isBeingDeleted
    const closed = await Promise.allSettled(this.#ownFiles().map((file) => file.close({ flush })))
    keepOwnLogCursors()
    throwFirst(closed)
  }
}

/** Several things were done whatever became of the others; now the first failure counts. */
export function throwFirst(outcomes: readonly PromiseSettledResult<void>[]): void {
  const failed = outcomes.find((outcome) => outcome.status === 'rejected')
  if (failed) throw failed.reason
}

/** The last moment that a record can name: its year has four digits. */
const LAST_MOMENT = Date.UTC(9999, 11, 31)
