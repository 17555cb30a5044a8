import type { AskAnswer, AskRecord } from '../../agent-tools/asks/ask-record.ts'
import type { MessageId } from '../../ids/store-id.ts'
import type { SessionMessageRecord } from '../../session-message/message.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { isDeveloperNotePart, isToolPart } from '../../session-message/predicates.ts'
import type { Rollover, Stop } from '../fold/folded-chat.ts'
import { writeBlob } from '../format/blobs.ts'
import { partToRecord } from '../parts/part-blobs.ts'
import { portablePart } from '../parts/part-paths.ts'
import type { OpenChat, Writing } from './open-chat.ts'
import { addIn, addOne } from './pending.ts'

// The kinds of records in a session's log: how each is kept in memory until it is on disk, and how it is written.

export function messageWriting({ id, metadata, role }: SessionMessageRecord, at: Date): Writing {
  const message = { id, role, metadata }
  return {
    at,
    messages: [id],
    add: (pending, ticket) => addIn(pending.messages, id, { ticket, value: message }),
    build: () => ({ t: 'message', at, message }),
  }
}

type PartPlace = {
  chat: Pick<OpenChat, 'checkStays' | 'dir'>
  workspaceRoot: string | undefined
  at: Date
  /** Called synchronously when the part is queued. */
  onPending: (part: SessionMessagePart) => void
}

export function partWriting(part: SessionMessagePart, { at, chat, onPending, workspaceRoot }: PartPlace): Writing {
  const saveBlob = async (bytes: Buffer) => {
    await chat.checkStays()
    return writeBlob(chat.dir, bytes)
  }
  return {
    // A developer's note about a request doesn't count as a change to the chat.
    ...(!isDeveloperNotePart(part) && { at }),
    messages: [part.metadata.messageId],
    add: (pending, ticket) => {
      onPending(part)
      return addIn(pending.parts, part.metadata.id, { ticket, value: part })
    },
    build: () => {
      const portable = workspaceRoot === undefined ? part : portablePart(part, workspaceRoot)
      if (!isToolPart(portable) || portable.output === undefined) return { t: 'part', at, part: portable }
      // Save the bytes first, so that no line ever refers to a missing blob.
      return partToRecord(portable, saveBlob).then((record) => ({ t: 'part' as const, at, part: record }))
    },
  }
}

export const retractWriting = (messages: MessageId[], at: Date): Writing => ({
  at,
  messages,
  add: (pending, ticket) => {
    // A message that is still being flushed would be kept longer than this record, and then appear again.
    for (const id of messages) pending.messages.delete(id)
    const releases = messages.map((id) => addIn(pending.retracted, id, { ticket, value: true as const }))
    return () => releases.forEach((release) => release())
  },
  build: () => ({ t: 'retract', at, messages }),
})

export const rolloverWriting = (value: Rollover, at: Date): Writing => ({
  at,
  add: (pending, ticket) => addOne(pending, 'rollover', { ticket, value }),
  build: () => ({ t: 'rollover', at, ...value }),
})

export const stopWriting = (value: Stop): Writing => ({
  at: value.at,
  add: (pending, ticket) => addOne(pending, 'stopped', { ticket, value }),
  build: () => ({ t: 'stop', ...value }),
})

export const sitesWriting = (visited: string[], at: Date): Writing => ({
  at,
  add: (pending, ticket) => addOne(pending, 'sites', { ticket, value: visited }),
  build: () => ({ t: 'sites', at, visited }),
})

export const askWriting = (ask: AskRecord, at: Date): Writing => ({
  at,
  add: (pending, ticket) => addIn(pending.asks, ask.id, { ticket, value: ask }),
  build: () => ({ t: 'ask', at, ask }),
})

export const answerWriting = ({ device, ...value }: AskAnswer): Writing => ({
  at: value.at,
  add: (pending, ticket) => addIn(pending.answers, ticket, { ticket, value: { ...value, device } }),
  build: () => ({ t: 'answer', ...value }),
})
