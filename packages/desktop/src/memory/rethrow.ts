/** For publishers: a fault in a listener fails the test and holds up no other listener. */
export function rethrow(error: unknown): void {
  queueMicrotask(() => {
    throw error
  })
}
