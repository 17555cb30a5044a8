// A page is drawn while an agent writes it. Only what was added to its source is sent to the frame, like a page that a browser is still
// loading.

/** In a comment, this word asks for the page skill's typefaces, styles and script. */
export const DIRECTION = 'tesselwick-page'
/** After this many characters, the top of any page has been written. */
export const SETTLE_BY = 2000

/** What has been written into a frame's document. */
export type PageFeed = {
  written?: string
  closed?: boolean
  /** Where the foundation was inserted. False for a page without one, undefined until that is known. */
  foundationAt?: number | false
}
type FeedStep = {
  open: boolean
  /** In order. `null` stands for the foundation. */
  pieces: (string | null)[]
  close: boolean
  feed: PageFeed
}

/** Returns what to send to the frame for the current source. Once a call is over, `told` is undefined, and what was written stays. */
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

/** Where to insert the foundation into a source. Returns false if it isn't wanted, and undefined if too little is written to tell. */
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
