import { editEach, type OfficeParts } from '../../../../common/files/archive-member-edits.ts'

/** The attributes of a `spacing` element, by name. */
type Spacing = ReadonlyMap<string, string>

/**
 * Writes the spacing that a table's style gives to its paragraphs into the paragraphs themselves, because the viewer's component leaves it
 * out. Otherwise most tables would have higher rows than on paper. What a paragraph or its style says itself goes first.
 */
export async function spaceTables(parts: OfficeParts): Promise<ReadonlyMap<string, string>> {
  const styles = parts.names.find((name) => /^word\/styles\d*\.xml$/.test(name))
  if (styles === undefined) return new Map()
  const text = await parts.read(styles)
  return editEach(/^word\/document\d*\.xml$/, (_, document) => withTableSpacing(document, text))(parts)
}

export function withTableSpacing(document: string, styles: string): string {
  const spacingOf = readSpacing(styles)
  const standard = /<w:style\b(?=[^>]*\sw:type="paragraph")(?=[^>]*\sw:default="(?:1|true|on)")[^>]*\sw:styleId="([^"]*)"/.exec(styles)?.[1]
  // Tables can be in other tables' cells.
  const tables: Spacing[] = []
  // On a long document, `replaceAll` takes several times as long.
  let [text, last] = ['', 0]
  for (const { 0: part, 1: tableStyle, 2: properties = '', index } of document.matchAll(PARTS)) {
    const spacing = tables.at(-1)
    if (part === '</w:tbl>') tables.pop()
    else if (part.startsWith('<w:tbl>')) tables.push(spacingOf(tableStyle))
    else if (spacing?.size) {
      const style = spacingOf(STYLE.exec(properties)?.[1] ?? standard)
      text += document.slice(last, index) + withSpacing({ part, properties, spacing, style })
      last = index + part.length
    }
  }
  return text + document.slice(last)
}

/** The beginning of a table, with its style, and of a paragraph, with its properties, and the end of a table. */
const PARTS =
  /<w:tbl>(?:\s*<w:tblPr>\s*<w:tblStyle\s+w:val="([^"]*)"\s*\/>)?|<\/w:tbl>|<w:p(?:\s[^>]*)?(?:\/>|(?<!\/)>(?:\s*<w:pPr>(.*?)<\/w:pPr>)?)/gs
const STYLE = /<w:pStyle\s+w:val="([^"]*)"/
/** The spacing of lines. That of letters, in `rPr`, has the same name. */
const SPACING = /^((?:(?!<w:rPr>|<w:pPrChange\b).)*?)<w:spacing\b([^>]*?)\/>/s

type Paragraph = { part: string; properties: string; spacing: Spacing; style: Spacing }

function withSpacing({ part, properties, spacing, style }: Paragraph): string {
  const own = attributesOf(SPACING.exec(properties)?.[2])
  const added = Array.from(spacing).filter(([name]) => !own.has(name) && !style.has(name))
  if (!added.length) return part
  const written = `<w:spacing${[...own, ...added].map(([name, value]) => ` ${name}="${value}"`).join('')}/>`
  if (part.endsWith('/>') && !properties) return `${part.slice(0, -2)}><w:pPr>${written}</w:pPr></w:p>`
  if (!part.endsWith('</w:pPr>')) return `${part}<w:pPr>${written}</w:pPr>`
  const rest = own.size ? properties.replace(SPACING, '$1') : properties
  return `${part.slice(0, part.indexOf('<w:pPr>'))}<w:pPr>${written}${rest}</w:pPr>`
}

const attributesOf = (written = ''): Spacing =>
  new Map(Array.from(written.matchAll(/([\w:]+)="([^"]*)"/g), ([, name = '', value = '']) => [name, value]))

/** Returns what a style says of the spacing of paragraphs, with what it takes from the styles that it is based on. */
function readSpacing(styles: string): (id: string | undefined) => Spacing {
  const own = new Map(
    Array.from(styles.matchAll(/<w:style\b[^>]*\sw:styleId="([^"]*)"[^>]*>(.*?)<\/w:style>/gs), ([, id = '', content = '']) => {
      // A table's style can say more about its first row and others.
      const [always = ''] = content.split('<w:tblStylePr')
      const properties = /<w:pPr>(.*?)<\/w:pPr>/s.exec(always)?.[1] ?? ''
      return [id, { base: /<w:basedOn\s+w:val="([^"]*)"/.exec(always)?.[1], spacing: attributesOf(SPACING.exec(properties)?.[2]) }]
    }),
  )
  const read = (id: string | undefined, under: readonly string[] = []): Spacing => {
    const style = id === undefined || under.includes(id) ? undefined : own.get(id)
    return new Map(style && id !== undefined ? [...read(style.base, [...under, id]), ...style.spacing] : [])
  }
  return (id) => read(id)
}
