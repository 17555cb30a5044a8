import type { OwnWindow } from '../app-window.ts'
import type { Session } from '../pipe.ts'
import type { WindowsRoom } from '../windows.ts'
import type { HeldGuest } from './held-guest.ts'
import { isAgents } from './keyboard.ts'

/**
 * A page that is made to believe that it has the focus can't tell when it loses it. It then counts as focused until this long after the
 * person's last action.
 */
const ACTING_MS = 30_000

/** Follows whether the keyboard is in the page. */
export function followFocus(one: HeldGuest, window: OwnWindow, windows: WindowsRoom, changed: (hasFocus: boolean) => void) {
  const { parts, pretending } = one
  /** The frame that was the last to report that it has the focus. */
  let latest: string | undefined
  let acting: NodeJS.Timeout | undefined

  function move(hasFocus: boolean) {
    clearTimeout(acting)
    windows.focusMoved(window, one.targetId, hasFocus)
    if (!hasFocus || !isAgents(one, window)) changed(hasFocus)
  }
  const isThere = (frame: string) => parts.values().some(({ worlds }) => worlds.values().some((one) => one === frame))

  return {
    /** What a frame of the page reports. */
    told(hasFocus: boolean, frame: string) {
      // When the focus moves to a frame of another site, the news of the frame that lost it may come later.
      const isLate = !hasFocus && latest !== undefined && latest !== frame && isThere(latest)
      if (hasFocus) latest = frame
      if (!pretending.size && !isLate) move(hasFocus)
    },
    acted() {
      if (!pretending.size) return
      move(true)
      acting = setTimeout(move, ACTING_MS, false).unref()
    },
    /** Something else in the app has taken the focus. */
    lost: () => {
      latest = undefined
      clearTimeout(acting)
      changed(false)
    },
    pretend(session: Session, isPretending: boolean) {
      if (isPretending) pretending.add(session)
      else pretending.delete(session)
    },
  }
}
