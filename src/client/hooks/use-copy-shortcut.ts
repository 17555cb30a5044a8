import { useEffect } from 'react'
import { isMacOS } from '../../shared/os-conventions.ts'

type CopyShortcut = {
  /** Whether anything is selected: the window's menus ask before they offer to copy it. */
  canCopy: () => boolean
  container?: Element | null
  /** Answers whether there was anything to copy; if not, the page's own copy runs. */
  onCopy: () => boolean
}

/**
 * Gives copying, by its chord and by the window's menus, to a viewer whose selection the page cannot see. Only the viewer that holds the
 * focus takes it, since a file may be shown twice.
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
      if (event.key === 'c' && !event.shiftKey && isCommand) copy(event)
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
