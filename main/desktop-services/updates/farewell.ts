import { setTimeout as wait } from 'node:timers/promises'

/** How long the window's message about the restart can be read. */
const RESTART_HOLD_MS = 700
const FADE_MS = 240
const FADE_STEPS = 12
/** If the app is still running by then, the restart has failed. */
const FADE_RESTORE_MS = 10_000

export type FadingWindow = { isOpen(): boolean; setOpacity(opacity: number): void }

/** Fades out the windows of an app that restarts by itself. Returns a function that brings them back in case the app stays. */
export async function fadeOutBeforeInstall(windows: readonly FadingWindow[], platform: NodeJS.Platform = process.platform) {
  await wait(RESTART_HOLD_MS)
  if (platform === 'linux') return () => {}
  const showAt = (opacity: number) => {
    for (const window of windows) if (window.isOpen()) window.setOpacity(opacity)
  }
  for (let step = 1; step <= FADE_STEPS; step++) {
    await wait(FADE_MS / FADE_STEPS)
    showAt(1 - step / FADE_STEPS)
  }
  const timer = setTimeout(() => showAt(1), FADE_RESTORE_MS).unref()
  return () => {
    clearTimeout(timer)
    showAt(1)
  }
}
