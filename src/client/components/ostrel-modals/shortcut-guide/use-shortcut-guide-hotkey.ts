/*
 * Listens for one key on the whole window and opens the shortcut guide by writing to its atom. The
 * listener lives as long as the component that uses the hook, and is replaced only if the store
 * changes.
 */
import { useStore } from 'jotai'
import { useEffect } from 'react'
import { SHORTCUT_GUIDE } from '../../../../shared/shortcuts.ts'
import { shortcutGuideModalAtom } from '../../../atoms/shortcut-guide-modal.ts'
import { isTypingTarget } from '../../../lib/is-typing-target.ts'
import { isWindowHeld } from '../../window/commands/held-by-modal.ts'

/** Opens the guide at its own key, unless someone types it or works in a dialog. */
export function useShortcutGuideHotkey(): void {
  const store = useStore()
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // Shift is not ruled out, because `event.key` already reflects it. A press that another
      // handler has prevented is left to that handler.
      if (event.key !== SHORTCUT_GUIDE.accelerator || event.altKey || event.ctrlKey || event.metaKey || event.defaultPrevented) return
      if (isTypingTarget(event.target) || isWindowHeld(store)) return
      event.preventDefault()
      store.set(shortcutGuideModalAtom, { isOpen: true })
    }
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [store])
}
