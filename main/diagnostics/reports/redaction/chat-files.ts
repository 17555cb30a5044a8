import { isRecord } from '@tesselwick/shared/is-record.ts'
import { allMatches } from '@tesselwick/shared/secrets.ts'
import { sizeMark } from '../../../../src/shared/problem-reports/size-marks.ts'
import { replaced, type Span } from './readings.ts'
import { type Fields } from './structural.ts'

export type RecordFile = { name: string; content: string }

type Means = {
  deep: (value: unknown) => unknown
  find: (text: string) => Span[]
  /** Reduces a record to what may be sent. */
  shape: (record: unknown) => unknown
}
type Line = { written: string; record?: unknown }

/** Removes everything that `find` finds from the files. Lines that were valid JSON stay valid. */
export function redactChatFiles(files: readonly RecordFile[], means: Means): RecordFile[] {
  return files.map(({ content, name }) => {
    if (name.endsWith('.jsonl')) return { name, content: redactLines(content.split('\n'), '', means).join('\n') }
    const indent = /^[ \t]+/m.exec(content)?.[0] ?? ''
    const redacted = name.endsWith('.json') ? redactLines([content], indent, means)[0] : replaced(content, means.find(content))
    return { name, content: redacted }
  })
}

function redactLines(written: readonly string[], indent: string, { deep, find, shape }: Means): string[] {
  const lines = written.map((line): Line => {
    const parsed = parse(line)
    const record = parsed === undefined ? undefined : shape(parsed)
    return { written: record === parsed ? line : JSON.stringify(record, null, indent), record }
  })
  const split = wordsSplitInReplies(lines, find)
  return lines.map(({ record, written: line }) => {
    const words = split.get(record)
    // A single search of the whole line tells whether there is anything to remove.
    if (words === undefined && !find(line).length) return line
    if (record === undefined) return replaced(line, find(line))
    const clean = words === undefined ? deep(record) : withText(deep(withText(record, '')), words)
    const result = JSON.stringify(clean, null, indent)
    // Some secrets are recognizable only by their context, such as a name in the field before.
    return allMatches(result).length ? JSON.stringify(sizeMark(result.length)) : result
  })
}

/**
 * Replacements for the parts of a reply whose texts have a name or key split between them. A reply has several text parts, since the agent
 * works in between.
 */
function wordsSplitInReplies(lines: readonly Line[], find: Means['find']): Map<unknown, string> {
  const replies = new Map<unknown, { record: unknown; text: string }[]>()
  for (const { record } of lines) {
    const part = textPartOf(record)
    if (!part?.text) continue
    const message = isRecord(part.metadata) ? part.metadata.messageId : undefined
    const parts = replies.get(message) ?? []
    replies.set(message, parts)
    parts.push({ record, text: part.text })
  }
  return new Map(Array.from(replies.values()).flatMap((parts) => (parts.length > 1 ? splitWords(parts, find) : [])))
}

function splitWords(parts: readonly { record: unknown; text: string }[], find: Means['find']): [unknown, string][] {
  let end = 0
  const ends = parts.map(({ text }) => (end += text.length))
  const across = find(parts.map(({ text }) => text).join('')).filter((span) => ends.some((each) => span.start < each && each < span.end))
  if (!across.length) return []
  return parts.map(({ record, text }, index) => {
    const from = ends[index] - text.length
    const own = across
      .filter((span) => span.end > from && span.start < ends[index])
      .map((span) => ({ ...span, start: Math.max(0, span.start - from), end: Math.min(text.length, span.end - from) }))
    return [record, replaced(text, [...find(text), ...own])]
  })
}

function textPartOf(record: unknown): (Fields & { text: string }) | undefined {
  if (!isRecord(record) || !isRecord(record.part) || record.part.type !== 'text') return undefined
  return typeof record.part.text === 'string' ? (record.part as Fields & { text: string }) : undefined
}

function withText(record: unknown, text: string): unknown {
  return isRecord(record) && isRecord(record.part) ? { ...record, part: { ...record.part, text } } : record
}

function parse(line: string): unknown {
  try {
    return line ? (JSON.parse(line) as unknown) : undefined
  } catch {
    return undefined
  }
}
