import { keepLatest } from '../../../shared/keep-latest.ts'

/** The pictures on both sides of the current one, and the previous pair. */
const KEPT = 4
/** Oldest first. The browser only keeps a decoded picture while something references it. */
const kept = new Map<string, HTMLImageElement>()

/** Loads and decodes a picture that is likely to be opened next. The URL must be exactly the one that will be shown. */
export function preloadPicture(url: string): void {
  let image = kept.get(url)
  if (!image) {
    image = new Image()
    image.src = url
    // Errors are shown where the picture is.
    image.decode().catch(() => {})
  }
  keepLatest(kept, url, image, KEPT)
}
