import { vi } from 'vitest'

/** With eight cores full of tests, a second is too short. A wait that succeeds takes no longer because of this limit. */
const PATIENCE_MS = 30_000

const { waitFor } = vi
/** `vi.waitFor` gives up after a second, and unlike `expect.poll` has no setting for that. */
vi.waitFor = (work, options) => {
  const { timeout = 0, ...rest } = typeof options === 'number' ? { timeout: options } : (options ?? {})
  return waitFor(work, { ...rest, timeout: Math.max(timeout, PATIENCE_MS) })
}
