const CLOSED = new Set<unknown>(['ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET'])

/**
 * Whether a request failed because its connection had already closed. A connection kept from an earlier request may have closed unnoticed
 * while the computer was busy. Requests that are safe to repeat are then sent again.
 */
export function metClosedSocket(error: unknown): boolean {
  const cause = error instanceof Error ? error.cause : undefined
  return cause instanceof Error && 'code' in cause && CLOSED.has(cause.code)
}
