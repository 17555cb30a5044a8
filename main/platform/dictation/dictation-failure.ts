/*
 * Sorts a refused dictation request into a fixed set of kinds, by its HTTP status and, for a 400,
 * by its body. Statuses without a case of their own, such as 503, count as a server failure.
 */
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'

const DICTATION_FAILURES = [
  'signed-out',
  'canceled',
  'connection',
  'too-large',
  'rate-limited',
  'no-audio',
  'unsupported-audio',
  'rejected',
  'server',
] as const
export type DictationFailure = { kind: (typeof DICTATION_FAILURES)[number] }

/**
 * Tells a recording without sound from other rejected requests.
 */
const NO_AUDIO = z.object({ error: z.literal('No audio') })

/** What a refusal by the platform means for someone who is dictating. */
export function dictationFailureOf(status: number, body: string): DictationFailure {
  switch (status) {
    case 401:
      return { kind: 'signed-out' }
    case 413:
      return { kind: 'too-large' }
    case 429:
      return { kind: 'rate-limited' }
    case 415:
      return { kind: 'unsupported-audio' }
    case 400:
      return { kind: NO_AUDIO.safeParse(jsonOf(body)).success ? 'no-audio' : 'rejected' }
    default:
      return { kind: 'server' }
  }
}
