import { getDefaultStore } from 'jotai'
import { focusComposerWhenDrawn, holdForComposer } from '../../kit/keyboard-focus/keyboard-hold.ts'
import { composeGroupsAtom } from '../tabs/compose-state.ts'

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
  focusComposerWhenDrawn({ onFocused, ...(isSmall && { screen: `[data-compose-window="${group}"]` }) })
}
