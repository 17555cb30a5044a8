import type { WindowButtons } from '@tesselwick/desktop/types/windows.ts'
import type { Api } from '../src/shared/bridge.ts'
import { firstInboxWidth } from '../src/shared/inbox-column.ts'
import { ZOOM_KEY } from '../src/shared/kept-files.ts'
import { clampZoom } from '../src/shared/zoom.ts'

/**
 * Gives the page's root what its first frame needs: the person's theme, the zoom, and the inbox of the placeholder frame that stands in the
 * page until the interface is there. Only windows of the app have that frame.
 */
export function prepareFirstFrame(
  root: HTMLElement,
  { initialPreferences, initialSetupState, isUpgrading, keptState, platform, windowType }: Api,
): void {
  const theme = initialPreferences?.theme ?? 'system'
  const isDark = theme === 'system' ? matchMedia('(prefers-color-scheme: dark)').matches : theme === 'dark'
  root.classList.add(isDark ? 'dark' : 'light')
  if (windowType !== 'app' || isUpgrading || (initialSetupState && (initialSetupState.step || !initialSetupState.facts.hasWorkspace)))
    return
  root.dataset.firstFrame = platform
  const kept = keptState.initial
  const zoom = clampZoom(kept.view?.[ZOOM_KEY])
  root.style.setProperty('--first-zoom', String(zoom))
  root.style.setProperty('--first-inbox', `${firstInboxWidth(kept, { width: innerWidth, zoom })}px`)
}

/** The languages of browsers that run from right to left. Their windows are mirrored. */
const FROM_RIGHT = /^(?:ar|fa|he|ur)\b/

/** Leaves room in the window's bar on the sides where the browser draws its buttons. */
export function leaveRoomForButtons(root: HTMLElement, { start, end }: WindowButtons): void {
  const isMirrored = FROM_RIGHT.test(Intl.DateTimeFormat().resolvedOptions().locale)
  const room = (isThere: boolean) => (isThere ? '6.5rem' : '0rem')
  root.style.setProperty('--buttons-left', room(isMirrored ? end : start))
  root.style.setProperty('--buttons-right', room(isMirrored ? start : end))
}
