/*
 * Folds one session's log records into a single session, whatever order they arrive in. `add` lets
 * `SessionLogs` turn away records it already has, advances the latest activity time, and passes
 * the rest to `#take`. That sends messages and parts to `SessionMessages` and keeps the other
 * kinds here beside their line places, which decide between competing records. `folded` can be
 * called between additions and puts the current state together.
 */
import type { AskAnswer, AskRecord } from '../../agent-tools/asks/ask-record.ts'
import type { DeviceId } from '../../ids/device-id.ts'
import type { SessionMessagePart } from '../../session-message/part.ts'
import { isDeveloperNotePart } from '../../session-message/predicates.ts'
import type { LogHeader, LogRecord } from '../format/record-schemas.ts'
import { isLater, type LinePlace } from '../format/line-place.ts'
import type { FoldedSession, FoldedSettings, Rollover, Stop } from './folded-chat.ts'
import { SessionLogs } from './session-logs.ts'
import { SessionMessages } from './session-messages.ts'

export type PartReader = (part: SessionMessagePart) => SessionMessagePart
/** What the header of a session's first log says about the session. */
export type SessionBeginning = Pick<LogHeader, 'app' | 'chat' | 'createdAt' | 'forkedAt' | 'handle' | 'id' | 'parent' | 'startedAs'>
/**
 * A value with the place of the line it came from, so that a record arriving later can still be
 * recognised as older.
 */
type Standing<Value> = { value: Value; place: LinePlace }

/** What the logs of one session say. If several records are about the same thing, the newest counts. */
export class SessionRecords {
  readonly #readPart: PartReader
  readonly #logs = new SessionLogs()
  readonly #messages = new SessionMessages()
  readonly #asks = new Map<string, Standing<AskRecord>>()
  /**
   * Answers don't replace one another here, even for the same ask. They stay in arrival order
   * until `folded` sorts them.
   */
  readonly #answers: Standing<AskAnswer>[] = []
  #rollover: Standing<Rollover> | undefined
  #stopped: Standing<Stop> | undefined
  #sites: Standing<string[]> | undefined
  #updatedAt = 0

  constructor(readPart: PartReader) {
    this.#readPart = readPart
  }

  /** Adds a record, unless it has already been read from another copy of its log. Returns whether it was new. */
  add(record: LogRecord, place: LinePlace, device: DeviceId): boolean {
    // This has to come first: a repeated answer would otherwise be pushed a second time, since
    // nothing further down compares answers.
    if (!this.#logs.add(record, place)) return false
    // A developer note is stored but doesn't count as activity. `Math.max` is needed because older
    // lines can arrive after newer ones: after 5000, a line from 3000 leaves 5000.
    if (record.t !== 'part' || !isDeveloperNotePart(record.part)) this.#updatedAt = Math.max(this.#updatedAt, place.at)
    this.#take(record, place, device)
    return true
  }

  #take(record: LogRecord, place: LinePlace, device: DeviceId) {
    switch (record.t) {
      case 'session':
        // `SessionLogs` has already kept it.
        return
      case 'message':
        return this.#messages.addMessage(record.message, place, device)
      case 'part':
        return this.#messages.addPart(record.part, place, device, this.#readPart)
      case 'retract':
        // No place is passed on, because a retraction has no rival: the id stays retracted even if
        // its message arrives afterwards.
        return this.#messages.retract(record.messages)
      case 'rollover': {
        const { after, usableTokens, windows } = record
        // `usableTokens` is compared with undefined so that 0 is kept. Absent fields are left out
        // entirely.
        const value = { after, ...(usableTokens !== undefined && { usableTokens }), ...(windows && { windows }) }
        this.#rollover = newest(this.#rollover, { value, place })
        return
      }
      case 'stop':
        this.#stopped = newest(this.#stopped, { value: { at: record.at, by: record.by }, place })
        return
      case 'sites':
        // The newest list replaces the previous one whole; the two are not merged.
        this.#sites = newest(this.#sites, { value: record.visited, place })
        return
      case 'ask':
        // Setting an existing key keeps its position in the map, so asks stay in the order in
        // which their ids first arrived.
        this.#asks.set(record.ask.id, newest(this.#asks.get(record.ask.id), { value: record.ask, place }))
        return
      case 'answer': {
        const { ask, at, given, givenAt } = record
        this.#answers.push({ value: { ask, at, device, given, ...(givenAt && { givenAt }) }, place })
      }
    }
  }

  continues(): Record<string, number> {
    return this.#logs.continues()
  }

  unarrived(): string[] {
    return this.#logs.unarrived()
  }

  /** The header that says how the session began, or undefined until one has arrived. */
  root(): LogHeader | undefined {
    return this.#logs.root()
  }

  /** The session as these records have it. */
  folded(beginning: SessionBeginning, settings: FoldedSettings, appTitle: string | undefined): FoldedSession {
    const { id, chat, app, createdAt, parent, forkedAt, handle, startedAs } = beginning
    return {
      id,
      chat,
      app,
      createdAt,
      ...(parent && { parent }),
      ...(forkedAt && { forkedAt }),
      ...(handle !== undefined && { handle }),
      ...(startedAs !== undefined && { startedAs }),
      ...this.#messages.folded(),
      settings,
      ...(appTitle !== undefined && { appTitle }),
      ...(this.#rollover && { rollover: this.#rollover.value }),
      ...(this.#sites && { sites: this.#sites.value }),
      ...(this.#asks.size > 0 && { asks: Array.from(this.#asks.values(), ({ value }) => value) }),
      ...(this.#answers.length > 0 && { answers: inOrder(this.#answers) }),
      ...(this.#stopped && { stopped: this.#stopped.value }),
      forked: this.#logs.isForked(),
      updatedAt: new Date(Math.max(this.#updatedAt, createdAt.getTime())),
    }
  }
}

/**
 * On equal places the standing value stays, because `isLater` is strict.
 */
function newest<Each extends { place: LinePlace }>(standing: Each | undefined, found: Each): Each {
  return standing && !isLater(found.place, standing.place) ? standing : found
}

/**
 * Sorts a copy, oldest first: places at 3000 and 1000 come out as 1000, 3000.
 */
const inOrder = <Value>(all: Standing<Value>[]) =>
  all.toSorted((one, other) => (isLater(one.place, other.place) ? 1 : -1)).map(({ value }) => value)
