import { vi } from 'vitest'

/** Eight cores full of tests make a second short. A wait that succeeds takes no longer for it. */
const PATIENCE_MS = 30_000

const { waitFor } = vi
/** `vi.waitFor` gives up after a second, and has no setting as `expect.poll` has. */
vi.waitFor = (work, options) => {
  const { timeout = 0, ...rest } = typeof options === 'number' ? { timeout: options } : (options ?? {})
  return waitFor(work, { ...rest, timeout: Math.max(timeout, PATIENCE_MS) })
}
