import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { ReasoningPart, SessionMessagePart, TextPart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { drawnMessages } from '@tesselwick/workspace/lib/transcript/drawn-messages.ts'
import { turnsOf } from '@tesselwick/workspace/lib/transcript/turns/turns.ts'
import { callDetail } from '../-scenarios/call-detail.ts'
import type { Frame, Mark } from '../-scenarios/frame.ts'
import { growingChunks, wordCount } from '../-scenarios/growing-chunks.ts'

// Splits a stored chat into the moments at which it changed, using the start and end times of its parts, and rebuilds it one moment after
// the other.

/** One change of a stored message. */
type Beat = {
  /** In milliseconds since the epoch. */
  at: number
  /** The message's own fields from this moment on. */
  head?: Omit<SessionMessage, 'parts'>
  /** Only changes with a mark become frames. */
  mark?: Mark
  /** The states of parts from this moment on. */
  parts: readonly SessionMessagePart[]
}

const MOST_FRAMES = 3000
/** A replayed reply grows by about this many words at a time, with a minimum number of pieces. */
const WORDS_A_CHUNK = 4
const FEWEST_CHUNKS = 6

/** The last `count` turns of a chat that the person started. */
export function lastTurns(stored: readonly SessionMessage[], count: number): readonly SessionMessage[] {
  const first = turnsOf(drawnMessages(stored), { isRunning: false })
    .filter(({ opener }) => opener)
    .at(-count)
  const at = stored.findIndex(({ id }) => id === first?.id)
  return at > 0 ? stored.slice(at) : stored
}

export function beatsOf(message: SessionMessage): Beat[] {
  const { parts, ...head } = message
  const at = head.metadata.createdAt.getTime()
  if (head.role !== 'assistant') return [{ at, head, mark: { kind: head.role === 'user' ? 'user' : 'context', detail: head.role }, parts }]
  const { error, finishedAt, ...metadata } = head.metadata
  const isStart = ({ type }: SessionMessagePart) => type === 'step-start'
  const later = parts.filter((part) => !isStart(part))
  return [
    {
      at,
      head: { ...head, metadata: { ...metadata, finishReason: 'unknown' } },
      mark: { kind: later.length ? 'pause' : 'empty-step' },
      parts: parts.filter(isStart),
    },
    ...later.flatMap((part): Beat[] => {
      const from = Math.max(at, part.metadata.createdAt.getTime())
      if (isToolPart(part)) return callBeats(part, from)
      if (part.type === 'text' || part.type === 'reasoning') return wordBeats(part, from)
      return [{ at: from, mark: { kind: 'notes', detail: part.type }, parts: [part] }]
    }),
    {
      at: finishedAt?.getTime() ?? at,
      head,
      ...(metadata.finishReason !== 'tool-calls' && { mark: { kind: 'turn', phase: endOf(error?.kind, metadata.finishReason) } }),
      parts: [],
    },
  ]
}

function endOf(error: string | undefined, finishReason: string | undefined): Mark['phase'] {
  if (error) return error === 'aborted' ? 'stopped' : 'failed'
  return finishReason === 'max-steps' ? 'capped' : 'settled'
}

/** The changes of a call while it was written, ran and ended. */
export function callBeats(part: ToolPart, from: number): Beat[] {
  const detail = callDetail(part.input)
  const beat = (at: number | undefined, phase: Mark['phase'], state: ToolPart): Beat => ({
    at: Math.max(from, at ?? from),
    mark: { kind: 'call', phase, toolType: part.type, ...(detail !== undefined && { detail }) },
    parts: [state],
  })
  if (part.state !== 'output-available' && part.state !== 'output-error') return [beat(from, 'running', part)]
  const { errorText: _, metadata, output: __, ...begun } = part
  const { endedAt, startedAt, ...unstarted } = metadata
  return [
    beat(from, 'streaming', { ...begun, metadata: unstarted, state: 'input-streaming' }),
    beat(startedAt?.getTime(), 'running', { ...begun, metadata: { ...unstarted, startedAt }, state: 'input-available' }),
    beat(endedAt?.getTime() ?? startedAt?.getTime(), part.state === 'output-error' ? 'failed' : 'done', part),
  ]
}

/** The changes of a growing text, from `at` until it was complete. */
export function wordBeats(part: ReasoningPart | TextPart, at: number): Beat[] {
  const kind = part.type === 'text' ? 'prose' : 'reasoning'
  const { endedAt, ...metadata } = part.metadata
  const end = Math.max(at, endedAt?.getTime() ?? at)
  const chunks = growingChunks(part.text, Math.max(FEWEST_CHUNKS, Math.ceil(wordCount(part.text) / WORDS_A_CHUNK)))
  return [
    ...chunks.map((text, index): Beat => ({
      at: at + ((end - at) * index) / chunks.length,
      mark: { kind, phase: 'streaming' },
      parts: [{ ...part, metadata, state: 'streaming', text }],
    })),
    { at: end, mark: { kind, phase: 'done' }, parts: [part] },
  ]
}

/** The frames of a stored chat. Messages that don't change stay the same objects. */
export function chatFrames(stored: readonly SessionMessage[]): readonly Frame[] {
  const beats = stored
    .flatMap((message) => beatsOf(message).map((beat) => ({ ...beat, message })))
    .toSorted((one, other) => one.at - other.at)
  const landed = new Map<string, SessionMessagePart>()
  const shown = new Map<string, SessionMessage>()
  const frames: Frame[] = []
  for (const { at, head, mark, message, parts } of beats) {
    for (const part of parts) landed.set(part.metadata.id, part)
    shown.set(message.id, {
      ...(head ?? shown.get(message.id) ?? message),
      parts: message.parts.flatMap(({ metadata }) => landed.get(metadata.id) ?? []),
    })
    if (!mark) continue
    const messages = stored.flatMap(({ id }) => shown.get(id) ?? [])
    frames.push({ at, isAgentRunning: goesOn(messages.at(-1)), mark, messages })
  }
  const last = frames.pop()
  return last ? [...frames, { ...last, isAgentRunning: false }].slice(-MOST_FRAMES) : []
}

const goesOn = (last: SessionMessage | undefined): boolean =>
  last?.role !== 'assistant' || !last.metadata.finishedAt || last.metadata.finishReason === 'tool-calls'
