/*
 * Sends one complete recording to the platform and turns the outcome into a `Transcript`, so that
 * callers check `ok` and need no catch. It first looks for a token, then waits for a place among
 * the hosted requests, and only then posts the audio. The place is held until the answer has been
 * read.
 */
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { z } from 'zod'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { readText } from '../../base/files/read-text.ts'
import { platformServices } from '../services.ts'
import { getPlatformApiHeaders } from '../headers.ts'
import { RPC_LINK } from '../platform-fetch.ts'
import { hasToken } from '../session/session-store.ts'
import { dictationFailureOf, type DictationFailure } from './dictation-failure.ts'

const TRANSCRIBE_TIMEOUT_MS = 120_000
const MAX_ANSWER_BYTES = 1024 * 1024
export const DICTATION_SURFACE_HEADER = 'x-tesselwick-dictation-surface'
const TranscriptSchema = z.object({ text: z.string() })

export type Dictation = {
  language?: string
  signal?: AbortSignal
  /** Where the person speaks into, such as "composer". */ surface: string
}
export type Transcript = { ok: true; text: string } | { ok: false; failure: DictationFailure }

const failed = (kind: DictationFailure['kind']): Transcript => ({ ok: false, failure: { kind } })

/** Reserves a request to the platform, ahead of agents' requests. All dictation shares one key. Rejects when the signal aborts. */
export const dictationPlace = async (signal: AbortSignal | undefined) =>
  getWorkspaceConfig().hostedLimiter?.acquire({ key: 'dictation', lane: 'priority', signal })

/** Transcribes a complete recording. Never throws. */
export async function transcribeDictation({ audio, language, signal, surface }: Dictation & { audio: Blob }): Promise<Transcript> {
  if (!hasToken()) return failed('signed-out')
  let release: (() => void) | undefined
  try {
    release = await dictationPlace(signal)
  } catch {
    return failed('canceled')
  }
  try {
    // The time starts after the place is reserved, so waiting for other requests doesn't use it
    // up.
    const timeout = AbortSignal.timeout(TRANSCRIBE_TIMEOUT_MS)
    const query = language ? `?${new URLSearchParams({ language })}` : ''
    const answer = await RPC_LINK.fetch(`${platformServices().apiBaseUrl()}/dictation${query}`, {
      method: 'POST',
      headers: { ...getPlatformApiHeaders(), 'content-type': audio.type || 'audio/webm', [DICTATION_SURFACE_HEADER]: surface },
      body: await audio.arrayBuffer(),
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
    })
    // A body that can't be read counts as empty, so that `dictationFailureOf` still gets the
    // status of a failed answer.
    const body = await readText(answer, MAX_ANSWER_BYTES).catch(() => '')
    // The catch above also swallows an abort during reading, which would otherwise be reported as
    // a failure of the platform.
    if (signal?.aborted) return failed('canceled')
    if (!answer.ok) return { ok: false, failure: dictationFailureOf(answer.status, body) }
    const { data } = TranscriptSchema.safeParse(jsonOf(body))
    // Tests the parsed object, not its text: a recording without words gives `text: ''` and is
    // still a success.
    return data ? { ok: true, text: data.text } : failed('server')
  } catch {
    // The timeout aborts the combined signal but not `signal` itself, so a request that takes too
    // long ends here as "connection".
    return failed(signal?.aborted ? 'canceled' : 'connection')
  } finally {
    release?.()
  }
}
