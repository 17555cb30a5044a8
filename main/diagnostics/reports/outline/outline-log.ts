import { isRecord } from '@tesselwick/shared/is-record.ts'
import { valueMark } from '../../../../src/shared/problem-reports/size-marks.ts'
import { type Fields } from '../redaction/structural.ts'
import { outlinePart } from './outline-part.ts'
import { hostOnly, keepingSome, noSources, withoutPlaces, withPagesAsHosts, type Sources } from './sources.ts'

/**
 * The form of a session log for reports, with one record per line in the original order. Keeps the words of the chat, the tools called and
 * how each call ended, but replaces what tools read or fetched by its length. Lines that aren't valid records are replaced too.
 */
export function outlineSessionLog(log: string): { content: string; sources: Sources } {
  const sources = noSources()
  const written = log.split('\n')
  const told = contextIn(written)
  const lines = written.map((line) => {
    if (!line.trim()) return ''
    const record = parsed(line)
    const outlined = withoutTold(outlineRecord(record, sources), told)
    return outlined === record ? line : JSON.stringify(outlined)
  })
  return { content: lines.join('\n'), sources }
}

/** The ids of messages in which the app tells the model how to work. Their parts may come before them in the log. */
function contextIn(lines: readonly string[]): ReadonlySet<unknown> {
  const messages = lines.filter((line) => line.includes('"session-context"')).map((line) => ofMessage(parsed(line)))
  return new Set(messages.flatMap((message) => (message?.role === 'session-context' ? [message.id] : [])))
}

const ofMessage = (record: unknown) => (isRecord(record) && isRecord(record.message) ? record.message : undefined)

/**
 * Removes what the app tells the model before a chat begins. Nobody wrote these texts, and they name the person's folders, apps and skills.
 */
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

/** What the model is told about the person's computer: their folders, apps and skills. */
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
          // The response can repeat the request.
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
    // This may be half a line, for example. There is no telling which part is conversation and which part a tool read.
    return line
  }
}
