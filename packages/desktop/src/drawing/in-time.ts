import { setTimeout as wait } from 'node:timers/promises'

/** Rejects with "<what> took too long" when the answer does not come within the time. */
export async function inTime<Value>(answer: Promise<Value>, ms: number, what: string): Promise<Value> {
  const settled = new AbortController()
  const late = wait(ms, undefined, { signal: settled.signal }).then(() => Promise.reject(new Error(`${what} took too long`)))
  try {
    return await Promise.race([answer, late])
  } finally {
    late.catch(() => {}) // Nobody waits for it any more.
    settled.abort()
  }
}
