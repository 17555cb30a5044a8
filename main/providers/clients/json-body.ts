import { isRecord } from '@tesselwick/shared/is-record.ts'
import { jsonOf } from '@tesselwick/shared/json-of.ts'

/** Lets `change` alter the JSON object in a request's body. The request stays as it is, byte for byte, unless that says it did. */
export function changeJsonBody(init: RequestInit | undefined, change: (body: Record<string, unknown>) => boolean): RequestInit | undefined {
  if (typeof init?.body !== 'string') return init
  const body = jsonOf(init.body)
  return isRecord(body) && change(body) ? { ...init, body: JSON.stringify(body) } : init
}
