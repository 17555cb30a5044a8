import { Plugin, type EditorState } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { $prose } from '@milkdown/kit/utils'
import { useCallback, useSyncExternalStore } from 'react'

const followers = new WeakMap<EditorView, Set<() => void>>()

/** Tells what React draws around an editor of each new state, and of the keyboard coming and going. */
export const followedEditor = $prose(
  () =>
    new Plugin({
      view(view) {
        const all = new Set<() => void>()
        followers.set(view, all)
        const tell = () => all.forEach((follower) => follower())
        // Only then is it known where the keyboard went.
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

/** Calls `tell` after each change of an editor's state, and when the keyboard comes or goes. Answers how to stop. */
export function followEditor(view: EditorView, tell: () => void): () => void {
  followers.get(view)?.add(tell)
  return () => void followers.get(view)?.delete(tell)
}

/**
 * What `read` makes of an editor's state, kept current. It must answer the same value while nothing changed for it, and not change
 * with each letter: React looks through the whole text whenever it draws something while that is written in.
 */
export function useEditorState<T>(view: EditorView, read: (state: EditorState, view: EditorView) => T): T {
  const follow = useCallback((tell: () => void) => followEditor(view, tell), [view])
  return useSyncExternalStore(follow, () => read(view.state, view))
}
