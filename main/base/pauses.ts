import { setImmediate } from 'node:timers/promises'

/** How long the main thread is kept at a time. */
const SLICE_MS = 8

/** Work that may take long awaits this between its pieces: whenever the thread was kept long enough, all else that waits runs first. */
export type Pause = () => Promise<void> | undefined

export function createPause(): Pause {
  let began = performance.now()
  const letOthersRun = async () => {
    await setImmediate()
    began = performance.now()
  }
  return () => (performance.now() - began < SLICE_MS ? undefined : letOthersRun())
}
