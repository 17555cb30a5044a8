import { hash } from 'node:crypto'
import type { Prompt, PromptMessage } from '../session/prompt.ts'

type ProviderOptions = NonNullable<PromptMessage['providerOptions']>

/** Marks a message that applies only to the request that contains it. Other providers ignore the mark. */
export const TRANSIENT: ProviderOptions = { 'claude-account': { transient: true } }

/** The part of a request from which a step is planned: the messages after the leading system messages. */
export type RequestView = {
  /** The messages that remain part of the conversation. */
  kept: readonly PromptMessage[]
  keptPrints: readonly string[]
  /** The messages marked `TRANSIENT`. */
  transient: readonly PromptMessage[]
}

export function requestView(rest: Prompt): RequestView {
  const kept = rest.filter((message) => !isTransient(message))
  return { kept, keptPrints: kept.map(fingerprintOf), transient: rest.filter(isTransient) }
}

const isTransient = ({ providerOptions }: PromptMessage) => providerOptions?.['claude-account']?.transient === true

/** Whether a message belongs to the user's side. */
export function isSaid({ role }: PromptMessage): boolean {
  return role === 'user' || role === 'system'
}

/**
 * Equal for two messages with the same content, whatever other data providers get with them: the positions of cache markers change from
 * request to request.
 */
export function fingerprintOf({ content, role }: PromptMessage): string {
  return hash('sha256', JSON.stringify([role, withoutOptions(content)]), 'base64url')
}

function withoutOptions(value: unknown): unknown {
  if (value instanceof Uint8Array) return samplesOf(value)
  if (Array.isArray(value)) return value.map(withoutOptions)
  if (typeof value !== 'object' || value === null || value instanceof URL) return value
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, each]: [string, unknown]) => {
      if (key === 'providerOptions') return []
      return [[key, key === 'data' && typeof each === 'string' ? samplesOf(each) : withoutOptions(each)]]
    }),
  )
}

const SAMPLES = 512
const SAMPLE_LENGTH = 128

/**
 * Identifies a file's data by its length and samples from all parts of it. Every request contains the pictures again, and reading them
 * completely each time would block the app.
 */
function samplesOf(data: Uint8Array | string): string {
  const step = Math.max(SAMPLE_LENGTH, Math.floor(data.length / SAMPLES))
  const samples = [String(data.length), sampleAt(data, Math.max(0, data.length - SAMPLE_LENGTH))]
  for (let at = 0; at < data.length; at += step) samples.push(sampleAt(data, at))
  return samples.join(' ')
}

function sampleAt(data: Uint8Array | string, at: number): string {
  const sample = data.slice(at, at + SAMPLE_LENGTH)
  return typeof sample === 'string' ? sample : Buffer.from(sample).toString('base64')
}
