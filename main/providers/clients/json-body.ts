import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'

/** Lets `change` modify the JSON object in a request's body. Unless it reports a change, the body stays the same, byte for byte. */
export function changeJsonBody(init: RequestInit | undefined, change: (body: Record<string, unknown>) => boolean): RequestInit | undefined {
  if (typeof init?.body !== 'string') return init
  const body = jsonOf(init.body)
  return isRecord(body) && change(body) ? { ...init, body: JSON.stringify(body) } : init
}
