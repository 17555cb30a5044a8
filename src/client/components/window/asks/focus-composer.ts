import { focusComposerWhenDrawn } from '../chat-list/keyboard-hold.ts'

/** Has the person write on in a conversation's composer: in its small window where it has one, else in what is up. */
export function focusComposerAtEnd(group?: string): void {
  const small = `[data-compose-window="${group}"]`
  const onFocused = (words: HTMLElement) => {
    if (!words.isContentEditable) return
    const selection = getSelection()
    selection?.selectAllChildren(words)
    selection?.collapseToEnd()
  }
  focusComposerWhenDrawn({ onFocused, ...(document.querySelector(small) && { screen: small }) })
}
