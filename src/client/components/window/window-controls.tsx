import { useAtomValue } from 'jotai'
import type { CSSProperties } from 'react'
import { isLinux } from '../../../shared/os-conventions.ts'
import { forceWindowControlsAtom } from '../../atoms/force-window-controls.ts'
import { cn } from '../../lib/cn.ts'
import { useBrowserFrame } from './browser-frame.ts'

/**
 * Room for the window's own buttons at the end of its bar. Where the page has the window's whole surface the browser draws them there,
 * always at their own size; elsewhere the system draws them above the page.
 */
export const WindowControls = () => (
  <div
    aria-hidden
    className={cn('flex-none', !useAtomValue(forceWindowControlsAtom) && 'hidden [@media(display-mode:unframed)]:block')}
    style={{ width: 'calc(6.5rem / var(--app-zoom, 1))' }}
  />
)

/** How far below the window's top edge, its frame included, the browser centres its buttons on Linux. */
const BUTTONS_CENTRE_PX = 14

/** Puts what stands beside the window's buttons at their height, which is above the middle of the bar. */
export function useBesideControls(): CSSProperties | undefined {
  const frame = useBrowserFrame()
  if (!isLinux() || !matchMedia('(display-mode: unframed)').matches) return undefined
  // They keep their size as the window is zoomed; what stands beside them grows, and is not to leave the window.
  return { alignSelf: 'start', height: `max(${2 * (BUTTONS_CENTRE_PX - frame)}px / var(--app-zoom, 1), 20px)` }
}
