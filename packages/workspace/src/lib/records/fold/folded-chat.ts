import type { AskAnswer, AskRecord } from '../../agent-tools/asks/ask-record.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '../../ids/store-id.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import type { LogRecord, SettingRecord } from '../format/record-schemas.ts'

// What the records of a chat say, as readers are handed it. None of it is ever changed in place.

export type FoldedChat = {
  /** By id, which is the order in which they began. */
  sessions: readonly FoldedSession[]
}

export type FoldedSession = {
  id: SessionId
  chat: ChatId
  /** The version of the app that began the session. */
  app: string
  createdAt: Date
  /** For a task: the session it was forked from, and that session's message at which it was. */
  parent?: SessionId
  forkedAt?: MessageId
  handle?: string
  startedAs?: string
  /** By id, each with its parts by theirs. */
  messages: readonly SessionMessage[]
  writtenBy: WrittenBy
  settings: FoldedSettings
  /** The newest title that the app gave the session, whatever the person called it since. */
  appTitle?: string
  rollover?: Rollover
  sites?: readonly string[]
  asks?: readonly AskRecord[]
  answers?: readonly AskAnswer[]
  stopped?: Stop
  /** Whether two devices went on writing the session, each without the other's latest records. */
  forked: boolean
  updatedAt: Date
}

/** Which device wrote the record that stands of each message and part. */
export type WrittenBy = { get: (id: MessageId | PartId) => DeviceId | undefined }

type RecordOf<Kind extends LogRecord['t']> = Extract<LogRecord, { t: Kind }>
export type Rollover = Pick<RecordOf<'rollover'>, 'after' | 'usableTokens' | 'windows'>
export type Stop = Pick<RecordOf<'stop'>, 'at' | 'by'>

export type SettingField = SettingRecord['field']
export type SettingValue<Field extends SettingField> = Extract<SettingRecord, { field: Field }>['value']
/** Each setting that was ever made, with the moment at which it took its value. */
export type FoldedSettings = { [Field in SettingField]?: { value: SettingValue<Field>; at: Date } }
