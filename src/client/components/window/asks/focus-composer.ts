import { getDefaultStore } from 'jotai'
import { focusComposerWhenDrawn } from '../chat-list/keyboard-hold.ts'
import { composeGroupsAtom } from '../compose-windows/compose-state.ts'

/** Has the person write on in a conversation's composer: in its small window where it has one, else in what is up. */
export function focusComposerAtEnd(group?: string): void {
  const isSmall = group !== undefined && getDefaultStore().get(composeGroupsAtom).has(group)
  const onFocused = (words: HTMLElement) => {
    if (!words.isContentEditable) return
    const selection = getSelection()
    selection?.selectAllChildren(words)
    selection?.collapseToEnd()
  }
  focusComposerWhenDrawn({ onFocused, ...(isSmall && { screen: `[data-compose-window="${group}"]` }) })
}
