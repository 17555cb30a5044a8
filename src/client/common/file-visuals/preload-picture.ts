/** The pictures on both sides of the current one, and the previous pair. */
const KEPT = 4
/** Oldest first. The browser only keeps a decoded picture while something references it. */
const kept = new Map<string, HTMLImageElement>()

/** Loads and decodes a picture that is likely to be opened next. The URL must be exactly the one that will be shown. */
export function preloadPicture(url: string): void {
  let image = kept.get(url)
  if (image) kept.delete(url)
  else {
    image = new Image()
    image.src = url
    // Errors are shown where the picture is.
    image.decode().catch(() => {})
  }
  kept.set(url, image)
  for (const oldest of kept.keys()) {
    if (kept.size <= KEPT) break
    kept.delete(oldest)
  }
}
