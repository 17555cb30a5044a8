import type { TextEdit } from '../text-edits.ts'
import type { PageElement, PageEntry, PageIndex } from './page-source.ts'

// Changes of a page's order and attributes, as changes of its source.

type Source = { text: string; index: PageIndex }
export type OrderStep = {
  edits: TextEdit[]
  /** The tags that the page then has. Where another page comes of it, the step is not taken. */
  tags: string[]
}

/** Each element's tag. */
export const tagsOf = ({ entries }: PageIndex): string[] => entries.map(({ tag }) => tag)

type Range = { from: number; to: number }

/** Where an element stands. One without an end tag ends before the white space that follows its words. */
function rangeOf(text: string, { loc }: PageEntry): Range {
  const to = loc.endTag ? loc.endOffset : Math.max(loc.startTag.endOffset, text.slice(0, loc.endOffset).trimEnd().length)
  return { from: loc.startTag.startOffset, to }
}
const blankBefore = (text: string, at: number) => /[ \t\n\f\r]*$/.exec(text.slice(0, at))?.[0] ?? ''

/** How many elements stand in it, itself included. */
function countIn({ entries }: PageIndex, entry: PageEntry): number {
  let next = entry.id + 1
  while (next < entries.length && isWithin(entries[next].node, entry.node)) next++
  return next - entry.id
}
function isWithin(node: PageElement, around: PageElement) {
  for (let at: unknown = node; at; at = (at as Partial<PageElement>).parentNode) if (at === around) return true
  return false
}

/** The element of the file beside another, within the same one. */
export function neighbourOf({ entries }: PageIndex, entry: PageEntry, by: -1 | 1): PageEntry | undefined {
  const siblings = entries.filter(({ node }) => node.parentNode === entry.node.parentNode)
  return siblings[siblings.indexOf(entry) + by]
}

/** Has two neighbours change places. What stands between them stays. Nothing for those that the parser had moved already. */
export function swap({ index, text }: Source, one: PageEntry, other: PageEntry): OrderStep | undefined {
  const [first, second] = one.id < other.id ? [one, other] : [other, one]
  const [a, b] = [rangeOf(text, first), rangeOf(text, second)]
  if (b.from < a.to) return undefined
  const tags = tagsOf(index)
  const [ofFirst, ofSecond] = [
    tags.slice(first.id, first.id + countIn(index, first)),
    tags.slice(second.id, second.id + countIn(index, second)),
  ]
  const between = tags.slice(first.id + ofFirst.length, second.id)
  return {
    edits: [
      { ...a, insert: text.slice(b.from, b.to) },
      { ...b, insert: text.slice(a.from, a.to) },
    ],
    tags: tags.toSpliced(first.id, ofFirst.length + between.length + ofSecond.length, ...ofSecond, ...between, ...ofFirst),
  }
}

/** Puts a copy behind an element. Ids name one element, so that it has none. */
export function duplicate({ index, text }: Source, entry: PageEntry): OrderStep {
  const { from, to } = rangeOf(text, entry)
  const count = countIn(index, entry)
  const copy = withoutIds(text, { from, to }, index.entries.slice(entry.id, entry.id + count))
  const tags = tagsOf(index)
  return {
    edits: [{ from: to, to, insert: blankBefore(text, from) + copy }],
    tags: tags.toSpliced(entry.id + count, 0, ...tags.slice(entry.id, entry.id + count)),
  }
}

function withoutIds(text: string, { from, to }: Range, entries: readonly PageEntry[]) {
  let [copy, at] = ['', from]
  for (const { loc } of entries) {
    const id = loc.attrs?.id
    if (!id || id.startOffset < at || id.endOffset > to) continue
    copy += text.slice(at, id.startOffset).trimEnd()
    at = id.endOffset
  }
  return copy + text.slice(at, to)
}

/** Takes an element away, with the white space before it. */
export function remove({ index, text }: Source, entry: PageEntry): OrderStep {
  const { from, to } = rangeOf(text, entry)
  return {
    edits: [{ from: from - blankBefore(text, from).length, to, insert: '' }],
    tags: tagsOf(index).toSpliced(entry.id, countIn(index, entry)),
  }
}

/** Begins another element of the kind at a place in its words. `around` are the elements in it that hold the place, the outermost first. */
export function split({ index, text }: Source, entry: PageEntry, at: number, around: readonly PageEntry[]): OrderStep {
  const all = [entry, ...around]
  const closed = all
    .toReversed()
    .map(({ loc, tag }) => (loc.endTag ? `</${tag}>` : ''))
    .join('')
  const opened = all
    .map((each) => withoutIds(text, { from: each.loc.startTag.startOffset, to: each.loc.startTag.endOffset }, [each]))
    .join('')
  const before = index.entries.filter(({ loc }) => loc.startTag.startOffset < at).length
  return {
    edits: [{ from: at, to: at, insert: closed + blankBefore(text, entry.loc.startTag.startOffset) + opened }],
    tags: tagsOf(index).toSpliced(before, 0, ...all.map(({ tag }) => tag)),
  }
}

/** Adds an element's content to the one of the same kind before it; nothing where something else stands between them. */
export function join({ index, text }: Source, entry: PageEntry): OrderStep | undefined {
  const before = neighbourOf(index, entry, -1)
  if (before?.tag !== entry.tag || before.id > entry.id) return undefined
  const { to } = rangeOf(text, before)
  if (text.slice(to, entry.loc.startTag.startOffset).trim()) return undefined
  const { endTag } = before.loc
  const edits = [{ from: endTag ? endTag.startOffset : to, to: entry.loc.startTag.endOffset, insert: '' }]
  // The end that is left has to be there as well.
  if (endTag && !entry.loc.endTag) {
    const end = rangeOf(text, entry).to
    edits.push({ from: end, to: end, insert: `</${entry.tag}>` })
  }
  return { edits, tags: tagsOf(index).toSpliced(entry.id, 1) }
}

/** Gives an element's start tag an attribute, in the quotes that it has, or takes it away. */
export function setAttribute(text: string, { loc, tag }: PageEntry, name: string, value: string | null): TextEdit[] {
  const place = loc.attrs?.[name]
  const quoted = (quote: string) =>
    `${name}=${quote}${(value ?? '').replaceAll('&', '&amp;').replaceAll(quote, quote === '"' ? '&quot;' : '&#39;')}${quote}`
  if (!place) {
    const at = loc.startTag.startOffset + 1 + tag.length
    const last = Object.values(loc.attrs ?? {}).reduce((end, { endOffset }) => Math.max(end, endOffset), at)
    return value === null ? [] : [{ from: last, to: last, insert: ` ${quoted('"')}` }]
  }
  const { endOffset: to, startOffset } = place
  if (value === null) return [{ from: startOffset - blankBefore(text, startOffset).length, to, insert: '' }]
  return [{ from: startOffset, to, insert: quoted(text[to - 1] === "'" ? "'" : '"') }]
}
