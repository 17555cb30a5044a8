import { isRecord } from '@tesselwick/shared/is-record.ts'
import { valueMark } from '../../../../src/shared/problem-reports/size-marks.ts'
import { type Fields } from '../redaction/structural.ts'
import { outlinePart } from './outline-part.ts'
import { hostOnly, keepingSome, noSources, withoutPlaces, withPagesAsHosts, type Sources } from './sources.ts'

/**
 * A session log as reports carry it, one record a line and in the log's order: the words of the chat, the tools that were called and
 * how each call ended, but what tools read or fetched as its length. A line that is no record goes as its length too.
 */
export function outlineSessionLog(log: string): { content: string; sources: Sources } {
  const sources = noSources()
  const written = log.split('\n')
  const told = contextIn(written)
  const lines = written.map((line) => {
    if (!line.trim()) return ''
    const record = parsed(line)
    const outlined = withoutTold(outlineRecord(record, sources), told)
    // Words go as they are, and need not be written again.
    return outlined === record ? line : JSON.stringify(outlined)
  })
  return { content: lines.join('\n'), sources }
}

/** The messages in which the app tells the model how to work. Their parts may stand before them. */
function contextIn(lines: readonly string[]): ReadonlySet<unknown> {
  const messages = lines.filter((line) => line.includes('"session-context"')).map((line) => ofMessage(parsed(line)))
  return new Set(messages.flatMap((message) => (message?.role === 'session-context' ? [message.id] : [])))
}

const ofMessage = (record: unknown) => (isRecord(record) && isRecord(record.message) ? record.message : undefined)

/** What the app tells the model before a chat begins are nobody's words, and name folders, apps and skills of the person. */
function withoutTold(record: unknown, told: ReadonlySet<unknown>): unknown {
  if (!isRecord(record) || !isRecord(record.part) || !isRecord(record.part.metadata)) return record
  const { part } = record
  return part.type === 'text' && told.has(record.part.metadata.messageId)
    ? { ...record, part: { ...part, text: valueMark(part.text) } }
    : record
}

function outlineRecord(record: unknown, sources: Sources): unknown {
  if (!isRecord(record)) return valueMark(record)
  switch (record.t) {
    case 'part': {
      if (!isRecord(record.part)) return keepingSome(record, 't')
      const part = outlinePart(record.part, sources)
      return part === record.part ? record : { ...record, part }
    }
    case 'message':
      return isRecord(record.message) ? { ...record, message: outlineMessage(record.message, sources) } : keepingSome(record, 't')
    case 'sites':
      for (const host of Array.isArray(record.visited) ? record.visited : []) if (typeof host === 'string') sources.hosts.add(host)
      return record
    case 'session':
    case 'retract':
    case 'rollover':
    case 'stop':
    case 'answer':
      return record
    case 'ask':
      return withoutPlaces(withPagesAsHosts(record, sources))
    default:
      return keepingSome(record, 't')
  }
}

/** Told to the model about the person's computer: the folders, apps and skills that they have. */
const TOLD = ['environment', 'folders', 'apps', 'skills']

function outlineMessage(message: Fields, sources: Sources): Fields {
  const { metadata } = message
  if (!isRecord(metadata)) return message
  const told = TOLD.filter((name) => metadata[name] !== undefined).map((name) => [name, valueMark(metadata[name])])
  const { error } = metadata
  return {
    ...message,
    metadata: {
      ...metadata,
      ...Object.fromEntries(told),
      ...(isRecord(error) && {
        error: {
          ...error,
          ...(error.url !== undefined && { url: hostOnly(error.url, sources) }),
          // It can repeat the request.
          ...(error.responseBody !== undefined && { responseBody: valueMark(error.responseBody) }),
        },
      }),
    },
  }
}

function parsed(line: string): unknown {
  try {
    return JSON.parse(line) as unknown
  } catch {
    // Half a line, say. Nobody can tell what of it is words and what a tool read.
    return line
  }
}
