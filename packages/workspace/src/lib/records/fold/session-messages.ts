import type { DeviceId } from '../../ids/device-id.ts'
import type { MessageId, PartId } from '../../ids/store-id.ts'
import type { SessionMessage, SessionMessageRecord } from '../../session-message/message.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { isLater, type LinePlace } from '../format/line-place.ts'
import type { FoldedSession, WrittenBy } from './folded-chat.ts'

type Part = { part: SessionMessagePart; place: LinePlace; device: DeviceId }
type Message = {
  /** Absent while only parts of the message have arrived. */
  record?: { message: SessionMessageRecord; place: LinePlace; device: DeviceId }
  parts: Part[]
  /** The message as last returned. Removed when a new record for it arrives. */
  built?: Built
  /** The message's index among those that are shown. */
  index?: number
}
type Built = { message: SessionMessage; device: DeviceId; partDevices: DeviceId[] }

/**
 * A session's messages with their parts. A message stays the same object until a new record for it arrives, so reading a long session again
 * only costs as much as what changed.
 */
export class SessionMessages {
  readonly #messages = new Map<MessageId, Message>()
  readonly #parts = new Map<PartId, Part>()
  readonly #retracted = new Set<MessageId>()
  /** The last message that was looked up, because the parts of a message usually follow one another. */
  #latest: { id: MessageId; message: Message } | undefined
  /**
   * The messages as last returned, sorted by id. Undefined if one has since been inserted between them or removed. `#changed` has the
   * messages that changed since.
   */
  #shown: Built[] | undefined
  readonly #changed = new Set<Message>()
  /** The index for the next message at the end, and the id after which it must sort. */
  #end = { index: 0, after: '' }

  addMessage(message: SessionMessageRecord, place: LinePlace, device: DeviceId): void {
    const held = this.#message(message.id)
    if (held.record && !isLater(place, held.record.place)) return
    const isNew = !held.record
    held.record = { message, place, device }
    this.#change(held)
    if (!isNew || this.#retracted.has(message.id)) return
    // New messages almost always come last. Otherwise, all have to be sorted again.
    if (message.id > this.#end.after) this.#placeLast(held, message.id)
    else this.#shown = undefined
  }

  addPart(part: SessionMessagePart, place: LinePlace, device: DeviceId, readPart: (part: SessionMessagePart) => SessionMessagePart): void {
    const { id, messageId } = part.metadata
    const standing = this.#parts.get(id)
    if (standing && !isLater(place, standing.place)) return
    if (standing) {
      const before = this.#message(standing.part.metadata.messageId)
      before.parts.splice(before.parts.indexOf(standing), 1)
      this.#change(before)
    }
    const found = { part: readPart(part), place, device }
    this.#parts.set(id, found)
    const message = this.#message(messageId)
    message.parts.push(found)
    this.#change(message)
  }

  retract(ids: readonly MessageId[]): void {
    for (const id of ids) {
      this.#retracted.add(id)
      this.#message(id).index = undefined
    }
    this.#shown = undefined
  }

  folded(): Pick<FoldedSession, 'messages' | 'writtenBy'> {
    const shown = this.#shown?.slice() ?? this.#allInOrder()
    for (const message of this.#changed) {
      const built = message.index === undefined ? undefined : builtOf(message)
      if (built) shown[message.index!] = built
    }
    this.#changed.clear()
    this.#shown = shown
    return { messages: shown.map(({ message }) => message), writtenBy: writersOf(shown) }
  }

  #allInOrder(): Built[] {
    const shown = Array.from(this.#messages).filter(([id, { record }]) => record && !this.#retracted.has(id))
    this.#end = { index: 0, after: '' }
    for (const [id, message] of shown.toSorted(([one], [other]) => (one < other ? -1 : 1))) {
      this.#placeLast(message, id)
      this.#changed.add(message)
    }
    return []
  }

  #placeLast(message: Message, id: MessageId) {
    message.index = this.#end.index
    this.#end = { index: this.#end.index + 1, after: id }
  }

  #change(message: Message) {
    message.built = undefined
    this.#changed.add(message)
  }

  #message(id: MessageId): Message {
    if (this.#latest?.id === id) return this.#latest.message
    const message = this.#messages.get(id) ?? { parts: [] }
    this.#messages.set(id, message)
    this.#latest = { id, message }
    return message
  }
}

function builtOf(message: Message): Built | undefined {
  const { record, parts } = message
  if (!record || message.built) return message.built
  parts.sort((one, other) => (one.part.metadata.id < other.part.metadata.id ? -1 : 1))
  message.built = {
    message: { ...record.message, parts: parts.map(({ part }) => part) },
    device: record.device,
    partDevices: parts.map(({ device }) => device),
  }
  return message.built
}

/** The list is only made when first needed, because few callers ask who wrote something. */
function writersOf(all: readonly Built[]): WrittenBy {
  let devices: Map<string, DeviceId> | undefined
  const list = () => {
    const found = new Map<string, DeviceId>()
    for (const { message, device, partDevices } of all) {
      found.set(message.id, device)
      message.parts.forEach((part, index) => found.set(part.metadata.id, partDevices[index]))
    }
    return found
  }
  return { get: (id) => (devices ??= list()).get(id) }
}
