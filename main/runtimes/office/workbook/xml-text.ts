// The parts of a workbook are read and changed as text, so that all that is not changed keeps its bytes.

const ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

/** What a piece of XML text stands for. */
export const decodeXml = (text: string): string =>
  text.includes('&')
    ? text.replace(/&(?:#x([\da-f]+)|#(\d+)|(amp|lt|gt|quot|apos));/gi, (written, hex?: string, decimal?: string, name?: string) => {
        if (name) return ENTITIES[name.toLowerCase()] ?? written
        const code = hex ? parseInt(hex, 16) : Number(decimal)
        return code <= 0x10ffff ? String.fromCodePoint(code) : written
      })
    : text

/** A carriage return that stood for itself would be read back as a line feed. */
export const encodeXml = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('\r', '&#13;')

/** The prefix of a namespace before an element's name. */
export const PREFIX = String.raw`((?:\w+:)?)`

/** The start tags of elements, with their prefix and their attributes; those of an element that closes itself end in a slash. */
export const startTags = (name: string, flags = ''): RegExp => new RegExp(String.raw`<${PREFIX}${name}(?=[\s/>])([^<>]*)>`, flags)

type Element = {
  prefix: string
  /** As written. */
  attributes: string
  /** Absent where the element closes itself. */
  inner?: string
  start: number
  end: number
}

/**
 * Finds the next element of a name in a text. One that never ends counts as the last: a text may be made of their starts, and to
 * look through all the rest for the end of each would hold up everybody's commands.
 */
export function elementFinder(name: string): (text: string, from?: number) => Element | undefined {
  const starts = startTags(name, 'g')
  const endOf = (prefix: string) => new RegExp(String.raw`</${prefix}${name}\s*>`, 'g')
  const plainEnds = endOf('')
  return (text, from = 0) => {
    starts.lastIndex = from
    const found = starts.exec(text)
    if (!found) return undefined
    const [, prefix = '', attributes = ''] = found
    const place = { prefix, start: found.index }
    if (attributes.endsWith('/')) return { ...place, attributes: attributes.slice(0, -1), end: starts.lastIndex }
    const ends = prefix ? endOf(prefix) : plainEnds
    ends.lastIndex = starts.lastIndex
    const end = ends.exec(text)
    return end ? { ...place, attributes, inner: text.slice(starts.lastIndex, end.index), end: ends.lastIndex } : undefined
  }
}

/** All elements that a finder meets, one after the other. */
export function* elementsIn(text: string, find: ReturnType<typeof elementFinder>): Generator<Element> {
  for (let each = find(text); each; each = find(text, each.end)) yield each
}

/** The value of an attribute in the text of a start tag. */
export function attribute(attributes: string, name: string): string | undefined {
  const found = new RegExp(String.raw`(?:^|\s)${name}\s*=\s*(?:"([^"]*)"|'([^']*)')`).exec(attributes)
  const value = found?.[1] ?? found?.[2]
  return value === undefined ? undefined : decodeXml(value)
}
