/** The pictures on both sides of the shown one, and the pair before them. */
const KEPT = 4
/** Oldest first. The browser keeps a decoded picture only as long as somebody holds it. */
const kept = new Map<string, HTMLImageElement>()

/** Loads and decodes a picture that is likely to be opened next. The address has to be the very one that will be shown. */
export function preloadPicture(url: string): void {
  let image = kept.get(url)
  if (image) kept.delete(url)
  else {
    image = new Image()
    image.src = url
    // One that can't be decoded says so where it is shown.
    image.decode().catch(() => {})
  }
  kept.set(url, image)
  for (const oldest of kept.keys()) {
    if (kept.size <= KEPT) break
    kept.delete(oldest)
  }
}
