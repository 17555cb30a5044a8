import type { FailureRecord } from './build-once.ts'

const CANCELLED: FailureRecord = { exitCode: 1, output: "Setting up the skill's packages was cancelled.\n" }

/** Waits for work that others wait for as well. An abort ends only this wait, with what `told` makes of the failure. */
export async function untilAborted<Answer, Told>(
  work: Promise<Answer>,
  signal: AbortSignal | undefined,
  told: (cancelled: FailureRecord) => Told,
): Promise<Answer | Told> {
  if (!signal) return work
  const { promise: aborted, resolve } = Promise.withResolvers<Told>()
  const onAbort = () => resolve(told(CANCELLED))
  signal.addEventListener('abort', onAbort, { once: true })
  if (signal.aborted) onAbort()
  try {
    return await Promise.race([aborted, work])
  } finally {
    signal.removeEventListener('abort', onAbort)
  }
}
