import { startOfText } from '@tesselwick/shared/cut-text.ts'

const KEYS_SHOWN = 8
const MAX_KEY_LENGTH = 40

/** A few words on a result that went to a file, so that the agent knows whether to look into it. */
export function describeWritten(body: string): string {
  let value: unknown
  try {
    value = JSON.parse(body)
  } catch {
    return `text, ${body.split('\n').length} lines`
  }
  if (Array.isArray(value)) return `JSON, an array of ${value.length}`
  if (typeof value !== 'object' || value === null) return 'JSON'
  const keys = Object.keys(value)
  const shown = keys.slice(0, KEYS_SHOWN).map((key) => JSON.stringify(startOfText(key, MAX_KEY_LENGTH)))
  const more = keys.length > KEYS_SHOWN ? ` and ${keys.length - KEYS_SHOWN} more` : ''
  return `JSON, an object with keys ${shown.join(', ')}${more}`
}
