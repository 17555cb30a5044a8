import { focusComposerWhenDrawn } from '../chat-list/keyboard-hold.ts'

/** Has the person write on in the composer of the chat that is up. */
export function focusComposerAtEnd(): void {
  focusComposerWhenDrawn(undefined, (words) => {
    if (!words.isContentEditable) return
    const selection = getSelection()
    selection?.selectAllChildren(words)
    selection?.collapseToEnd()
  })
}
