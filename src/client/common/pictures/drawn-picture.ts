import { useLayoutEffect } from 'react'

/** The picture that a viewer drew last. It outlives that viewer briefly, so that the next one can show it in the meantime. */
class DrawnPicture {
  readonly src: string
  isMounted = true
  #letGo: ReturnType<typeof setTimeout> | undefined

  constructor(src: string) {
    this.src = src
  }
  /** Called by a viewer that shows this picture until its own is ready. */
  keep(): void {
    clearTimeout(this.#letGo)
    this.#letGo = undefined
  }
  /** Called when a viewer that drew `src`, or that borrowed this picture, unmounts. */
  release(src: string): void {
    if (src === this.src) this.isMounted = false
    if (this.isMounted || this.#letGo !== undefined) return
    this.#letGo = setTimeout(() => {
      if (drawnPicture === this) drawnPicture = undefined
    })
  }
}

let drawnPicture: DrawnPicture | undefined

/** Records the caller's picture once it is drawn, for the viewer that replaces the caller. */
export function useDrawnPicture(src: string | undefined, isDrawn: boolean): void {
  useLayoutEffect(() => {
    if (!isDrawn || !src) return undefined
    const drawn = new DrawnPicture(src)
    drawnPicture = drawn
    return () => drawn.release(src)
  }, [isDrawn, src])
}

/** The ref for an image that shows the picture of the viewer that the caller has replaced, if there was one. */
export function holdPictureBefore(image: HTMLImageElement | null): (() => void) | undefined {
  const held = drawnPicture
  if (!image || !held || held.isMounted) return undefined
  held.keep()
  image.src = held.src
  return () => held.release('')
}
