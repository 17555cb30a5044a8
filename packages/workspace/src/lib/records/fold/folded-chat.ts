import type { AskAnswer, AskRecord } from '../../agent-tools/asks/ask-record.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '../../ids/store-id.ts'
import type { SessionMessage } from '../../session-message/message.ts'
import type { LogRecord, SettingRecord } from '../format/record-schemas.ts'

// A chat as read from its records. Never modify any of these objects.

export type FoldedChat = {
  /** Sorted by id, which is the order in which they began. */
  sessions: readonly FoldedSession[]
}

export type FoldedSession = {
  id: SessionId
  chat: ChatId
  /** The version of the app that began the session. */
  app: string
  createdAt: Date
  /** For a task: the session that started it, and the latest message of that session at the time. */
  parent?: SessionId
  forkedAt?: MessageId
  handle?: string
  startedAs?: string
  /** Sorted by id, as are the parts of each message. */
  messages: readonly SessionMessage[]
  writtenBy: WrittenBy
  settings: FoldedSettings
  /** The newest title given by the app, even if the person has since chosen another. */
  appTitle?: string
  rollover?: Rollover
  sites?: readonly string[]
  asks?: readonly AskRecord[]
  answers?: readonly AskAnswer[]
  stopped?: Stop
  /** Whether two devices continued the session without having each other's latest records. */
  forked: boolean
  updatedAt: Date
}

/** Which device wrote the current version of each message and part. */
export type WrittenBy = { get: (id: MessageId | PartId) => DeviceId | undefined }

type RecordOf<Kind extends LogRecord['t']> = Extract<LogRecord, { t: Kind }>
export type Rollover = Pick<RecordOf<'rollover'>, 'after' | 'usableTokens' | 'windows'>
export type Stop = Pick<RecordOf<'stop'>, 'at' | 'by'>

export type SettingField = SettingRecord['field']
export type SettingValue<Field extends SettingField> = Extract<SettingRecord, { field: Field }>['value']
/** Every setting that was ever changed, with the time of its last change. */
export type FoldedSettings = { [Field in SettingField]?: { value: SettingValue<Field>; at: Date } }
