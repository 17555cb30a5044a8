import { Fragment, type Mark, type Node } from '@milkdown/kit/prose/model'
import { toldByNumbers } from './item-numbers.ts'

/** Attributes that the editor computes from a block's text or position, by node type. Blocks that differ only in these are equal. */
const DERIVED: Record<string, readonly string[]> = { heading: ['id'], list_item: ['label', 'listType'] }
/** Attributes that Markdown doesn't express, or only in some places. */
const UNTOLD: Record<string, readonly string[]> = {
  ...DERIVED,
  // The list tells the numbers.
  list_item: ['label', 'listType', 'number', 'spread'],
  bullet_list: ['spread'],
  ordered_list: ['order', 'spread'],
  strong: ['marker'],
  emphasis: ['marker'],
}

const UNTICKED = { ...UNTOLD, list_item: [...UNTOLD.list_item, 'checked'] }

/** The mark of letters that have a backslash in the file. It says nothing about the text, so blocks may differ in it and still be equal. */
export const isEscape = ({ type }: Mark): boolean => type.name === 'escaped'

/** A line's content without that mark. */
const withoutEscapeMarks = ({ content }: Node): Fragment =>
  content.content.some(({ marks }) => marks.some(isEscape))
    ? Fragment.from(content.content.map((child) => child.mark(child.marks.filter((mark) => !isEscape(mark)))))
    : content

export const sameEscapes = (one: Node, other: Node): boolean => escapesIn(one).join() === escapesIn(other).join()

/** Where in a block there are letters with a backslash. */
export function escapesIn(block: Node): [from: number, to: number][] {
  const found: [number, number][] = []
  block.descendants((node, at) => {
    if (node.marks.some(isEscape)) found.push([at, at + node.nodeSize])
  })
  return found
}

const keys = new WeakMap<Node, string>()
const meanings = new WeakMap<Node, string>()

/** A text that is the same for two blocks exactly if their content is equal. */
export function keyOf(block: Node): string {
  let key = keys.get(block)
  if (key === undefined) {
    const marks = block.marks.map((mark) => named(mark, DERIVED)).join('')
    const inside = block.isText
      ? JSON.stringify(block.text)
      : (block.isTextblock ? withoutEscapeMarks(block).content : block.children).map(keyOf).join('')
    key = `${named(block, DERIVED)}${marks}(${inside})`
    if (!block.isInline) keys.set(block, key)
  }
  return key
}

export const sameKeys = (one: readonly Node[], other: readonly Node[]): boolean =>
  one.length === other.length && one.every((block, i) => block === other[i] || keyOf(block) === keyOf(other[i]))

/**
 * Like `keyOf`, but only for what Markdown can express. It ignores white space at the ends of lines and empty items. Returns "" for a block
 * without content, of which only an empty line can be written.
 */
export function meaningOf(block: Node): string {
  let meaning = meanings.get(block)
  if (meaning === undefined) {
    if (block.isTextblock && !block.type.spec.code) {
      const inside = meaningOfLine(block)
      meaning = inside || block.type.name !== 'paragraph' ? `${named(block, UNTOLD)}(${inside})` : ''
    } else if (block.type.spec.code) {
      meaning = `${named(block, UNTOLD)}(${JSON.stringify(block.textContent)})`
    } else {
      const inside = block.type.name === 'blockquote' ? writtenLines(block.children).join('') : block.children.map(meaningOf).join('')
      const bare = !inside && /^(list_item|bullet_list|ordered_list|blockquote)$/.test(block.type.name)
      const numbers = bare || block.type.name !== 'ordered_list' ? '' : toldByNumbers(block, (item) => meaningOf(item) !== '')
      // Only text can have a checkbox before it.
      const untold = block.type.name === 'list_item' && block.firstChild?.type.name !== 'paragraph' ? UNTICKED : UNTOLD
      meaning = bare ? '' : `${named(block, untold)}${numbers}(${inside})`
    }
    meanings.set(block, meaning)
  }
  return meaning
}

export const isEmptyLine = (block: Node): boolean => block.type.name === 'paragraph' && !meaningOf(block)

const withEmptyLines = (blocks: readonly Node[]) => blocks.map((block) => (isEmptyLine(block) ? '\n' : meaningOf(block))).filter(Boolean)

/** The meanings of blocks that follow each other. Empty lines after the last text aren't written. */
export function writtenLines(blocks: readonly Node[]): string[] {
  const written = withEmptyLines(blocks)
  return written.slice(0, written.findLastIndex((meaning) => meaning !== '\n') + 1)
}

export const sameMeaning = (one: readonly Node[], other: readonly Node[]): boolean => {
  const wanted = withEmptyLines(other)
  const found = withEmptyLines(one)
  return found.length === wanted.length && found.every((meaning, i) => meaning === wanted[i])
}

const STYLES = new Set(['strong', 'emphasis', 'strike_through'])

/** Ignores white space at the ends of a line and the style of white space and punctuation, because Markdown can't always express them. */
function meaningOfLine(block: Node): string {
  let text = ''
  let worn = ''
  const add = (marks: string, piece: string) => {
    text += marks === worn ? piece : `\u0001${marks}\u0002${piece}`
    worn = marks
  }
  for (const child of withoutEscapeMarks(block).content) {
    const all = child.marks.filter((mark) => !isBareAddress(mark, child.text) && (child.isText || !mark.type.spec.code))
    const styles = all.filter((mark) => STYLES.has(mark.type.name))
    const namesOf = (marks: readonly Mark[]) =>
      marks
        .map((mark) => named(mark, UNTOLD))
        .sort()
        .join('')
    const marks = namesOf(all)
    const unstyled = styles.length ? namesOf(all.filter((mark) => !styles.includes(mark))) : marks
    if (child.type.name === 'hardbreak') text += child.attrs.isInline ? '\n' : '\r'
    else if (!child.isText) add(unstyled, `\u0003${named(child, UNTOLD)}`)
    else if (all.some((mark) => mark.type.spec.code)) add(marks, child.text ?? '')
    else
      for (const piece of child.text?.match(/[ \t]+|[\p{P}\p{S}]+|[^ \t\p{P}\p{S}]+/gu) ?? []) {
        if (/^[ \t]/.test(piece)) text += piece
        else add(/^[\p{P}\p{S}]/u.test(piece) ? unstyled : marks, piece)
      }
  }
  return text.replace(/[ \t]*([\n\r])[ \t]*/g, '$1').replace(/^[ \t\n\r]+|[ \t\n\r]+$/g, '')
}

/** A typed address is a link as soon as it is read. */
const isBareAddress = ({ type, attrs }: Mark, text = '') =>
  type.name === 'link' && !attrs.title && ['', 'http://', 'mailto:'].some((before) => attrs.href === before + text)

function named({ type, attrs }: Node | Mark, left: Record<string, readonly string[]>): string {
  const out = left[type.name]
  let text = type.name
  for (const name in attrs) if (!out?.includes(name)) text += ` ${name}=${JSON.stringify(attrs[name])}`
  return text
}

/** A copy without computed attributes and the marks of backslashes, to find where two blocks differ. */
export function stripIds(block: Node): Node {
  const derived = DERIVED[block.type.name]
  const inside = block.isTextblock ? withoutEscapeMarks(block) : Fragment.from(block.children.map(stripIds))
  if (!derived) return inside === block.content ? block : block.copy(inside)
  const attrs = { ...block.attrs }
  for (const name of derived) attrs[name] = block.type.spec.attrs?.[name]?.default
  return block.type.create(attrs, inside, block.marks)
}
