import { seededRandom } from '@tesselwick/shared/seeded-random.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { Frame } from '../-scenarios/frame.ts'

/** The speed at which a chat arrives. */
export type ArrivalProfile = {
  /** The delay before a message from the person. */
  userMs: number
  /** The speed of streamed text. */
  charsPerSecond: number
  /** The delay before anything else. */
  stepMs: number
  /** How much each delay varies, as a fraction in both directions. */
  jitter: number
  /** The stream pauses after this many pieces of text. */
  stallEvery?: number
  stallMs?: number
}

/** A frame without new text follows almost at once. */
const SETTLED_MS = 30
const SHORTEST_WAIT_MS = 8

/** The time of each frame, in milliseconds from the first. The same seed gives the same times. */
export function frameTimes(frames: readonly Frame[], profile: ArrivalProfile, seed = 1): number[] {
  const random = seededRandom(seed)
  const { jitter, stallEvery, stallMs = 0 } = profile
  const lengths = frames.map(streamedLength)
  let time = 0
  let pieces = 0
  return frames.map(({ mark }, at) => {
    if (at === 0) return 0
    const growth = Math.max(0, lengths[at] - lengths[at - 1])
    let wait = waitFor(mark, growth, profile) * (1 + (random() * 2 - 1) * jitter)
    if (isStreamed(mark)) {
      pieces++
      if (stallEvery && pieces % stallEvery === 0) wait += stallMs
    }
    time += Math.max(SHORTEST_WAIT_MS, wait)
    return Math.round(time)
  })
}

function waitFor(mark: Frame['mark'], growth: number, { charsPerSecond, stepMs, userMs }: ArrivalProfile): number {
  if (mark.kind === 'user') return userMs
  if (isStreamed(mark)) return (growth * 1000) / charsPerSecond
  return mark.phase === 'done' && growth === 0 ? SETTLED_MS : stepMs
}

const isStreamed = ({ kind, phase }: Frame['mark']) => (kind === 'prose' || kind === 'reasoning') && phase === 'streaming'

const streamedLengths = new WeakMap<SessionMessage, number>()

/** How many characters the model has written and thought up to a frame. */
const streamedLength = ({ messages }: Frame): number => messages.reduce((sum, message) => sum + lengthOf(message), 0)

function lengthOf(message: SessionMessage): number {
  if (message.role !== 'assistant') return 0
  const known = streamedLengths.get(message)
  if (known !== undefined) return known
  const length = message.parts.reduce((sum, part) => sum + (part.type === 'text' || part.type === 'reasoning' ? part.text.length : 0), 0)
  streamedLengths.set(message, length)
  return length
}
