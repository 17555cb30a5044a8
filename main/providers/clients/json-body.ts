export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Lets `change` alter the JSON object in a request's body. The request stays as it is, byte for byte, unless that says it did. */
export function changeJsonBody(init: RequestInit | undefined, change: (body: Record<string, unknown>) => boolean): RequestInit | undefined {
  if (typeof init?.body !== 'string') return init
  let body: unknown
  try {
    body = JSON.parse(init.body)
  } catch {
    return init
  }
  return isRecord(body) && change(body) ? { ...init, body: JSON.stringify(body) } : init
}
