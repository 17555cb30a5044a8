// A page is drawn while an agent writes it. Its source grows, and only what was added goes to the frame, as to a browser
// that a page is still arriving at.

/** With it, inside a comment, a page asks for the page skill's typefaces, styles and script. */
export const DIRECTION = 'tesselwick-page'
/** By then the top of a page is written, whatever it holds. */
export const SETTLE_BY = 2000

/** What one frame's document was fed. */
export type PageFeed = {
  written?: string
  closed?: boolean
  /** Where the foundation went; false for a page that takes none, nothing while that is open. */
  foundationAt?: number | false
}
type FeedStep = {
  open: boolean
  /** In order; null stands for the foundation. */
  pieces: (string | null)[]
  close: boolean
  feed: PageFeed
}

/** What goes to the frame next, now that the source reads as it does. A call that is over tells none: what was written stands. */
export function feedPage(feed: PageFeed, told: string | undefined, isComplete: boolean, foundation: string): FeedStep {
  const source = told ?? feed.written ?? ''
  if (feed.closed && source === feed.written) return { open: false, pieces: [], close: false, feed }
  const isAfresh = feed.written === undefined || Boolean(feed.closed) || !source.startsWith(feed.written)
  const { foundationAt: known, written = '' } = isAfresh ? {} : feed
  const foundationAt = known ?? foundationPlace(source, isComplete, foundation)
  if (foundationAt === undefined) {
    return { open: isAfresh, pieces: [], close: false, feed: isAfresh ? { written: '' } : feed }
  }
  const isPlacedNow = known === undefined && foundationAt !== false
  const pieces = isPlacedNow ? [source.slice(0, foundationAt), null, source.slice(foundationAt)] : [source.slice(written.length)]
  return {
    open: isAfresh,
    pieces: pieces.filter((piece) => piece !== ''),
    close: isComplete,
    feed: { closed: isComplete, foundationAt, written: source },
  }
}

/** Where in a source the foundation goes; false for nowhere, nothing while too little is written to tell. */
export function foundationPlace(source: string, isComplete: boolean, foundation: string): number | false | undefined {
  if (source.includes(foundation)) return false
  const head = /<head(?:\s[^>]*)?>/i.exec(source)
  const isTopWritten = isComplete || head !== null || /<body[\s>]/i.test(source) || source.length >= SETTLE_BY
  const asked = source.indexOf(DIRECTION)
  if (asked < 0 || (head && asked > head.index)) return isTopWritten ? false : undefined
  if (head) {
    const at = head.index + head[0].length
    const next = source.slice(at).trimStart()
    return !isComplete && foundation.startsWith(next) ? undefined : at
  }
  if (!isTopWritten) return undefined
  const end = source.indexOf('-->', asked)
  return end < 0 ? (isComplete ? false : undefined) : end + '-->'.length
}
