/*
 * Builds the records of one fixed chat and turns them into the bytes of a log. The id of a header
 * from `headerOf` goes on to `message` and `text`, and a message's id to its parts, so that the
 * records refer to each other. Times default to fixed minutes, but ids that aren't given are new
 * on each call.
 */
import { mkdtempSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { newDeviceId, type DeviceId } from '../ids/device-id.ts'
import { ChatIdSchema } from '../ids/folder-name.ts'
import { StoreId, type MessageId, type SessionId } from '../ids/store-id.ts'
import type { SessionMessageRecord } from '../session-message/message.ts'
import type { SessionMessagePart } from '../session-message/part.ts'
import { chatRecordFormat } from './format/chat-record-format.ts'
import type { NewRecord } from './format/record-schemas.ts'
import type { WantedHeader } from './write/open-log.ts'

// Records for tests of a chat's files.

export const newFolder = () => realpathSync(mkdtempSync(path.join(tmpdir(), 'chat-')))
export const chat = ChatIdSchema.parse('2026-07-03-book-the-launch-x7k2qd')
/** A time on the day of the tests, by its minute. */
export const minute = (count: number) => new Date(Date.UTC(2026, 6, 3, 9, count))

export function headerOf(device: DeviceId = newDeviceId(), id: SessionId = StoreId.newSessionId()): WantedHeader {
  return { app: '2.0.0', chat, createdAt: minute(0), device, id }
}

/**
 * Spreading the header puts its `id` and `device` where `ChatFold` compares them with the log's
 * file name; it refuses the log if either differs.
 */
export const session = (header: WantedHeader, at = minute(0)): NewRecord => ({ t: 'session', at, format: 1, ...header })

export function message(
  sessionId: SessionId,
  at = minute(1),
  { id = StoreId.newMessageId(), role = 'user' }: { id?: MessageId; role?: SessionMessageRecord['role'] } = {},
) {
  // `satisfies` checks the record but keeps its narrow type, so callers can read `message.id`
  // without first ruling out other kinds of records.
  return { t: 'message', at, message: { id, role, metadata: { createdAt: at, sessionId } } } satisfies NewRecord
}

export function text(sessionId: SessionId, messageId: MessageId, words: string, at = minute(1), id = StoreId.newPartId()) {
  const metadata = { id, createdAt: at, messageId, sessionId }
  return { t: 'part', at, part: { type: 'text', text: words, state: 'done', metadata } } satisfies NewRecord
}

export const partRecord = (part: SessionMessagePart, at = minute(1)): NewRecord => ({ t: 'part', at, part })

/** The bytes of a file with these records, numbered from `first`. */
export function linesOf(records: readonly NewRecord[], first = 0): Buffer {
  // With `first` 5, two records get the numbers 5 and 6. Each line ends with a newline, including
  // the last.
  const { line } = chatRecordFormat('log', '')
  return Buffer.from(records.map((record, index) => `${line(record, first + index)}\n`).join(''))
}
