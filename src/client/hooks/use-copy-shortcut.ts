import { useEffect } from 'react'
import { isMacOS } from '../../shared/os-conventions.ts'

/**
 * Gives the copy chord to a viewer whose selection the page cannot see. `onCopy` answers whether there was anything to copy; if
 * not, the page's own copy runs. Only the viewer that holds the focus takes the chord, since a file may be shown twice.
 */
export function useCopyShortcut({ container, onCopy }: { container?: Element | null; onCopy: () => boolean }): void {
  useEffect(() => {
    if (!container) return
    const onKeyDown = (event: KeyboardEvent) => {
      const isCommand = isMacOS() ? event.metaKey : event.ctrlKey
      if (event.key !== 'c' || event.shiftKey || !isCommand || !container.contains(document.activeElement)) return
      if (onCopy()) event.preventDefault()
    }
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [container, onCopy])
}
