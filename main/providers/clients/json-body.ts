import { isRecord } from '@tesselwick/shared/is-record.ts'

/** What a text holds as JSON; nothing where it is none. */
export function readJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    // Whoever asks knows what that means there.
    return undefined
  }
}

/** Lets `change` alter the JSON object in a request's body. The request stays as it is, byte for byte, unless that says it did. */
export function changeJsonBody(init: RequestInit | undefined, change: (body: Record<string, unknown>) => boolean): RequestInit | undefined {
  if (typeof init?.body !== 'string') return init
  const body = readJson(init.body)
  return isRecord(body) && change(body) ? { ...init, body: JSON.stringify(body) } : init
}
