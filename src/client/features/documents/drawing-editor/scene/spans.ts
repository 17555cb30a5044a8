/**
 * Finds where the entries of a drawing's element list stand in the raw JSON, so that a caller can
 * slice or replace them and leave the rest of the text as it is. Positions are offsets into the
 * text, and `to` is just past the last character. One walk over the root object's members finds
 * the list, and the same token steps then cut it into items.
 */
export type Span = { from: number; to: number }

/** Where a drawing's elements are in its text, which must be valid JSON. Undefined if it has no list of them. */
export function elementSpans(text: string): { list: Span; items: Span[] } | undefined {
  const list = membersOf(text).get('elements')
  if (!list || text[list.from] !== '[') return undefined
  const items: Span[] = []
  // For `{"elements":[{},{}]}` the list is 12 to 19 and the items are 13 to 15 and 16 to 18.
  for (let at = nextToken(text, list.from + 1); text[at] !== ']'; at = nextToken(text, at)) {
    if (text[at] === ',') at = nextToken(text, at + 1)
    const to = endOfValue(text, at)
    items.push({ from: at, to })
    at = to
  }
  return { list, items }
}

/** The values of the root object. If a name occurs twice, the later one counts. */
function membersOf(text: string): Map<string, Span> {
  const members = new Map<string, Span>()
  let at = nextToken(text, 0)
  if (text[at] !== '{') return members
  for (at = nextToken(text, at + 1); text[at] !== '}'; at = nextToken(text, at)) {
    if (text[at] === ',') at = nextToken(text, at + 1)
    const endOfName = endOfString(text, at)
    const name: string = JSON.parse(text.slice(at, endOfName))
    const from = nextToken(text, nextToken(text, endOfName) + 1)
    at = endOfValue(text, from)
    members.set(name, { from, to: at })
  }
  return members
}

function nextToken(text: string, from: number): number {
  let at = from
  // Past the end, charCodeAt gives NaN, which fails the comparison and stops the loop.
  while (text.charCodeAt(at) <= 32 || text[at] === '\uFEFF') at++
  return at
}

function endOfValue(text: string, from: number): number {
  let depth = 0
  for (let at = from; at < text.length; at++) {
    const letter = text[at]
    // Skips the whole string, so brackets inside it don't count. The minus one leaves `at` on the
    // closing quote.
    if (letter === '"') at = endOfString(text, at) - 1
    else if (letter === '{' || letter === '[') depth++
    else if (letter === '}' || letter === ']') depth--
    else if (depth) continue
    else {
      while (at < text.length && !/[\s,\]}]/.test(text[at] ?? '')) at++
      return at
    }
    if (!depth) return at + 1
  }
  return text.length
}

function endOfString(text: string, from: number): number {
  for (let end = text.indexOf('"', from + 1); end > 0; end = text.indexOf('"', end + 1)) {
    // A quote after an odd number of backslashes is escaped and doesn't end the string.
    let slashes = 0
    while (text[end - 1 - slashes] === '\\') slashes++
    if (slashes % 2 === 0) return end + 1
  }
  return text.length
}
