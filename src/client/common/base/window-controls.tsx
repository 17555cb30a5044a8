import { useAtomValue } from 'jotai'
import { forceWindowControlsAtom } from './force-window-controls.ts'
import { cn } from '../../kit/tools/cn.ts'

/**
 * Space for the window's buttons at the right end of its bar. If the page covers the whole window, the browser draws the buttons there or at
 * the left, always in their own size. Otherwise the system draws them above the page.
 */
export const WindowControls = () => (
  <div
    aria-hidden
    className={cn('flex-none', !useAtomValue(forceWindowControlsAtom) && 'hidden [@media(display-mode:unframed)]:block')}
    style={{ width: 'calc(var(--buttons-right, 6.5rem) / var(--app-zoom, 1))' }}
  />
)
