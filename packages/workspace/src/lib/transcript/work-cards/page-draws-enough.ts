/** How much text alone makes a page worth showing: a few lines. */
const PAGE_ENOUGH_TEXT = 200

const PICTURES: ReadonlySet<string> = new Set(['canvas', 'img', 'svg', 'video'])
/** Elements whose content draws nothing. */
const SILENT: ReadonlySet<string> = new Set(['noscript', 'script', 'style', 'template', 'title'])
const TAG_NAME = /[a-z][a-z0-9-]*/iy

/**
 * Whether the part of a page that has arrived would draw enough to be shown: a picture, a heading, or some
 * lines of text. More source never takes that back. It is asked at every streamed piece, so it walks over
 * the source once and stops at the first thing that has not arrived whole.
 */
export function pageDrawsEnough(source: string): boolean {
  let letters = 0
  let wasBlank = true
  let heading: 'awaited' | 'open' | 'passed' = 'awaited'

  // Counts text as it is drawn: a run of white space as one blank, and none at either end.
  const draws = (text: string): boolean => {
    for (const word of text.split(/(\s+)/)) {
      if (!word) continue
      if (/^\s/.test(word)) wasBlank = true
      else {
        if (heading === 'open') return true
        letters += word.length + (wasBlank && letters ? 1 : 0)
        wasBlank = false
      }
      if (letters >= PAGE_ENOUGH_TEXT) return true
    }
    return false
  }

  for (let at = 0; at < source.length;) {
    const open = source.indexOf('<', at)
    if (draws(source.slice(at, open < 0 ? source.length : open))) return true
    if (open < 0 || open + 1 === source.length) return false
    const isClosing = source[open + 1] === '/'
    TAG_NAME.lastIndex = open + (isClosing ? 2 : 1)
    const name = TAG_NAME.exec(source)?.[0].toLowerCase()
    if (!name && !isClosing && source[open + 1] !== '!' && source[open + 1] !== '?') {
      if (draws('<')) return true
      at = open + 1
      continue
    }
    const isComment = source.startsWith('<!--', open)
    const end = isComment ? source.indexOf('-->', open + 4) : source.indexOf('>', open)
    if (end < 0) return false
    at = end + (isComment ? 3 : 1)
    wasBlank = true
    if (!name) continue
    if (!isClosing && PICTURES.has(name)) return true
    if (name === 'h1') heading = isClosing ? 'passed' : heading === 'awaited' ? 'open' : heading
    if (isClosing || !SILENT.has(name)) continue
    const closing = new RegExp(`</${name}`, 'gi')
    closing.lastIndex = at
    const closed = closing.exec(source)
    if (!closed) return false
    at = closed.index
  }
  return false
}
