/*
 * Turns a chat file, with one JSON record per line, into rows for the review. `recordRows` parses
 * the lines, collects the roles of the messages, and then makes at most one row per record.
 * `partRow` describes parts of messages and `recordRow` everything else. Flattening all the values
 * is left to each row's `fields` function.
 */
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { toolLook } from '@tesselwick/workspace/lib/transcript/tools.ts'
import { flatten, gist, oneLine, type Fields, type ReviewField } from './fields.ts'

/** A line of a chat's files in readable form. */
export type RecordRow = {
  label: string
  text: string
  /**
   * Set for commands and for lines that couldn't be parsed.
   */
  mono: boolean
  failed: boolean
  /** Called when the row is expanded, because a long chat has thousands of rows. */
  fields: () => readonly ReviewField[]
  /**
   * Missing if the record has no time as text. `chatGroups` then uses the time of the row before,
   * and sorts by comparing the texts.
   */
  at?: string
  /** Set for messages of the conversation. All other rows are collapsed between them. */
  isText: boolean
}

type Told = Omit<RecordRow, 'at' | 'isText'>

/** Records and parts that aren't worth a row. */
const SKIPPED: ReadonlySet<string> = new Set(['message', 'reasoning', 'session', 'step-start'])

/** The role of messages in which the app tells the model how to work. */
const CONTEXT = 'session-context'

export function recordRows(content: string): RecordRow[] {
  // Blank lines are removed before parsing, so that `lines` and `records` have the same indexes.
  const lines = content.split('\n').filter((line) => line.trim())
  const records = lines.map(parsed)
  const roles = rolesIn(records)
  return records.flatMap((record, place): RecordRow[] => {
    // Shown instead of skipped, because the line will be sent as well.
    if (record === UNREADABLE)
      return [{ label: 'Unreadable', text: oneLine(lines[place]), mono: true, failed: true, fields: () => [], isText: false }]
    if (!isRecord(record)) return []
    const { at, message, part, t } = record
    const isPart = t === 'part' && isRecord(part)
    const kind = isPart ? typeOf(part) : kindOf(record)
    // A part is judged by its own type, so `reasoning` is dropped. A `message` record normally
    // adds nothing to its parts, but gets a row if its metadata has an error.
    if (SKIPPED.has(kind) && !(t === 'message' && hasFailed(message))) return []
    const role = isPart && isRecord(part.metadata) ? roles.get(part.metadata.messageId) : undefined
    return [
      {
        ...(isPart ? partRow(part, role) : recordRow(record)),
        ...(typeof at === 'string' && { at }),
        isText: isPart && kind === 'text' && role !== CONTEXT,
      },
    ]
  })
}

/**
 * A symbol, because `JSON.parse` can return null, false or any text but never this.
 */
const UNREADABLE = Symbol('unreadable')
function parsed(line: string): unknown {
  try {
    return JSON.parse(line)
  } catch {
    return UNREADABLE
  }
}

/** The role of each message, collected first because a message's parts may come before it. */
const rolesIn = (records: readonly unknown[]): ReadonlyMap<unknown, unknown> =>
  new Map(records.flatMap((record) => (isRecord(record) && isRecord(record.message) ? [[record.message.id, record.message.role]] : [])))

const hasFailed = (message: unknown) => isRecord(message) && isRecord(message.metadata) && message.metadata.error !== undefined
const typeOf = ({ type }: Fields) => (typeof type === 'string' ? type : 'part')
const kindOf = ({ t }: Fields) => (typeof t === 'string' ? t : 'record')

function partRow(part: Fields, role: unknown): Told {
  const type = typeOf(part)
  // The type is already told by the label, so it isn't repeated in the fields.
  const { type: _, ...rest } = part
  const fields = () => flatten(rest)
  if (type === 'text')
    return {
      label: role === 'user' ? 'You' : role === CONTEXT ? 'Instructions' : 'Tesselwick',
      text: typeof part.text === 'string' && role !== CONTEXT ? oneLine(part.text) : '',
      mono: false,
      failed: false,
      fields,
    }
  const { data, errorText, input, output, state } = part
  // A step can end normally and still have failed, such as a command whose output has an
  // `exitCode` of 1.
  const failed = state === 'output-error' || Boolean(errorText) || exitedBadly(output)
  const command = isRecord(input) && typeof input.command === 'string' ? input.command : undefined
  // The first text found wins: the command, then the gist of the input, of the data and of the
  // whole part.
  return {
    label: failed ? 'Failed' : kindLabel(type),
    text: oneLine(command ?? (gist(input) || gist(data) || gist(part))),
    mono: command !== undefined,
    failed,
    fields,
  }
}

const exitedBadly = (output: unknown) => isRecord(output) && typeof output.exitCode === 'number' && output.exitCode !== 0

function recordRow(record: Fields): Told {
  // Left out of both the row's text and its fields.
  const { at: _at, seq: _seq, t: _t, ...rest } = record
  const kind = kindOf(record)
  return { label: kindLabel(kind), text: oneLine(recordText(kind, rest)), mono: false, failed: false, fields: () => flatten(rest) }
}

function recordText(kind: string, record: Fields): string {
  const { field, value, visited } = record
  // A text is shown as it is, even if empty. For `model` with the value `{ limit: 3 }` there is no
  // gist, so the row says `model: {"limit":3}`.
  if (kind === 'set') return `${String(field)}: ${typeof value === 'string' ? value : gist(value) || JSON.stringify(value)}`
  if (kind === 'sites' && Array.isArray(visited)) return visited.join(', ')
  return gist(record)
}

const LABELS: Readonly<Record<string, string>> = { ask: 'Asked', answer: 'Answered', message: 'Message', set: 'Setting', sites: 'Sites' }

function kindLabel(kind: string): string {
  if (kind.startsWith('tool-')) return toolLook(kind).label
  // `hasOwn` keeps a kind such as `constructor` from finding a member of the object's prototype.
  if (Object.hasOwn(LABELS, kind)) return LABELS[kind]
  // Makes a label from any other kind: `data-fileRead_done` becomes “File read done”. The capitals
  // are split off before everything is made lower case, or the word boundary would be lost.
  const words = kind
    .replace(/^data-/, '')
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replaceAll(/[-_]/g, ' ')
    .toLowerCase()
  return words.charAt(0).toUpperCase() + words.slice(1)
}
