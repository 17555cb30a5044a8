/**
 * Handles one step of following a redirect: finds the address that an answer points to, then
 * builds the request to send there.
 */
export type Sent = { url: URL; method: string; headers: Headers; body?: BodyInit }

/** Where an answer redirects to, if anywhere. */
export function redirectOf({ headers, status }: Response, from: URL): URL | undefined {
  const location = [301, 302, 303, 307, 308].includes(status) ? headers.get('location') : null
  return location === null ? undefined : (URL.parse(location, from) ?? undefined)
}

export const isRead = (method: string) => method === 'GET' || method === 'HEAD'

/** The request that browsers send after a redirect. */
export function redirected({ body, headers, method }: Sent, status: number, url: URL): Sent {
  // A 303 turns all but GET and HEAD into GET, a 301 or 302 only POST; 307 and 308 repeat method
  // and body.
  const turnsToGet = status === 303 ? !isRead(method) : method === 'POST' && status < 303
  if (!turnsToGet) return { url, method, headers, ...(body !== undefined && { body }) }
  const left = new Headers(headers)
  left.delete('content-type')
  return { url, method: 'GET', headers: left }
}
