import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { logger as appLogger } from '../../base/logger.ts'
import type { WindowBridge } from '../window-bridge/window-bridge.ts'

/** When a session ends, systems give an app only a few seconds in total. */
export const FINISH_BEFORE_LEAVING_MS = 2000
/** How much longer busy windows may take once everything else is safe. */
export const FINISH_LATE_MS = 10_000

let leavings = 0

type Leaving = { bridge: Pick<WindowBridge, 'finish'>; deadlineMs?: number; logger?: Pick<Logger, 'warn'> }

/**
 * Lets every window finish what it postponed, such as a deletion that can still be undone, or words that aren't in their draft yet. This is
 * their last chance. Settles when all have answered, or at the deadline. The returned `rest` settles once the late ones have answered too.
 */
export async function finishBeforeLeaving(windows: readonly AppWindow[], leaving: Leaving): Promise<{ rest?: Promise<unknown> }> {
  const { bridge, deadlineMs = FINISH_BEFORE_LEAVING_MS, logger = appLogger } = leaving
  const token = `leaving-${++leavings}`
  const unfinished = new Set(windows.filter((window) => window.isOpen()))
  if (!unfinished.size) return {}
  const finished = Array.from(unfinished, async (window) => {
    await bridge.finish(window, token)
    unfinished.delete(window)
  })
  const rest = Promise.allSettled(finished)
  await withinTimeout(rest, deadlineMs)
  if (unfinished.size) logger.warn(`Quit went on without ${unfinished.size} window(s) finishing what they put off`)
  return { rest }
}
