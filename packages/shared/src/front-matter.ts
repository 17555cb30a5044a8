import { parse, stringify } from 'yaml'
import { OPENING, splitFrontMatter } from './split-front-matter.ts'

export { splitFrontMatter } from './split-front-matter.ts'

/** The headers that a drafted message can have. */
const HEADER_FIELDS = ['to', 'cc', 'bcc', 'from', 'subject'] as const
type HeaderField = (typeof HEADER_FIELDS)[number]
export type Headers = Partial<Record<HeaderField, string>>

const HEADER_LINE = /^([a-z]+)[ \t]*:(.*)$/i
/** Values that need a YAML parser: quoted text, lists, mappings, blocks, or nothing on this line. */
const DATA_SYNTAX = /^(?:["'[{|>#]|$)/
/** Longer blocks aren't headers, and parsing them would delay a reply that is still streaming. */
const MAX_DATA_LENGTH = 20_000

/**
 * The known fields of a front-matter block. Plain values are kept as written, so that "Room #5" keeps its number, which YAML would take for
 * a comment.
 */
export function readFrontMatter(block: string): Headers {
  const written: Headers = {}
  const fields: Headers = {}
  for (const line of block.split('\n')) {
    const header = headerOf(line)
    if (!header) continue
    written[header.field] = header.value
    if (!DATA_SYNTAX.test(header.value)) fields[header.field] = header.value
  }
  const data = Object.keys(written).length ? dataOf(block) : undefined
  if (!data) return { ...written, ...fields }
  for (const [key, value] of Object.entries(data)) {
    const field = fieldOf(key)
    if (field && fields[field] === undefined && value != null) fields[field] = textOf(value)
  }
  return fields
}

/** Splits a text into its headers, written as front matter or as plain "Name: value" lines, and the body after them. */
export function splitHeaders(text: string): { body: string; fields: Headers } {
  const split = splitFrontMatter(text)
  if (split.ok) return { body: split.body, fields: readFrontMatter(split.block) }
  if (split.reason === 'unterminated') return { body: '', fields: readFrontMatter(text.replace(OPENING, '').replaceAll('\r\n', '\n')) }
  const fields: Headers = {}
  let rest = text.replaceAll('\r\n', '\n')
  for (;;) {
    const end = rest.indexOf('\n')
    const header = headerOf(end < 0 ? rest : rest.slice(0, end))
    if (!header) break
    fields[header.field] = header.value
    rest = end < 0 ? '' : rest.slice(end + 1)
  }
  return { body: Object.keys(fields).length ? rest : text, fields }
}

function headerOf(line: string): { field: HeaderField; value: string } | undefined {
  const match = HEADER_LINE.exec(line.trimEnd())
  const field = match && fieldOf(match[1])
  return field ? { field, value: match[2].trim() } : undefined
}

const fieldOf = (name: string) => HEADER_FIELDS.find((field) => field === name.toLowerCase())

function dataOf(block: string): object | undefined {
  if (block.length > MAX_DATA_LENGTH) return undefined
  try {
    const data: unknown = parse(block, { logLevel: 'error', uniqueKeys: false })
    return data && typeof data === 'object' && !Array.isArray(data) ? data : undefined
  } catch {
    // People and models write invalid YAML. The lines then count as written.
    return undefined
  }
}

function textOf(value: unknown): string {
  if (Array.isArray(value)) return value.map(textOf).join(', ')
  return (typeof value === 'string' ? value : stringify(value)).trim()
}
