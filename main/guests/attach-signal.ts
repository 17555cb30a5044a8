/** Settles once: when the page's first load has settled, or when its entry was destroyed before that. */
export type AttachSignal = {
  readonly promise: Promise<void>
  readonly settled: boolean
  resolve(): void
  reject(error: Error): void
}

export function createAttachSignal(): AttachSignal {
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  // Often nobody waits.
  promise.catch(() => {})
  let settled = false
  return {
    promise,
    get settled() {
      return settled
    },
    resolve() {
      settled = true
      resolve()
    },
    reject(error) {
      settled = true
      reject(error)
    },
  }
}
