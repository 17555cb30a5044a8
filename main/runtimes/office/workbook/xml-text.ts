// The parts of a workbook are read and changed as text, so that everything else keeps its exact bytes.

const ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

export const decodeXml = (text: string): string =>
  text.includes('&')
    ? text.replace(/&(?:#x([\da-f]+)|#(\d+)|(amp|lt|gt|quot|apos));/gi, (written, hex?: string, decimal?: string, name?: string) => {
        if (name) return ENTITIES[name.toLowerCase()] ?? written
        const code = hex ? parseInt(hex, 16) : Number(decimal)
        return code <= 0x10ffff ? String.fromCodePoint(code) : written
      })
    : text

/** Also encodes carriage returns, which would otherwise be read back as line feeds. */
export const encodeXml = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('\r', '&#13;')

/** Matches the namespace prefix of an element's name. */
export const PREFIX = String.raw`((?:\w+:)?)`

/** Matches the start tags of an element, with prefix and attributes. The attributes of a self-closing element end in a slash. */
export const startTags = (name: string, flags = ''): RegExp => new RegExp(String.raw`<${PREFIX}${name}(?=[\s/>])([^<>]*)>`, flags)

type Element = {
  prefix: string
  attributes: string
  /** Absent for a self-closing element. */
  inner?: string
  start: number
  end: number
}

/**
 * Returns a function that finds the next element with a name. An element that never ends counts as the last. Otherwise a text made only of
 * start tags would be searched to its end for each of them, and block everybody's commands.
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

export function* xmlElementsIn(text: string, find: ReturnType<typeof elementFinder>): Generator<Element> {
  for (let each = find(text); each; each = find(text, each.end)) yield each
}

export function attribute(attributes: string, name: string): string | undefined {
  const found = new RegExp(String.raw`(?:^|\s)${name}\s*=\s*(?:"([^"]*)"|'([^']*)')`).exec(attributes)
  const value = found?.[1] ?? found?.[2]
  return value === undefined ? undefined : decodeXml(value)
}
