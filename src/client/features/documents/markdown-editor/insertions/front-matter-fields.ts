import { isAlias, isMap, isScalar, isSeq, parseDocument, type Document, Scalar } from 'yaml'

/** A top-level field of the front matter, with all lines that belong to it. */
export interface Field {
  key: string
  /** The key as it is written, with its colon. */
  start: string
  /** What follows the colon, and the lines below it. */
  lines: string[]
}

interface Parts {
  opening: string
  lineBreak: string
  /** Lines that belong to no field, such as comments, are plain strings. */
  lines: (Field | string)[]
  closing: string
}

/** A property as the person sees it. */
export interface Property {
  key: string
  value: string
  /** A simple list is shown with commas. `fixed` values are nested, and can only be edited as source. */
  kind: 'text' | 'list' | 'fixed'
}

/** A line that starts a field. The key is quoted, or contains no character with another meaning there. */
const KEY = /^("(?:[^"\\]|\\.)*"|'(?:[^']|'')*'|(?![-?]\s|[\s#"'[\]{},&*!|>%@`])(?:[^:#]|:(?=\S)|(?<=\S)#)+?)\s*:(?=\s|$)/
/** A line that continues the field above it: an indented line, or an item or the end of a list, which need no indentation. */
const GOES_ON = /^(?:[ \t]+\S|-(?:\s|$)|[\]}])/

export function frontMatterParts(frontMatter: string): Parts {
  const [, opening, inner, closing] =
    /^(\uFEFF?---[ \t]*\r?\n)([^]*?)(?<=\n)(---[ \t]*(?:\r?\n)?)$/.exec(frontMatter || '---\n\n---\n') ?? []
  if (opening === undefined) throw new Error('This is no front matter')
  const lineBreak = opening.endsWith('\r\n') ? '\r\n' : '\n'
  const written = inner.replace(/\r?\n$/, '')
  const lines: (Field | string)[] = []
  let held: string[] = []
  for (const line of written === '' ? [] : written.split(/\r?\n/)) {
    const last = lines.at(-1)
    if (GOES_ON.test(line) && typeof last === 'object') {
      last.lines.push(...held, line)
      held = []
      continue
    }
    // Blank lines and comments only belong to a field if more of it follows.
    if (/^\s*(?:#|$)/.test(line)) {
      held.push(line)
      continue
    }
    lines.push(...held)
    held = []
    const key = KEY.exec(line)
    lines.push(key ? { key: plainKey(key[1]), start: key[0], lines: [line.slice(key[0].length)] } : line)
  }
  return { opening, lineBreak, lines: [...lines, ...held], closing }
}

export const frontMatterText = ({ closing, lineBreak, lines, opening }: Parts): string =>
  opening +
  lines.map((line) => (typeof line === 'string' ? line : fieldText(line, lineBreak))).join(lineBreak) +
  (lines.length ? lineBreak : '') +
  closing

export const fieldText = ({ lines, start }: Field, lineBreak = '\n'): string => start + lines.join(lineBreak)

const plainKey = (written: string): string => (/^["']/.test(written) ? String(parseDocument(written).toJS()) : written)

export const fieldsOf = (parts: Parts): Field[] => parts.lines.filter((line) => typeof line === 'object')

/** The front matter as rows, in its order. */
export function propertiesOf(frontMatter: string): Property[] {
  if (!frontMatter) return []
  return fieldsOf(frontMatterParts(frontMatter)).map(({ key, lines }) => ({ key, ...shownValue(lines.join('\n')) }))
}

function shownValue(written: string): Omit<Property, 'key'> {
  const value = valueNode(written)
  if (value === null) return { kind: 'text', value: '' }
  if (isScalar(value) && !value.anchor && !value.tag && !value.type?.startsWith('BLOCK')) return { kind: 'text', value: wordsOf(value) }
  if (isSeq(value) && !value.anchor && value.items.every((item) => isScalar(item) && !/[,\n]/.test(wordsOf(item))))
    return { kind: 'list', value: value.items.map((item) => wordsOf(item as Scalar)).join(', ') }
  return { kind: 'fixed', value: written.trim().replaceAll(/\s*\n\s*/g, ' ') }
}

/** The text of a value. Dates and numbers are shown as they were written. */
const wordsOf = (scalar: Scalar): string =>
  scalar.type === Scalar.PLAIN && scalar.source !== undefined ? scalar.source : `${(scalar.value as string | null) ?? ''}`

/** The parsed value of a field. Null if it is empty, undefined if it can't be parsed by itself. */
function valueNode(written: string) {
  const document: Document = parseDocument(`key:${written}`, { logLevel: 'silent' })
  if (document.errors.length || !document.has('key')) return undefined
  const value = document.get('key', true)
  return isAlias(value) ? undefined : (value ?? null)
}

/** Sets one field of the front matter. Everything else stays the same, byte for byte. */
export function setFrontMatterField(frontMatter: string, key: string, value: string): string {
  const parts = frontMatterParts(frontMatter)
  const field = fieldsOf(parts).find((other) => other.key === key)
  if (!field) return addFrontMatterField(frontMatter, key, value)
  setValue(field, value)
  return frontMatterText(parts)
}

/** Adds a field, even if another one has its name. */
export const addFrontMatterField = (frontMatter: string, key: string, value: string): string =>
  withLast(frontMatterParts(frontMatter), { key, start: `${writtenKey(key)}:`, lines: [` ${writtenValue(value)}`] })

/** Adds a field after the last line with content, not after trailing blank lines. */
function withLast(parts: Parts, added: Field | string): string {
  const end = parts.lines.findLastIndex((line) => typeof line === 'object' || line.trim()) + 1
  return frontMatterText({ ...parts, lines: [...parts.lines.slice(0, end), added] })
}

/** Replaces a value and all of its lines with a text. */
function setValue(field: Field, value: string): void {
  const before = field.lines.join('\n')
  const written = /^\s*["']/.test(before) ? JSON.stringify(value) : writtenValue(value)
  field.lines = [` ${written}${commentOf(before)}`]
}

/** Writes a list in its previous form: one item per line, or all in one line. */
function setList(field: Field, value: string): void {
  const items = value.split(',').flatMap((item) => (item.trim() ? [writtenItem(item.trim())] : []))
  const bullet = field.lines.map((line) => /^\s*-\s+/.exec(line)?.[0]).find((start) => start !== undefined)
  field.lines = bullet && items.length ? ['', ...items.map((item) => bullet + item)] : [` [${items.join(', ')}]`]
}

/** The comment at the end of a value's line, which is kept when the value changes. */
function commentOf(written: string): string {
  const value = written.includes('\n') ? undefined : valueNode(written)
  const end = isScalar(value) ? (value.range?.[1] ?? 0) - 'key:'.length : 0
  return end > 0 ? (/^\s+#.*$/.exec(written.slice(end))?.[0] ?? '') : ''
}

/** Changes the name or the value of a row, by the row's index. */
export function changeProperty(frontMatter: string, index: number, change: { key?: string; value?: string }): string {
  const parts = frontMatterParts(frontMatter)
  const field = fieldsOf(parts)[index]
  if (!field) return frontMatter
  if (change.key) Object.assign(field, { key: change.key, start: `${writtenKey(change.key)}:` })
  if (change.value !== undefined) (shownValue(field.lines.join('\n')).kind === 'list' ? setList : setValue)(field, change.value)
  return frontMatterText(parts)
}

/** The source of a row, including its name. */
export function sourceOfProperty(frontMatter: string, index: number): string {
  const field = fieldsOf(frontMatterParts(frontMatter))[index]
  return field ? fieldText(field) : ''
}

/** Whether the front matter stays valid if a text replaces the source of a row. */
export function isPropertySource(frontMatter: string, index: number, source: string): boolean {
  if (!source.trim()) return true
  const parts = frontMatterParts(frontMatter)
  const field = fieldsOf(parts)[index]
  const read = parseDocument(source, { logLevel: 'silent' })
  const isTaken = fieldsOf(parts).some((other) => other !== field && read.has(other.key))
  return isMap(read.contents) && !read.errors.length && !isTaken && !/^(?:---|\.\.\.)/m.test(source)
}

/** Replaces the source of a row, or adds it if there is no such row. */
export function setPropertySource(frontMatter: string, index: number, source: string): string {
  if (!source.trim()) return removeProperty(frontMatter, index)
  const parts = frontMatterParts(frontMatter)
  const field = fieldsOf(parts)[index]
  const written = source.trimEnd().split('\n').join(parts.lineBreak)
  return field
    ? frontMatterText({ ...parts, lines: parts.lines.map((line) => (line === field ? written : line)) })
    : withLast(parts, written)
}

export function removeProperty(frontMatter: string, index: number): string {
  const parts = frontMatterParts(frontMatter)
  const field = fieldsOf(parts)[index]
  parts.lines = parts.lines.filter((line) => line !== field)
  return parts.lines.some((line) => typeof line === 'object' || line.trim()) ? frontMatterText(parts) : ''
}

const ASKS_FOR_QUOTES = /^["'[{|>&*!%@`#]|^\s|\s$/

/** A value in a form that reads back as the same text, in quotes if necessary. */
function writtenValue(value: string): string {
  if (value === '') return ''
  if (ASKS_FOR_QUOTES.test(value) || value.includes('\n')) return JSON.stringify(value)
  const read = valueNode(` ${value}`)
  const isSame = isScalar(read) && read.type === Scalar.PLAIN && read.source === value && String(read.value) === value
  return isSame ? value : JSON.stringify(value)
}

const writtenItem = (item: string): string => (/[[\]{},]/.test(item) ? JSON.stringify(item) : writtenValue(item))

const writtenKey = (key: string): string => (KEY.exec(`${key}: `)?.[1] === key && !/\s#/.test(key) ? key : JSON.stringify(key))
