import type { AskAnswer, AskRecord } from '../../agent-tools/asks/ask-record.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { findById, placeOfId } from '../../ids/id-order.ts'
import type { MessageId, PartId, SessionId } from '../../ids/store-id.ts'
import type { SessionMessage, SessionMessageRecord } from '../../session-message/message.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import type { FoldedChat, FoldedSession, FoldedSettings, Rollover, SettingField, Stop, WrittenBy } from '../fold/folded-chat.ts'
import type { NewRecord } from '../format/record-schemas.ts'

// Pending writes that the fold doesn't include yet. Reads add them to the fold, so that every write is visible immediately.

/** A pending value with the number of its write. A later write replaces it. */
type PendingValue<Value> = { ticket: number; value: Value }

/** How the session began. Repeated in each of its logs. */
export type SessionStart = Pick<FoldedSession, 'id' | 'createdAt' | 'parent' | 'forkedAt' | 'handle' | 'startedAs'>
export type NewSetting = Extract<NewRecord, { t: 'set' }>

export type PendingSession = {
  /** The latest time of a pending record, in milliseconds. */
  at: number
  header?: PendingValue<SessionStart & { app: string; at: Date }>
  messages: Map<MessageId, PendingValue<SessionMessageRecord>>
  parts: Map<PartId, PendingValue<SessionMessagePart>>
  retracted: Map<MessageId, PendingValue<true>>
  rollover?: PendingValue<Rollover>
  sites?: PendingValue<readonly string[]>
  stopped?: PendingValue<Stop>
  asks: Map<string, PendingValue<AskRecord>>
  /** Keyed by ticket, because every answer counts. */
  answers: Map<number, PendingValue<AskAnswer>>
  settings: Map<SettingField, PendingValue<NewSetting>>
}
export type Pending = Map<SessionId, PendingSession>

/** Returns the pending writes of a session, creating an empty entry if necessary. */
export function pendingOf(all: Pending, sessionId: SessionId): PendingSession {
  const pending = all.get(sessionId) ?? {
    at: 0,
    messages: new Map(),
    parts: new Map(),
    retracted: new Map(),
    asks: new Map(),
    answers: new Map(),
    settings: new Map(),
  }
  all.set(sessionId, pending)
  return pending
}

/** Whether any writes are pending. Every kind of value must be listed here. */
export function isQueued({ answers, asks, header, messages, parts, retracted, rollover, settings, sites, stopped }: PendingSession) {
  if (header || rollover || sites || stopped) return true
  return [answers, asks, messages, parts, retracted, settings].some(({ size }) => size > 0)
}

type SingleKind = 'header' | 'rollover' | 'sites' | 'stopped'
/** Removes a pending value, unless a later write has replaced it. */
export type Release = () => void

/** Adds a pending value of a kind that has only one per session. */
export function addOne<Kind extends SingleKind>(session: PendingSession, kind: Kind, pending: NonNullable<PendingSession[Kind]>): Release {
  session[kind] = pending
  return () => {
    if (session[kind]?.ticket === pending.ticket) session[kind] = undefined
  }
}

/** Adds a pending value under its key. */
export function addIn<Key, Value>(kind: Map<Key, PendingValue<Value>>, key: Key, pending: PendingValue<Value>): Release {
  kind.set(key, pending)
  return () => {
    if (kind.get(key)?.ticket === pending.ticket) kind.delete(key)
  }
}

/** Adds pending writes to a chat. Returns the same object if there are none. */
export function withPending(chat: FoldedChat, all: Pending, chatId: ChatId, device: DeviceId): FoldedChat {
  if (!all.size) return chat
  const sessions = new Map(chat.sessions.map((session) => [session.id, session]))
  for (const [id, pending] of all) {
    const session = sessions.get(id) ?? (pending.header && startedSession(chatId, pending.header))
    if (session) sessions.set(id, overlaid(session, pending, device))
  }
  return { sessions: Array.from(sessions.values()).toSorted(byId) }
}

/** A session that is just being created, as readers see it. */
export function startedSession(chat: ChatId, { value }: NonNullable<PendingSession['header']>): FoldedSession {
  const { at, ...start } = value
  return { ...start, chat, forked: false, messages: [], settings: {}, updatedAt: at, writtenBy: { get: () => undefined } }
}

/** Adds pending writes to a session. */
export function overlaid(session: FoldedSession, pending: PendingSession, device: DeviceId): FoldedSession {
  let { settings } = session
  for (const { value } of pending.settings.values()) settings = withSetting(settings, value)
  return {
    ...session,
    ...messagesOverlaid(session, pending, device),
    settings,
    ...(pending.rollover && { rollover: pending.rollover.value }),
    ...(pending.sites && { sites: pending.sites.value }),
    ...(pending.stopped && { stopped: pending.stopped.value }),
    ...asksOverlaid(session, pending),
    updatedAt: pending.at > session.updatedAt.getTime() ? new Date(pending.at) : session.updatedAt,
  }
}

/** Only creates new objects for messages with pending writes, because a session may have very many messages. */
function messagesOverlaid(
  session: FoldedSession,
  pending: PendingSession,
  device: DeviceId,
): Pick<FoldedSession, 'messages' | 'writtenBy'> {
  if (!pending.messages.size && !pending.parts.size && !pending.retracted.size)
    return { messages: session.messages, writtenBy: session.writtenBy }
  const own = new Set<MessageId | PartId>()
  const gone = new Set<MessageId | PartId>()
  const changed = new Map<MessageId, SessionMessage>()
  const current = (id: MessageId) => changed.get(id) ?? findById(session.messages, id)
  for (const [id, { value }] of pending.messages) {
    changed.set(id, { ...value, parts: current(id)?.parts ?? [] })
    own.add(id)
  }
  for (const [messageId, parts] of partsByMessage(pending.parts)) {
    const message = current(messageId)
    // The message of these parts hasn't arrived yet.
    if (!message) continue
    const merged = new Map(message.parts.map((part) => [part.metadata.id, part]))
    for (const part of parts) {
      merged.set(part.metadata.id, part)
      own.add(part.metadata.id)
    }
    changed.set(messageId, { ...message, parts: Array.from(merged.values()).toSorted(byPartId) })
  }
  for (const id of pending.retracted.keys()) {
    gone.add(id)
    for (const part of current(id)?.parts ?? []) gone.add(part.metadata.id)
    changed.delete(id)
  }
  return { messages: replaced(session.messages, changed, pending.retracted), writtenBy: marked(session.writtenBy, { own, gone, device }) }
}

function partsByMessage(pending: PendingSession['parts']) {
  return Map.groupBy(
    Array.from(pending.values(), ({ value }) => value),
    ({ metadata }) => metadata.messageId,
  )
}

function replaced(
  messages: readonly SessionMessage[],
  changed: ReadonlyMap<MessageId, SessionMessage>,
  retracted: ReadonlyMap<MessageId, unknown>,
): readonly SessionMessage[] {
  const all = messages.slice()
  const added: SessionMessage[] = []
  for (const message of changed.values()) {
    const index = placeOfId(messages, message.id)
    if (messages[index]?.id === message.id) all[index] = message
    else added.push(message)
  }
  const kept = retracted.size ? all.filter(({ id }) => !retracted.has(id)) : all
  if (!added.length) return kept
  added.sort(byId)
  const last = kept.at(-1)
  const isInOrder = !last || last.id < added[0].id
  kept.push(...added)
  return isInOrder ? kept : kept.toSorted(byId)
}

function marked(writtenBy: WrittenBy, { own, gone, device }: { own: Set<string>; gone: Set<string>; device: DeviceId }): WrittenBy {
  return {
    get(id) {
      if (gone.has(id)) return undefined
      return own.has(id) ? device : writtenBy.get(id)
    },
  }
}

function asksOverlaid(session: Pick<FoldedSession, 'answers' | 'asks'>, pending: Pick<PendingSession, 'answers' | 'asks'>) {
  if (!pending.asks.size && !pending.answers.size) return {}
  const asks = new Map((session.asks ?? []).map((ask) => [ask.id, ask]))
  for (const [id, { value }] of pending.asks) asks.set(id, value)
  const answers = Array.from(pending.answers.values(), ({ value }) => value)
  return { asks: Array.from(asks.values()), answers: [...(session.answers ?? []), ...answers] }
}

function withSetting(settings: FoldedSettings, { at, field, value }: NewSetting): FoldedSettings {
  return { ...settings, [field]: { value, at } }
}

const byId = (one: { id: string }, other: { id: string }) => (one.id < other.id ? -1 : 1)
const byPartId = (one: SessionMessagePart, other: SessionMessagePart) => byId(one.metadata, other.metadata)
