import type { TextEdit } from '../text-edits.ts'
import type { PageElement, PageEntry, PageIndex } from './page-source.ts'

// Turns changes of a page's structure and attributes into changes of its source.

type Source = { text: string; index: PageIndex }
export type OrderStep = {
  edits: TextEdit[]
  /** The expected tags of the page after the step. If the result has other tags, the step isn't applied. */
  tags: string[]
}

export const tagsOf = ({ entries }: PageIndex): string[] => entries.map(({ tag }) => tag)

type Range = { from: number; to: number }

/** Returns an element's range in the source. Without an end tag, it ends before the white space that follows its text. */
function rangeOf(text: string, { loc }: PageEntry): Range {
  const to = loc.endTag ? loc.endOffset : Math.max(loc.startTag.endOffset, text.slice(0, loc.endOffset).trimEnd().length)
  return { from: loc.startTag.startOffset, to }
}
const blankBefore = (text: string, at: number) => /[ \t\n\f\r]*$/.exec(text.slice(0, at))?.[0] ?? ''

/** Returns the number of elements in an element, including itself. */
function countIn({ entries }: PageIndex, entry: PageEntry): number {
  let next = entry.id + 1
  while (next < entries.length && isWithin(entries[next].node, entry.node)) next++
  return next - entry.id
}
function isWithin(node: PageElement, around: PageElement) {
  for (let at: unknown = node; at; at = (at as Partial<PageElement>).parentNode) if (at === around) return true
  return false
}

/** Returns the next or previous sibling of an element in the file. */
export function neighbourOf({ entries }: PageIndex, entry: PageEntry, by: -1 | 1): PageEntry | undefined {
  const siblings = entries.filter(({ node }) => node.parentNode === entry.node.parentNode)
  return siblings[siblings.indexOf(entry) + by]
}

/** Swaps two neighbouring elements, and keeps what is between them. Returns undefined if the parser had moved them. */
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

/** Inserts a copy after an element. The copy has no ids, since an id must be unique. */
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

/** Removes an element and the white space before it. */
export function removeElement({ index, text }: Source, entry: PageEntry): OrderStep {
  const { from, to } = rangeOf(text, entry)
  return {
    edits: [{ from: from - blankBefore(text, from).length, to, insert: '' }],
    tags: tagsOf(index).toSpliced(entry.id, countIn(index, entry)),
  }
}

/**
 * Splits an element in two at a position in its text. `around` are the elements within it that contain the position, the outermost first.
 */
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

/** Appends an element's content to the previous element of the same kind. Returns undefined if there is something else between them. */
export function join({ index, text }: Source, entry: PageEntry): OrderStep | undefined {
  const before = neighbourOf(index, entry, -1)
  if (before?.tag !== entry.tag || before.id > entry.id) return undefined
  const { to } = rangeOf(text, before)
  if (text.slice(to, entry.loc.startTag.startOffset).trim()) return undefined
  const { endTag } = before.loc
  const edits = [{ from: endTag ? endTag.startOffset : to, to: entry.loc.startTag.endOffset, insert: '' }]
  // The end tag of the first element is removed, so the second one needs one.
  if (endTag && !entry.loc.endTag) {
    const end = rangeOf(text, entry).to
    edits.push({ from: end, to: end, insert: `</${entry.tag}>` })
  }
  return { edits, tags: tagsOf(index).toSpliced(entry.id, 1) }
}

/** Sets or removes an attribute in an element's start tag. Keeps the existing quotes. */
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
