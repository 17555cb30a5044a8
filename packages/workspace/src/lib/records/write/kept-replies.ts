import { existsSync, rmSync } from 'node:fs'
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { untilDiskAnswers } from '../../files/answering-disks.ts'
import { replaceOwnFile } from '../../files/replace-file.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { findById } from '../../ids/id-order.ts'
import { StoreId, type SessionId } from '../../ids/store-id.ts'
import type { SessionMessageRecord } from '../../session-message/message.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { isToolPart } from '../../session-message/predicates.ts'
import type { FoldedSession } from '../fold/folded-chat.ts'
import { chatRecordFormat } from '../format/chat-record-format.ts'
import { readLogLine, type NewRecord } from '../format/record-schemas.ts'
import { CUT_OFF_TOOL_CALL_ERROR_TEXT, failedCall, foldedPart, isFinishedCall } from './current-part.ts'

/** What the chat's disk doesn't have yet of a session's messages. */
export type UnwrittenReply = { messages: readonly SessionMessageRecord[]; parts: readonly SessionMessagePart[] }
export type KeptReply = UnwrittenReply & { sessionId: SessionId }

type Given = {
  /** Without a folder, nothing is kept. */
  folder: string | undefined
  dirOf: (chatId: ChatId) => string
  unwritten: (chatId: ChatId, sessionId: SessionId) => UnwrittenReply
  onError: (error: unknown) => void
}

const KEEP_EVERY_MS = 2000
const format = chatRecordFormat('log', '')

/**
 * Keeps in the app's own data what a chat's disk doesn't have yet of a reply: the passage that is being written, and what the disk refused. If
 * the app crashes, the next start takes it from there.
 */
export class KeptReplies {
  readonly #given: Given
  readonly #timers = new Map<string, NodeJS.Timeout>()
  /** The files that exist, by name, each with its text if this process wrote it. */
  #files: Map<string, string> | undefined
  #work: Promise<void> = Promise.resolve()

  constructor(given: Given) {
    this.#given = given
  }

  /** Call this when a session has something that isn't on its disk. Its file is kept up to date from then on, and deleted at the end. */
  follow(chatId: ChatId, sessionId: SessionId): void {
    const name = nameOf(chatId, sessionId)
    if (this.#given.folder === undefined || this.#timers.has(name)) return
    const keep = () => {
      this.#timers.delete(name)
      void this.#keep(chatId, sessionId)
    }
    this.#timers.set(name, setTimeout(keep, KEEP_EVERY_MS).unref())
  }

  #keep(chatId: ChatId, sessionId: SessionId): Promise<void> {
    const { folder, onError, unwritten } = this.#given
    this.#work = this.#work
      .then(async () => {
        if (folder === undefined) return
        const [name, files] = [nameOf(chatId, sessionId), await this.#read(folder)]
        const text = textOf(unwritten(chatId, sessionId))
        if (text) this.follow(chatId, sessionId)
        if (text === (files.get(name) ?? '')) return
        const file = path.join(folder, name)
        if (text) {
          await mkdir(folder, { recursive: true, mode: 0o700 })
          await replaceOwnFile(file, text)
          files.set(name, text)
        } else {
          await rm(file, { force: true })
          files.delete(name)
        }
      })
      .catch(onError)
    return this.#work
  }

  async #read(folder: string): Promise<Map<string, string>> {
    // There is no folder before the first reply.
    const names = this.#files ? [] : await readdir(folder).catch(() => [])
    this.#files ??= new Map(names.map((name) => [name, UNKNOWN]))
    return this.#files
  }

  /** What an earlier run of the app left of this chat's replies. */
  async left(chatId: ChatId): Promise<KeptReply[]> {
    const { folder, onError } = this.#given
    if (folder === undefined) return []
    const left: KeptReply[] = []
    for (const name of (await this.#read(folder)).keys()) {
      const sessionId = sessionIn(name, chatId)
      if (!sessionId) continue
      try {
        left.push({ sessionId, ...replyIn(await readFile(path.join(folder, name), 'utf8')) })
      } catch (error) {
        onError(error)
      }
    }
    return left
  }

  /** Deletes what was kept of a chat, if that is gone and not only its disk. */
  async forgetDeleted(chatId: ChatId): Promise<void> {
    const { dirOf, folder } = this.#given
    if (!this.#files?.size) return
    const dir = dirOf(chatId)
    await untilDiskAnswers(path.dirname(dir))
    if (folder === undefined || existsSync(dir) || !existsSync(path.dirname(dir))) return
    for (const name of Array.from(this.#files?.keys() ?? [])) {
      if (!sessionIn(name, chatId)) continue
      rmSync(path.join(folder, name), { force: true })
      this.#files?.delete(name)
    }
  }

  /** Keeps everything as it is now, for the next start. */
  async end(): Promise<void> {
    for (const [name, timer] of Array.from(this.#timers)) {
      clearTimeout(timer)
      const [chatId, sessionId] = name.split('.')
      void this.#keep(chatId as ChatId, sessionId as SessionId)
    }
    await this.#work
    for (const timer of this.#timers.values()) clearTimeout(timer)
  }
}

const UNKNOWN = 'of an earlier run'

/** Chat ids have no dots. */
const nameOf = (chatId: ChatId, sessionId: SessionId) => `${chatId}.${sessionId}`

function sessionIn(name: string, chatId: ChatId): SessionId | undefined {
  return name.startsWith(`${chatId}.`) ? StoreId.SessionSchema.safeParse(name.slice(chatId.length + 1)).data : undefined
}

function textOf({ messages, parts }: UnwrittenReply): string {
  const at = new Date(0)
  const records: NewRecord[] = [
    ...messages.map(({ id, metadata, role }) => ({ t: 'message' as const, at, message: { id, metadata, role } })),
    ...parts.map((part) => ({ t: 'part' as const, at, part })),
  ]
  return records.map((record, seq) => `${format.line(record, seq)}\n`).join('')
}

function replyIn(text: string): UnwrittenReply {
  const records = text.split('\n').flatMap((line) => readLogLine(line) ?? [])
  return {
    messages: records.flatMap((record) => (record.t === 'message' ? record.message : [])),
    parts: records.flatMap((record) => (record.t === 'part' ? record.part : [])),
  }
}

/**
 * What a session lacks of a kept reply. Parts of messages that were deleted meanwhile are left out, and so is what the session has in a later
 * state. A call that was never recorded never ran.
 */
export function missingOf(session: FoldedSession | undefined, { messages, parts }: UnwrittenReply, now: Date): UnwrittenReply {
  const writtenOf = (id: SessionMessageRecord['id']) => session && findById(session.messages, id)
  return {
    messages: messages.filter(({ id, metadata }) => {
      const written = writtenOf(id)
      return written && !written.metadata.finishedAt && metadata.finishedAt
    }),
    parts: parts.flatMap((part) => {
      const { id: partId, messageId } = part.metadata
      if (!writtenOf(messageId)) return []
      const written = foldedPart(session, { messageId, partId })
      if (written) return isToolPart(written) && !isFinishedCall(written) && isFinishedCall(part) ? part : []
      return isToolPart(part) && !isFinishedCall(part) ? failedCall(part, CUT_OFF_TOOL_CALL_ERROR_TEXT, now) : part
    }),
  }
}
