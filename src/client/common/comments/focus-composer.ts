import { getDefaultStore } from 'jotai'
import { focusComposerWhenDrawn, holdForComposer } from '../../kit/keyboard-focus/keyboard-hold.ts'
import { composeGroupsAtom } from '../tabs/compose-state.ts'

/** How many frames to wait for a small window. It may first have to load its chat, and gets the focus from nobody else. */
const SMALL_WINDOW_FRAMES = 600

/**
 * Focuses a conversation's composer, with the caret at the end. Uses the conversation's small window if it has one, otherwise the screen in
 * front. What the person types until then goes there too.
 */
export function focusComposerAtEnd(group?: string): void {
  const isSmall = group !== undefined && getDefaultStore().get(composeGroupsAtom).has(group)
  const onFocused = (words: HTMLElement) => {
    if (!words.isContentEditable) return
    const selection = getSelection()
    selection?.selectAllChildren(words)
    selection?.collapseToEnd()
  }
  holdForComposer()
  if (!isSmall) return focusComposerWhenDrawn({ onFocused })
  // Whoever clicks elsewhere meanwhile stays there.
  const gone = new AbortController()
  addEventListener('pointerdown', () => gone.abort(), { capture: true, once: true, signal: gone.signal })
  focusComposerWhenDrawn({
    framesLeft: SMALL_WINDOW_FRAMES,
    onFocused,
    screen: `[data-compose-window="${group}"]`,
    signal: gone.signal,
  })
}
