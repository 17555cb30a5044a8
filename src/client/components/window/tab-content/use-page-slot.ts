import { useMemo } from 'react'
import { useTabSurface } from '../tab-surface.ts'

/** Says where the window is to draw the tab's live page, while the caller is drawn. Without a place for it nothing is said. */
export function usePageSlot(host: Element | null, chrome: unknown, isShown: boolean): void {
  useTabSurface(
    'slot',
    useMemo(() => (host ? { chrome, host, isShown } : null), [chrome, host, isShown]),
  )
}
