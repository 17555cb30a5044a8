import type { RefCallback } from 'react'

/**
 * The elements of the rendered rows, by path. Each row sets `ref={rowElements.refOf(path)}`. Rows far out of view aren't rendered, so the
 * listing must know when a row appears or disappears, to keep the focus.
 */
export class RowElements extends Map<string, HTMLElement> {
  readonly #refs = new Map<string, RefCallback<HTMLElement>>()
  readonly #listeners = new Set<RowListener>()

  /** Returns the same function for the same path, so that React doesn't detach the element on every render. */
  refOf(path: string): RefCallback<HTMLElement> {
    const known = this.#refs.get(path)
    if (known) return known
    const ref: RefCallback<HTMLElement> = (element) => {
      if (!element) return undefined
      this.set(path, element)
      for (const { onDrawn } of this.#listeners) onDrawn?.(path, element)
      return () => {
        // When a row moves elsewhere in the page, its new element may be mounted before the old one is removed.
        if (this.get(path) === element) {
          this.delete(path)
          this.#refs.delete(path)
        }
        for (const { onGoing } of this.#listeners) onGoing?.(path, element)
      }
    }
    this.#refs.set(path, ref)
    return ref
  }

  listen(listener: RowListener): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }
}

type RowListener = {
  onDrawn?: (path: string, element: HTMLElement) => void
  /** Called while the element is still in the page. */
  onGoing?: (path: string, element: HTMLElement) => void
}
