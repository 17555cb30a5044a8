import { useCallback, useLayoutEffect, useRef } from 'react'
import type { RowElements } from './row-elements.ts'

/** Returns a function that focuses a row at once, or as soon as it is rendered. Only the latest requested row gets the focus. */
export function useFocusWhenDrawn(
  rowElements: RowElements,
  { enabled, preventScroll }: { enabled: boolean; preventScroll: boolean },
): (path: string) => void {
  const waiting = useRef<string | null>(null)
  useLayoutEffect(
    () =>
      rowElements.listen({
        onDrawn: (path, element) => {
          if (waiting.current !== path) return
          waiting.current = null
          element.focus({ preventScroll })
        },
      }),
    [preventScroll, rowElements],
  )
  return useCallback(
    (path) => {
      const element = enabled ? rowElements.get(path) : undefined
      waiting.current = enabled && !element ? path : null
      element?.focus({ preventScroll })
    },
    [enabled, preventScroll, rowElements],
  )
}
