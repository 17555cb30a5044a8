import { useLayoutEffect } from 'react'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { standInFor } from '../../../../lib/guest-pool/pool.ts'
import { focusQuietly } from '../../keyboard-home/focus-quietly.ts'

/** Has what stands in a page's place take the keyboard that was the page's, by its first button. `notice` says what that is, if anything. */
export function useNoticeKeyboard(place: HTMLElement | null, targetId: BrowserTargetId, notice: unknown): void {
  useLayoutEffect(() => {
    if (!place || !notice) return undefined
    const leave = standInFor(targetId, () => {
      const shown = place.querySelector<HTMLElement>('[data-slot=page-notice]')
      const home = shown?.querySelector('button') ?? shown
      if (home) focusQuietly(home)
    })
    return () => leave(place.contains(document.activeElement))
  }, [notice, place, targetId])
}
