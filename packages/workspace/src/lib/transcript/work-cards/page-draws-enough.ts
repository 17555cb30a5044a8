/** How many characters of text make a page worth showing: a few lines. */
const PAGE_ENOUGH_TEXT = 200

const PICTURES: ReadonlySet<string> = new Set(['canvas', 'img', 'svg', 'video'])
/** Elements whose contents aren't visible. */
const SILENT: ReadonlySet<string> = new Set(['noscript', 'script', 'style', 'template', 'title'])
const TAG_NAME = /[a-z][a-z0-9-]*/iy

/**
 * Whether the part of a page that has arrived has enough to show: a picture, a heading, or a few lines of text. Once true, it stays true as
 * more arrives. Called for every streamed piece, so it reads the source once and stops at the first incomplete element.
 */
export function pageDrawsEnough(source: string): boolean {
  let letters = 0
  let wasBlank = true
  let heading: 'awaited' | 'open' | 'passed' = 'awaited'

  // Counts visible characters: white space counts as one space, and not at all at the start or end.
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
