import type { SessionId } from '../../ids/store-id.ts'
import type { LogHeader, LogRecord, SettingRecord } from '../format/record-schemas.ts'
import { isLater, type LinePlace, placeOf } from '../format/line-place.ts'
import { parseRecordFileName, type LogFile, type SettingsFile } from '../format/record-file-names.ts'
import type { FoldedChat, FoldedSession, FoldedSettings } from './folded-chat.ts'
import { FILE_START, takeLog, takeSettings, type ReadCursor } from './read-lines.ts'
import { SessionRecords, type PartReader } from './session-records.ts'

type FileState = {
  cursor: ReadCursor
  /** The last bytes before the cursor. */
  end: Buffer
  skipped: number
  header?: LogHeader
  refused?: FileProblem['reason']
}

const NOTHING = Buffer.alloc(0)
/** Enough to hold the moment of a line that is not long, or much of the words of one that is. */
const END_BYTES = 512

/** A file of which something could not be read. */
type FileProblem = { name: string; skipped: number; reason?: 'no-session-header' | 'header-names-another-log' }

/**
 * The record files of every device folded into one chat. Only what files gained is read, and a
 * session for which nothing came is handed out as the same object as before.
 */
export class ChatFold {
  readonly #readPart: PartReader
  readonly #files = new Map<string, FileState>()
  readonly #records = new Map<SessionId, SessionRecords>()
  readonly #settings = new Map<SessionId, SessionSettings>()
  readonly #built = new Map<SessionId, FoldedSession>()
  #chat: FoldedChat | undefined

  /** `readPart` turns a part as a log keeps it into the one that readers are handed. */
  constructor(readPart: PartReader = (part) => part) {
    this.#readPart = readPart
  }

  /**
   * Takes in a file's bytes from its cursor on. Answers false for a file of which nothing more is
   * worth reading: it is no record file, or was refused.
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
    const read = state.cursor.offset - offset
    // A copy: the bytes are the caller's.
    if (read) state.end = Buffer.from(bytes.subarray(Math.max(0, read - END_BYTES), read))
    return !state.refused
  }

  #addLog(file: LogFile, state: FileState, bytes: Uint8Array) {
    const read = takeLog(bytes, state.cursor, (record, line) => {
      if (record.t === 'session' && !state.header) {
        if (record.id === file.session && record.device === file.device) state.header = record
        else state.refused = 'header-names-another-log'
      }
      if (state.header) this.#takeRecord(file, record, line)
    })
    if (read.kind === 'refused') state.refused = read.reason
    if (read.kind === 'refused' || state.refused) return
    state.cursor = read.cursor
    state.skipped += read.skipped
  }

  #takeRecord(file: LogFile, record: LogRecord, line: string) {
    const session = this.#records.get(file.session) ?? new SessionRecords(this.#readPart)
    this.#records.set(file.session, session)
    const place = placeOf(record, file.stem, line)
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
    const place = placeOf(record, file.device, line)
    if (settings.add(record, place)) this.#forgetBuilt(record.session)
  }

  #forgetBuilt(session: SessionId) {
    this.#built.delete(session)
    this.#chat = undefined
  }

  /** Where the next read of a file starts. */
  cursor(name: string): ReadCursor {
    return this.#files.get(name)?.cursor ?? FILE_START
  }

  /** The last bytes before that, which tell whether the file is still the one that was read; none before its first read. */
  end(name: string): Buffer {
    return this.#files.get(name)?.end ?? NOTHING
  }

  /** Has a file read from its start again, for one whose bytes were replaced. What was folded of it stays, and folds once. */
  readAgain(name: string): void {
    this.#files.delete(name)
  }

  /** The chat as the records folded so far say. */
  chat(): FoldedChat {
    this.#chat ??= { sessions: this.#sessions() }
    return this.#chat
  }

  #sessions() {
    const sessions = Array.from(this.#records, ([id, records]) => {
      const settings = this.#settings.get(id)
      const session = this.#built.get(id) ?? records.folded(settings?.folded() ?? {}, settings?.appTitle)
      if (session) this.#built.set(id, session)
      return session
    })
    return sessions.filter((session) => session !== undefined).toSorted((one, other) => (one.id < other.id ? -1 : 1))
  }

  /** How far the session's logs have been read: what the header of a new log of it says. Its keys are in order. */
  continuesFor(session: SessionId): Record<string, number> {
    return this.#records.get(session)?.continues() ?? {}
  }

  /** The files that were refused or held lines that no reader takes. */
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

/** The settings made on one session, the newest of each standing. */
class SessionSettings {
  readonly #newest = new Map<SettingRecord['field'], { record: SettingRecord; place: LinePlace }>()
  #appTitle: { text: string; place: LinePlace } | undefined

  /** Answers whether the record changed anything. */
  add(record: SettingRecord, place: LinePlace): boolean {
    const isAppTitle = record.field === 'title' && record.value.auto && (!this.#appTitle || isLater(place, this.#appTitle.place))
    if (isAppTitle) this.#appTitle = { text: record.value.text, place }
    const standing = this.#newest.get(record.field)
    const stands = !standing || isLater(place, standing.place)
    if (stands) this.#newest.set(record.field, { record, place })
    return stands || isAppTitle
  }

  /** The newest title that the app gave, whatever the person called the session since. */
  get appTitle(): string | undefined {
    return this.#appTitle?.text
  }

  folded(): FoldedSettings {
    const settings = Array.from(this.#newest, ([field, { record }]) => [field, { value: record.value, at: record.at }])
    return Object.fromEntries(settings) as FoldedSettings
  }
}
