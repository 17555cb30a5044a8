import { Plugin, type EditorState } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { useCallback, useSyncExternalStore } from 'react'

const followers = new WeakMap<EditorView, Set<() => void>>()

/** Notifies the React components around an editor of each new state, and when the editor gains or loses the focus. */
export const followedEditor = $prose(
  () =>
    new Plugin({
      view(view) {
        const all = new Set<() => void>()
        followers.set(view, all)
        const tell = () => all.forEach((follower) => follower())
        // The newly focused element is only known after the event.
        const onFocus = () => setTimeout(tell)
        for (const type of ['focus', 'blur']) view.dom.addEventListener(type, onFocus)
        return {
          update: tell,
          destroy() {
            for (const type of ['focus', 'blur']) view.dom.removeEventListener(type, onFocus)
          },
        }
      },
    }),
)

/** Calls `tell` after each change of an editor's state, and when the editor gains or loses the focus. Returns a function that stops it. */
export function followEditor(view: EditorView, tell: () => void): () => void {
  followers.get(view)?.add(tell)
  return () => void followers.get(view)?.delete(tell)
}

/**
 * The current result of `read` for an editor's state. `read` must return the same value until something relevant changes, and must not
 * change with every letter. A React render while typing makes React check the whole text.
 */
export function useEditorState<T>(view: EditorView, read: (state: EditorState, view: EditorView) => T): T {
  const follow = useCallback((tell: () => void) => followEditor(view, tell), [view])
  return useSyncExternalStore(follow, () => read(view.state, view))
}
