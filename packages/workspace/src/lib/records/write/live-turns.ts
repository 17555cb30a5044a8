import type { ChatId } from '../../ids/folder-name.ts'
import type { MessageId, PartId, SessionId } from '../../ids/store-id.ts'
import type { SessionMessageRecord } from '../../session-message/message.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'

/** The parts of a running turn that aren't written yet: the message, and parts that are still arriving. */
export type LiveTurn = { message?: SessionMessageRecord; parts: ReadonlyMap<PartId, SessionMessagePart> }
type Ended = { message?: SessionMessageRecord | undefined; parts: readonly SessionMessagePart[] }
type Turn = { message?: SessionMessageRecord; parts: Map<PartId, SessionMessagePart> }

type Throttle = { changed: Set<MessageId>; published: number; timer?: NodeJS.Timeout }
type Tell = (chatId: ChatId, message: { id: MessageId; sessionId: SessionId }) => void

/** Replies stream faster than anybody can read, so changes aren't announced more often than this. */
const LIVE_PUBLISH_MS = 100

/** The running turns of all chats, which are only kept in memory. Limits how often changes are announced. */
export class LiveTurns {
  readonly #tell: Tell
  readonly #chats = new Map<ChatId, Map<SessionId, Turn>>()
  readonly #throttles = new Map<ChatId, Map<SessionId, Throttle>>()

  constructor(tell: Tell) {
    this.#tell = tell
  }

  /** A snapshot of a chat's running turns. */
  of(chatId: ChatId): ReadonlyMap<SessionId, LiveTurn> {
    return new Map(Array.from(this.#chats.get(chatId) ?? [], ([id, turn]) => [id, { ...turn, parts: new Map(turn.parts) }]))
  }

  has(chatId: ChatId, sessionId?: SessionId): boolean {
    const turns = this.#chats.get(chatId)
    return sessionId ? turns?.has(sessionId) === true : turns !== undefined
  }

  part(chatId: ChatId, sessionId: SessionId, partId: PartId): SessionMessagePart | undefined {
    return this.#turn(chatId, sessionId)?.parts.get(partId)
  }

  setMessage(chatId: ChatId, sessionId: SessionId, message: SessionMessageRecord): void {
    this.#made(chatId, sessionId).message = message
    this.#changed(chatId, sessionId, message.id)
  }

  setPart(chatId: ChatId, sessionId: SessionId, part: SessionMessagePart): void {
    this.#made(chatId, sessionId).parts.set(part.metadata.id, part)
    this.#changed(chatId, sessionId, part.metadata.messageId)
  }

  /** Removes a part from its turn because it has been written. With `tell`, it is discarded instead, and this is announced. */
  forget(chatId: ChatId, sessionId: SessionId, partId: PartId, { tell = false } = {}): void {
    const turn = this.#turn(chatId, sessionId)
    const part = turn?.parts.get(partId)
    if (!turn || !part) return
    turn.parts.delete(partId)
    this.#dropEmpty(chatId, sessionId, turn)
    if (tell) this.#changed(chatId, sessionId, part.metadata.messageId)
  }

  /** Ends a session's turn, or one message of it. Returns what it contained, with the parts in the order in which they arrived. */
  end(chatId: ChatId, sessionId: SessionId, messageId?: MessageId): Ended {
    const turn = this.#turn(chatId, sessionId)
    if (!turn) return { parts: [] }
    const isEnding = (id: MessageId) => messageId === undefined || id === messageId
    const parts = Array.from(turn.parts.values()).filter(({ metadata }) => isEnding(metadata.messageId))
    const ended = new Set(parts.map(({ metadata }) => metadata.messageId))
    for (const { metadata } of parts) turn.parts.delete(metadata.id)
    const message = turn.message && isEnding(turn.message.id) ? turn.message : undefined
    if (message) {
      ended.add(message.id)
      turn.message = undefined
    }
    this.#dropEmpty(chatId, sessionId, turn)
    for (const id of ended) this.#changed(chatId, sessionId, id)
    return { message, parts }
  }

  /** Removes a chat's turns without announcing it. */
  drop(chatId: ChatId): void {
    for (const { timer } of this.#throttles.get(chatId)?.values() ?? []) clearTimeout(timer)
    this.#throttles.delete(chatId)
    this.#chats.delete(chatId)
  }

  dropAll(): void {
    for (const chatId of Array.from(this.#throttles.keys())) this.drop(chatId)
  }

  #turn(chatId: ChatId, sessionId: SessionId) {
    return this.#chats.get(chatId)?.get(sessionId)
  }

  #made(chatId: ChatId, sessionId: SessionId): Turn {
    const turns = this.#chats.get(chatId) ?? new Map<SessionId, Turn>()
    const turn = turns.get(sessionId) ?? { parts: new Map() }
    this.#chats.set(chatId, turns.set(sessionId, turn))
    return turn
  }

  #dropEmpty(chatId: ChatId, sessionId: SessionId, { message, parts }: Turn) {
    if (message || parts.size) return
    const turns = this.#chats.get(chatId)
    turns?.delete(sessionId)
    if (!turns?.size) this.#chats.delete(chatId)
  }

  /** Announces the first change at once. Further ones are collected until `LIVE_PUBLISH_MS` have passed. */
  #changed(chatId: ChatId, sessionId: SessionId, messageId: MessageId) {
    const throttles = this.#throttles.get(chatId) ?? new Map<SessionId, Throttle>()
    const throttle = throttles.get(sessionId) ?? { changed: new Set(), published: -Infinity }
    this.#throttles.set(chatId, throttles.set(sessionId, throttle))
    throttle.changed.add(messageId)
    if (throttle.timer) return
    const publish = () => {
      throttle.timer = undefined
      throttle.published = performance.now()
      const changed = Array.from(throttle.changed)
      throttle.changed.clear()
      for (const id of changed) this.#tell(chatId, { id, sessionId })
    }
    const wait = throttle.published + LIVE_PUBLISH_MS - performance.now()
    if (wait <= 0) publish()
    else throttle.timer = setTimeout(publish, wait).unref()
  }
}
