/** What a person follows; a page that opens links by itself does more. */
const PER_MINUTE = 10
/** A double click, or a browser that hands a link over twice. */
const REPEAT_MS = 2000
const REMEMBERED_MS = 60_000

/** Answers whether a link may be opened now: repeats right after it and floods are let go. */
export function createLinkGate(now: () => number = () => performance.now()): (url: string) => boolean {
  let letThrough: { at: number; url: string }[] = []
  return (url) => {
    const at = now()
    letThrough = letThrough.filter((link) => at - link.at < REMEMBERED_MS)
    if (letThrough.length >= PER_MINUTE) return false
    if (letThrough.some((link) => link.url === url && at - link.at < REPEAT_MS)) return false
    letThrough.push({ at, url })
    return true
  }
}
