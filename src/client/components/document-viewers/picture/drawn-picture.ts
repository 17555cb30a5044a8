import { useLayoutEffect } from 'react'

/** The picture that a viewer drew last. It outlives its viewer for the moment in which the next one takes its place. */
class DrawnPicture {
  readonly src: string
  /** Whether the viewer that drew it is still up. */
  isMounted = true
  #letGo: ReturnType<typeof setTimeout> | undefined

  constructor(src: string) {
    this.src = src
  }
  /** For a viewer that shows it until its own picture is ready. */
  keep(): void {
    clearTimeout(this.#letGo)
    this.#letGo = undefined
  }
  /** A viewer that shows `src`, or held this picture, goes. */
  release(src: string): void {
    if (src === this.src) this.isMounted = false
    if (this.isMounted || this.#letGo !== undefined) return
    this.#letGo = setTimeout(() => {
      if (drawnPicture === this) drawnPicture = undefined
    })
  }
}

let drawnPicture: DrawnPicture | undefined

/** Records the caller's picture once it is drawn, for the viewer that takes the caller's place. */
export function useDrawnPicture(src: string | undefined, isDrawn: boolean): void {
  useLayoutEffect(() => {
    if (!isDrawn || !src) return undefined
    const drawn = new DrawnPicture(src)
    drawnPicture = drawn
    return () => drawn.release(src)
  }, [isDrawn, src])
}

/** The ref of an image that shows the picture of the viewer whose place the caller has taken, if there was one. */
export function holdPictureBefore(image: HTMLImageElement | null): (() => void) | undefined {
  const held = drawnPicture
  if (!image || !held || held.isMounted) return undefined
  held.keep()
  image.src = held.src
  return () => held.release('')
}
