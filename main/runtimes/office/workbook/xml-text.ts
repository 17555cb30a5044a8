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

/** Elements of a name, with their prefix, their attributes as written, and their content unless they close themselves. */
export const elements = (name: string, flags = ''): RegExp =>
  new RegExp(String.raw`<${PREFIX}${name}(?=[\s/>])([^>]*?)(?:/>|>([\s\S]*?)</\1${name}\s*>)`, flags)

/** The start tags of elements, with their prefix and their attributes; those of an element that closes itself end in a slash. */
export const startTags = (name: string, flags = ''): RegExp => new RegExp(String.raw`<${PREFIX}${name}(?=[\s/>])([^>]*)>`, flags)

/** The value of an attribute in the text of a start tag. */
export function attribute(attributes: string, name: string): string | undefined {
  const found = new RegExp(String.raw`(?:^|\s)${name}\s*=\s*(?:"([^"]*)"|'([^']*)')`).exec(attributes)
  const value = found?.[1] ?? found?.[2]
  return value === undefined ? undefined : decodeXml(value)
}
