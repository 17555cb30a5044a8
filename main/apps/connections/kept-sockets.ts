const CLOSED = new Set<unknown>(['ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET'])

/**
 * Whether a request met a connection that had ended. One that was kept from an earlier request may have, unnoticed while the computer was
 * busy: what may be asked twice is then asked again.
 */
export function metClosedSocket(error: unknown): boolean {
  const cause = error instanceof Error ? error.cause : undefined
  return cause instanceof Error && 'code' in cause && CLOSED.has(cause.code)
}
