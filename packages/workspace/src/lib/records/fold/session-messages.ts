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
  /** As it was last handed out, until a record of it comes. */
  built?: Built
}
type Built = { message: SessionMessage; device: DeviceId; partDevices: DeviceId[] }

/**
 * A session's messages with their parts. What was handed out of a message is handed out again until
 * one of its own records comes, so reading a long session anew costs what changed.
 */
export class SessionMessages {
  readonly #messages = new Map<MessageId, Message>()
  readonly #parts = new Map<PartId, Part>()
  readonly #retracted = new Set<MessageId>()
  /** The messages that are shown, by id, until one comes or goes. */
  #shown: Message[] | undefined

  addMessage(message: SessionMessageRecord, place: LinePlace, device: DeviceId): void {
    const held = this.#message(message.id)
    if (held.record && !isLater(place, held.record.place)) return
    const isNew = !held.record
    held.record = { message, place, device }
    held.built = undefined
    if (isNew && !this.#retracted.has(message.id)) this.#show(message.id, held)
  }

  addPart(part: SessionMessagePart, place: LinePlace, device: DeviceId, readPart: (part: SessionMessagePart) => SessionMessagePart): void {
    const { id, messageId } = part.metadata
    const standing = this.#parts.get(id)
    if (standing && !isLater(place, standing.place)) return
    const message = this.#message(messageId)
    if (standing) {
      const before = this.#message(standing.part.metadata.messageId)
      before.built = undefined
      if (before !== message) before.parts.splice(before.parts.indexOf(standing), 1)
      if (before !== message) message.parts.push(standing)
      Object.assign(standing, { part: readPart(part), place, device })
    } else {
      const found = { part: readPart(part), place, device }
      this.#parts.set(id, found)
      message.parts.push(found)
    }
    message.built = undefined
  }

  retract(ids: readonly MessageId[]): void {
    for (const id of ids) this.#retracted.add(id)
    this.#shown = undefined
  }

  folded(): Pick<FoldedSession, 'messages' | 'writtenBy'> {
    this.#shown ??= Array.from(this.#messages)
      .filter(([id, { record }]) => record && !this.#retracted.has(id))
      .toSorted(([one], [other]) => (one < other ? -1 : 1))
      .map(([, message]) => message)
    const all = this.#shown.flatMap((message) => builtOf(message) ?? [])
    return { messages: all.map(({ message }) => message), writtenBy: writersOf(all) }
  }

  /** New messages nearly always come last; any other place is found when the session is next read. */
  #show(id: MessageId, message: Message) {
    const last = this.#shown?.at(-1)?.record?.message.id
    if (last !== undefined && last > id) this.#shown = undefined
    else this.#shown?.push(message)
  }

  #message(id: MessageId): Message {
    const held = this.#messages.get(id)
    if (held) return held
    const message: Message = { parts: [] }
    this.#messages.set(id, message)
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

/** Few readers ask who wrote what, so the list is made at the first question. */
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
