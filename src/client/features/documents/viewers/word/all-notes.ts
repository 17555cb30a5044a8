import type { OfficeParts } from '../../../../common/files/archive-member-edits.ts'

type AllNotes = {
  /** The changed parts, by name. */
  changed: ReadonlyMap<string, string>
  /** Whether the component will show cards beside the pages. */
  hasCards: boolean
}

/** What the component shows a card for: comments and tracked changes. */
const HAS_CARD = /<w:(?:commentReference|ins|del|moveFrom|moveTo|cell(?:Ins|Del|Merge)|(?:p|tbl|tc|tr)PrChange)\b/

/**
 * Changes a Word file so that the viewer's component shows all of its notes and comments. By itself, it marks footnotes with their ids
 * instead of numbers, leaves out endnotes, and leaves out comments on a place between words.
 */
export async function withAllNotes({ names, read }: OfficeParts): Promise<AllNotes> {
  const nameOf = (part: string) => names.find((name) => new RegExp(`^word/${part}\\d*\\.xml$`).test(name))
  const [document, endnotes, footnotes, settings] = ['document', 'endnotes', 'footnotes', 'settings'].map(nameOf)
  if (document === undefined) return { changed: new Map(), hasCards: false }
  const before = await read(document)
  const ids = numberInOrder(before, 'footnote')
  // A file whose ids are its numbers is drawn as it is.
  const isNumbered = Array.from(ids).every(([id, number]) => id === String(number))
  let text = isNumbered ? before : withNumbers(before, 'footnoteReference', ids)
  if (endnotes !== undefined) text = withEndnotes(text, await read(endnotes), settings === undefined ? '' : await read(settings))
  text = withRanges(text)
  const changed = new Map<string, string>()
  if (text !== before) changed.set(document, text)
  if (footnotes !== undefined && !isNumbered) changed.set(footnotes, withNumbers(await read(footnotes), 'footnote', ids))
  return { changed, hasCards: HAS_CARD.test(text) }
}

type Numbers = ReadonlyMap<string, number>

/** The numbers of a document's notes, by id, in the order in which its text refers to them. */
function numberInOrder(document: string, kind: 'endnote' | 'footnote'): Numbers {
  const references = document.matchAll(new RegExp(`<w:${kind}Reference\\b[^>]*\\sw:id="(-?\\d+)"`, 'g'))
  return new Map(Array.from(new Set(Array.from(references, ([, id = '']) => id)), (id, index) => [id, index + 1]))
}

/** Makes the numbers of footnotes their ids. The others, such as the line above the footnotes, get ids that no footnote has. */
const withNumbers = (xml: string, element: string, ids: Numbers): string =>
  xml.replaceAll(
    new RegExp(`(<w:${element}\\b[^>]*\\sw:id=")(-?\\d+)`, 'g'),
    (_, start: string, id: string) => `${start}${ids.get(id) ?? ids.size + 2 + Number(id)}`,
  )

const LINE_ABOVE =
  '<w:p><w:pPr><w:pBdr><w:top w:val="single" w:sz="4" w:space="1" w:color="auto"/></w:pBdr><w:spacing w:before="480"/></w:pPr></w:p>'

/** Adds the endnotes as paragraphs below the text. */
function withEndnotes(document: string, endnotes: string, settings: string): string {
  const ids = numberInOrder(document, 'endnote')
  if (!ids.size) return document
  const format = [document, settings]
    .map((xml) => /<w:endnotePr>(?:(?!<\/w:endnotePr>).)*?<w:numFmt w:val="(\w+)"/s.exec(xml)?.[1])
    .find(Boolean)
  const numbered = (id: string) => `<w:t>${(FORMATS[format ?? 'lowerRoman'] ?? String)(ids.get(id) ?? 0)}</w:t>`
  const contents = new Map(
    Array.from(endnotes.matchAll(/<w:endnote\b[^>]*\sw:id="(-?\d+)"[^>]*>(.*?)<\/w:endnote>/gs), ([, id = '', content = '']) => [
      id,
      content,
    ]),
  )
  const paragraphs = Array.from(ids.keys(), (id) =>
    (contents.get(id) ?? '')
      .replaceAll(/<w:endnoteRef\s*\/>/g, numbered(id))
      // These name other files by ids that mean something else in the main text.
      .replaceAll(/<w:(drawing|pict|object)\b.*?<\/w:\1>/gs, '<w:t>[Picture]</w:t>')
      .replaceAll(/\sr:id="[^"]*"/g, ''),
  )
  const text = document.replaceAll(/<w:endnoteReference\b[^>]*\sw:id="(-?\d+)"[^>]*\/>/g, (_, id: string) => numbered(id))
  const end = Math.max(...['</w:p>', '</w:tbl>', '</w:sdt>'].map((tag) => text.lastIndexOf(tag) + tag.length))
  return withNamespaces(text.slice(0, end) + LINE_ABOVE + paragraphs.join('') + text.slice(end), endnotes)
}

/** Declares the namespaces of the part that some of the text comes from. */
function withNamespaces(document: string, source: string): string {
  const root = /<w:document\b[^>]*/.exec(document)?.[0] ?? ''
  const missing = (/<w:endnotes\b[^>]*/.exec(source)?.[0].match(/\sxmlns:\w+="[^"]*"/g) ?? []).filter(
    (declaration) => !root.includes(declaration.slice(0, declaration.indexOf('=') + 1)),
  )
  return document.replace(root, () => root + missing.join(''))
}

const letters = (number: number) => String.fromCodePoint(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26))
const FORMATS: Readonly<Record<string, (number: number) => string>> = {
  lowerLetter: letters,
  lowerRoman: roman,
  upperLetter: (number) => letters(number).toUpperCase(),
  upperRoman: (number) => roman(number).toUpperCase(),
}

const ROMAN = Object.entries({ m: 1000, cm: 900, d: 500, cd: 400, c: 100, xc: 90, l: 50, xl: 40, x: 10, ix: 9, v: 5, iv: 4, i: 1 })

function roman(number: number): string {
  const [numeral, value] = ROMAN.find(([, one]) => one <= number) ?? []
  return numeral === undefined || value === undefined ? '' : numeral + roman(number - value)
}

/** Makes a comment on a place between words one on the whole paragraph. */
function withRanges(document: string): string {
  const ranges = new Set(Array.from(document.matchAll(/<w:commentRangeStart\b[^>]*\sw:id="(-?\d+)"/g), ([, id]) => id))
  let [text, last] = ['', 0]
  for (const { 1: id = '', index } of document.matchAll(/<w:commentReference\b[^>]*\sw:id="(-?\d+)"/g)) {
    if (ranges.has(id)) continue
    const paragraph = Math.max(document.lastIndexOf('<w:p>', index), document.lastIndexOf('<w:p ', index))
    const properties = document.lastIndexOf('</w:pPr>', index)
    const start = properties > paragraph ? properties + '</w:pPr>'.length : document.indexOf('>', paragraph) + 1
    // Several comments may be on one paragraph, and a range that begins at the second one is as good.
    text += `${document.slice(last, Math.max(last, start))}<w:commentRangeStart w:id="${id}"/>`
    last = Math.max(last, start)
  }
  return text + document.slice(last)
}
