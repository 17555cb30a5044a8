import type { RefCallback } from 'react'

/**
 * The elements of the rows that are drawn, by their paths. A row takes `ref={rowElements.refOf(path)}`. Rows far from what is on
 * screen are not drawn, so the listing hears when one comes and goes, to keep the keyboard.
 */
export class RowElements extends Map<string, HTMLElement> {
  readonly #refs = new Map<string, RefCallback<HTMLElement>>()
  readonly #listeners = new Set<RowListener>()

  /** The same function for the same path, so that drawing a row again leaves its element alone. */
  refOf(path: string): RefCallback<HTMLElement> {
    const known = this.#refs.get(path)
    if (known) return known
    const ref: RefCallback<HTMLElement> = (element) => {
      if (!element) return undefined
      this.set(path, element)
      for (const { onDrawn } of this.#listeners) onDrawn?.(path, element)
      return () => {
        // A row that moved to another place of the page may be drawn there before it goes here.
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
  /** Its element still stands in the page. */
  onGoing?: (path: string, element: HTMLElement) => void
}
