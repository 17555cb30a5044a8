import { useMemo } from 'react'
import { useTabSurface } from './tab-surface.ts'

/** Says where the window should draw the tab's live page while the caller is mounted. Without a `host`, says nothing. */
export function usePageSlot(host: Element | null, chrome: unknown, isShown: boolean): void {
  useTabSurface(
    'slot',
    useMemo(() => (host ? { chrome, host, isShown } : null), [chrome, host, isShown]),
  )
}
