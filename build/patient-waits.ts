import { vi } from 'vitest'

/** Eight cores full of tests make a second short. A wait that succeeds takes no longer for it. */
const PATIENCE_MS = 10_000

const { waitFor } = vi
/** `vi.waitFor` gives up after a second, and has no setting as `expect.poll` has. */
vi.waitFor = (work, options) =>
  waitFor(work, typeof options === 'number' ? options : { ...options, timeout: options?.timeout ?? PATIENCE_MS })
