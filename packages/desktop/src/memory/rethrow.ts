/** Error handler for publishers. An error in a listener fails the test, and doesn't stop the other listeners. */
export function rethrow(error: unknown): void {
  queueMicrotask(() => {
    throw error
  })
}
