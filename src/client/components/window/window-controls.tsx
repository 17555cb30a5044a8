import { useAtomValue } from 'jotai'
import { forceWindowControlsAtom } from '../../atoms/force-window-controls.ts'
import { cn } from '../../lib/cn.ts'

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
