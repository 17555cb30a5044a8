import { useEffect, useState } from 'react'
import { recordWindowAction } from '../../../lib/window-logger.ts'
import { whenWindowSeen } from '../../../lib/window-seen.ts'
import type { ScreenAction } from './screen-action-of.ts'
import { createScreenSettler } from './screen-settler.ts'

/** What is passed on the way to somewhere else does not stay this long. */
const SETTLE_MS = 3000

/** Tells the action log of the screen in front once it has stayed there. A window that nobody looks at tells nothing. */
export function useRecordScreen(action: ScreenAction | null): void {
  const [recorder] = useState(createScreenRecorder)
  const key = JSON.stringify(action)
  useEffect(() => recorder.see(JSON.parse(key) as ScreenAction | null), [key, recorder])
  useEffect(() => recorder.stop, [recorder])
}

function createScreenRecorder() {
  let stopWaiting = () => {}
  const { see, stop } = createScreenSettler<ScreenAction>({
    delayMs: SETTLE_MS,
    onSettled(settled) {
      stopWaiting = whenWindowSeen(() => recordWindowAction(settled))
    },
  })
  return {
    stop,
    /** Answers how to take back what has not been told yet, for when the screen has gone. */
    see(action: ScreenAction | null) {
      stopWaiting = whenWindowSeen(() => see(action))
      return () => stopWaiting()
    },
  }
}
