/** Waits for work of others, which goes on when the signal ends the wait. */
export async function untilAborted<Answer>(work: Promise<Answer>, signal: AbortSignal | null | undefined): Promise<Answer> {
  if (!signal) return work
  const { promise: aborted, reject } = Promise.withResolvers<never>()
  const onAbort = () => {
    const reason: unknown = signal.reason
    reject(reason instanceof Error ? reason : new Error('The request was canceled.', { cause: reason }))
  }
  signal.addEventListener('abort', onAbort, { once: true })
  if (signal.aborted) onAbort()
  try {
    return await Promise.race([work, aborted])
  } finally {
    signal.removeEventListener('abort', onAbort)
  }
}
