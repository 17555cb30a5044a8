import type { ChatId } from '../../ids/folder-name.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import { idCreatedAt } from '../../ids/mint.ts'
import type { SessionId } from '../../ids/store-id.ts'
import type { LogRecord, SettingRecord } from '../format/record-schemas.ts'
import { isLater, type LinePlace, linePlaceOf } from '../format/line-place.ts'
import { deviceOfStem, parseRecordFileName, type LogFile, type SettingsFile } from '../format/record-file-names.ts'
import type { FoldedChat, FoldedSession, FoldedSettings } from './folded-chat.ts'
import { FILE_START, forEachLogRecord, takeSettings, type ReadCursor } from './read-lines.ts'
import { ownSessionAmong } from './own-session-among.ts'
import { SessionRecords, type PartReader, type SessionBeginning } from './session-records.ts'

type FileState = {
  cursor: ReadCursor
  /** The last bytes before the cursor. */
  end: Buffer
  skipped: number
  refused?: FileProblem['reason']
}

const NOTHING = Buffer.alloc(0)
/** Enough to include the time of a short line, or much of the text of a long one. */
const END_BYTES = 512

/** A file that couldn't be read completely. */
type FileProblem = { name: string; skipped: number; reason?: 'later-format' | 'header-names-another-log' }

/**
 * Combines the record files of all devices into one chat. Reads only what was added to the files. Sessions without changes remain the same
 * objects.
 */
export class ChatFold {
  readonly #readPart: PartReader
  readonly #id: ChatId | undefined
  readonly #files = new Map<string, FileState>()
  readonly #records = new Map<SessionId, SessionRecords>()
  readonly #settings = new Map<SessionId, SessionSettings>()
  readonly #built = new Map<SessionId, FoldedSession>()
  #chat: FoldedChat | undefined

  /**
   * `readPart` converts a part from the form in a log to the form for readers. `id` is the chat's id, without which sessions that have lost
   * their headers are left out.
   */
  constructor(readPart: PartReader = (part) => part, id?: ChatId) {
    this.#readPart = readPart
    this.#id = id
  }

  /**
   * Adds a file's bytes from its cursor on. Returns false if there is no point in reading on, because this isn't a record file or it was
   * refused.
   */
  add(name: string, bytes: Uint8Array): boolean {
    const file = parseRecordFileName(name)
    if (!file) return false
    const state = this.#files.get(name) ?? { cursor: FILE_START, end: NOTHING, skipped: 0 }
    this.#files.set(name, state)
    if (state.refused) return false
    const { offset } = state.cursor
    if (file.kind === 'log') this.#addLog(file, state, bytes)
    else this.#addSettings(file, state, bytes)
    if (state.refused === 'later-format') this.addUnread(name)
    const read = state.cursor.offset - offset
    // Copy the bytes, because the caller may reuse its buffer.
    if (read) state.end = Buffer.from(bytes.subarray(Math.max(0, read - END_BYTES), read))
    return !state.refused
  }

  /** For a file that can't be read, or only by a newer version. The name of a log still tells that there is such a session. */
  addUnread(name: string): void {
    const file = parseRecordFileName(name)
    if (file?.kind !== 'log' || this.has(file.session)) return
    this.#records.set(file.session, new SessionRecords(this.#readPart))
    this.#chat = undefined
  }

  /** Whether there is any log of the session. */
  has(session: SessionId): boolean {
    return this.#records.has(session)
  }

  #addLog(file: LogFile, state: FileState, bytes: Uint8Array) {
    const read = forEachLogRecord(bytes, state.cursor, (record, line) => {
      if (record.t === 'session' && (record.id !== file.session || record.device !== file.device))
        state.refused = 'header-names-another-log'
      if (!state.refused) this.#takeRecord(file, record, line)
    })
    if (read.kind === 'refused') state.refused = read.reason
    if (read.kind === 'refused' || state.refused) return
    state.cursor = read.cursor
    state.skipped += read.skipped
  }

  #takeRecord(file: LogFile, record: LogRecord, line: string) {
    const session = this.#records.get(file.session) ?? new SessionRecords(this.#readPart)
    this.#records.set(file.session, session)
    const place = linePlaceOf(record, file.stem, line)
    if (session.add(record, place, file.device)) this.#forgetBuilt(file.session)
  }

  #addSettings(file: SettingsFile, state: FileState, bytes: Uint8Array) {
    const { cursor, skipped } = takeSettings(bytes, state.cursor, (record, line) => this.#takeSetting(file, record, line))
    state.cursor = cursor
    state.skipped += skipped
  }

  #takeSetting(file: SettingsFile, record: SettingRecord, line: string) {
    const settings = this.#settings.get(record.session) ?? new SessionSettings()
    this.#settings.set(record.session, settings)
    const place = linePlaceOf(record, file.device, line)
    if (settings.add(record, place)) this.#forgetBuilt(record.session)
  }

  #forgetBuilt(session: SessionId) {
    this.#built.delete(session)
    this.#chat = undefined
  }

  /** Where to continue reading a file. */
  cursor(name: string): ReadCursor {
    return this.#files.get(name)?.cursor ?? FILE_START
  }

  /** The last bytes before the cursor, by which to tell whether the file is still the same. Empty before the first read. */
  end(name: string): Buffer {
    return this.#files.get(name)?.end ?? NOTHING
  }

  /** Call this if a file has been replaced, to read it again from the start. Records that were already read aren't counted twice. */
  readAgain(name: string): void {
    this.#files.delete(name)
  }

  chat(): FoldedChat {
    this.#chat ??= { sessions: this.#sessions() }
    return this.#chat
  }

  #sessions() {
    const sessions = Array.from(this.#records, ([id, records]) => {
      const root = records.root()
      const start = root ?? this.#startWithoutHeader(id)
      const settings = this.#settings.get(id)
      const session = this.#built.get(id) ?? (start && records.folded(start, settings?.folded() ?? {}, settings?.appTitle))
      // Headers of other sessions may still change what is known about one without a header.
      if (session && root) this.#built.set(id, session)
      return session
    })
    return sessions.filter((session) => session !== undefined).toSorted((one, other) => (one.id < other.id ? -1 : 1))
  }

  /** What is still known of how a session began if none of its logs has a readable header. */
  #startWithoutHeader(id: SessionId): SessionBeginning | undefined {
    if (!this.#id) return undefined
    const own = ownSessionAmong(Array.from(this.#records, ([session, records]) => ({ id: session, header: records.root() })))
    return { id, chat: this.#id, app: '', createdAt: new Date(idCreatedAt(id)), ...(own && own !== id && { parent: own }) }
  }

  /** How much of each of the session's logs has been read. The header of a new log records this. The keys are sorted. */
  continuesFor(session: SessionId): Record<string, number> {
    return this.#records.get(session)?.continues() ?? {}
  }

  /** The devices from whose logs nothing has arrived, although other devices had read messages there. */
  unarrived(): DeviceId[] {
    return Array.from(this.#records.values()).flatMap((records) => records.unarrived().flatMap((stem) => deviceOfStem(stem) ?? []))
  }

  /** Files that were refused or contain unreadable lines. */
  problems(): FileProblem[] {
    return Array.from(this.#files).flatMap(([name, { refused, skipped }]) =>
      refused || skipped ? [{ name, skipped, ...(refused && { reason: refused }) }] : [],
    )
  }

  /** How far each file has been read, in bytes. */
  readTo(): Map<string, number> {
    return new Map(Array.from(this.#files, ([name, { cursor }]) => [name, cursor.offset]))
  }
}

/** The settings of one session. The newest value of each counts. */
class SessionSettings {
  readonly #newest = new Map<SettingRecord['field'], { record: SettingRecord; place: LinePlace }>()
  #appTitle: { text: string; place: LinePlace } | undefined

  /** Returns whether the record changed anything. */
  add(record: SettingRecord, place: LinePlace): boolean {
    const isAppTitle = record.field === 'title' && record.value.auto && (!this.#appTitle || isLater(place, this.#appTitle.place))
    if (isAppTitle) this.#appTitle = { text: record.value.text, place }
    const standing = this.#newest.get(record.field)
    const stands = !standing || isLater(place, standing.place)
    if (stands) this.#newest.set(record.field, { record, place })
    return stands || isAppTitle
  }

  /** The newest title given by the app, even if the person has since chosen another. */
  get appTitle(): string | undefined {
    return this.#appTitle?.text
  }

  folded(): FoldedSettings {
    const settings = Array.from(this.#newest, ([field, { record }]) => [field, { value: record.value, at: record.at }])
    return Object.fromEntries(settings) as FoldedSettings
  }
}
