import { useEffect } from 'react'
import { isMacOS } from '../../../shared/os-conventions.ts'
import { letterOf } from '../../../shared/accelerators.ts'

type CopyShortcut = {
  /** Whether anything is selected. The window's menus check this before they offer to copy. */
  canCopy: () => boolean
  container?: Element | null
  /** Returns whether there was anything to copy. If not, the page's own copy runs. */
  onCopy: () => boolean
}

/**
 * Makes the copy shortcut and the window's menus work in a viewer whose selection the page can't see. Only the viewer that has the focus
 * handles them, since a file may be open twice.
 */
export function useCopyShortcut({ canCopy, container, onCopy }: CopyShortcut): void {
  useEffect(() => {
    if (!container) return undefined
    const left = new AbortController()
    const { signal } = left
    const copy = (event: Event) => {
      if (container.contains(document.activeElement) && onCopy()) event.preventDefault()
    }
    const onKeyDown = (event: KeyboardEvent) => {
      const isCommand = isMacOS() ? event.metaKey : event.ctrlKey
      if (letterOf(event) === 'c' && !event.shiftKey && isCommand) copy(event)
    }
    const allow = (event: Event) => {
      if (container.contains(document.activeElement) && canCopy()) event.preventDefault()
    }
    document.addEventListener('keydown', onKeyDown, { signal })
    document.addEventListener('beforecopy', allow, { signal })
    document.addEventListener('copy', copy, { signal })
    return () => left.abort()
  }, [canCopy, container, onCopy])
}
