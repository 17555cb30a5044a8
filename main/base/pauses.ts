import { setImmediate } from 'node:timers/promises'

/** How long the main thread may be blocked at a time. */
const SLICE_MS = 8

/** Long work awaits this between its steps. If the thread has been busy for too long, everything else that is waiting runs first. */
export type Pause = () => Promise<void> | undefined

export function createPause(): Pause {
  let began = performance.now()
  const letOthersRun = async () => {
    await setImmediate()
    began = performance.now()
  }
  return () => (performance.now() - began < SLICE_MS ? undefined : letOthersRun())
}
