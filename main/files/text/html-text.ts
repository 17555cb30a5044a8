/** The most common entities. All others are left as they are. */
const NAMED_ENTITIES: Readonly<Record<string, string>> = {
  amp: '&',
  apos: "'",
  copy: '©',
  gt: '>',
  hellip: '…',
  laquo: '«',
  ldquo: '“',
  lsquo: '‘',
  lt: '<',
  mdash: '—',
  middot: '·',
  nbsp: ' ',
  ndash: '–',
  quot: '"',
  raquo: '»',
  rdquo: '”',
  reg: '®',
  rsquo: '’',
  trade: '™',
}
const MAX_CODE_POINT = 0x10ffff

export function decodeEntities(text: string): string {
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|([a-z]+));/gi, (written, hex?: string, decimal?: string, name?: string) => {
    if (name !== undefined) {
      const key = name.toLowerCase()
      return Object.hasOwn(NAMED_ENTITIES, key) ? NAMED_ENTITIES[key] : written
    }
    const point = hex === undefined ? Number(decimal) : Number.parseInt(hex, 16)
    return point <= MAX_CODE_POINT ? String.fromCodePoint(point) : written
  })
}

// Strangers write pages, so this must not be slow for any input: each name is tried only once, from its beginning.
const ATTRIBUTE = /(?<![\w:-])([\w:-]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/g

/** The `content` of the first meta tag with this name. */
export function metaContent(html: string, key: string): string | undefined {
  // There is no complete tag after the last `>`.
  for (const [tag] of html.slice(0, html.lastIndexOf('>') + 1).matchAll(/<meta\b[^>]*>/gi)) {
    const attributes = new Map(
      Array.from(tag.matchAll(ATTRIBUTE), ([, name, double, single, bare]) => [name.toLowerCase(), double ?? single ?? bare]),
    )
    if ((attributes.get('property') ?? attributes.get('name'))?.toLowerCase() === key) return attributes.get('content')
  }
  return undefined
}
