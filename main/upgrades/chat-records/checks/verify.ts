import path from 'node:path'
import { isRecord } from '@tesselwick/shared/is-record.ts'
import { readInSlices, withHandle } from '@tesselwick/workspace/lib/files/whole-lines.ts'
import { ChatFold } from '@tesselwick/workspace/lib/records/fold/chat-fold.ts'
import { recordNames } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import type { FoldedSession } from '@tesselwick/workspace/lib/records/fold/folded-chat.ts'
import { readBlob } from '@tesselwick/workspace/lib/records/format/blobs.ts'
import { partFromRecord } from '@tesselwick/workspace/lib/records/parts/part-blobs.ts'
import type { SessionMessage, SessionMessageRecord } from '@tesselwick/workspace/lib/session-message/message.ts'
import { PART_DATE_KEYS, type SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import type { SessionMessageRelaxedPart } from '@tesselwick/workspace/lib/session-message/relaxed-part.ts'
import type { ChatDbRead, ChatDbSession, ReadMessage } from '../../old-chat-store/read.ts'
import { pause } from '../../pause.ts'
import { entriesIn } from '../chat-folder.ts'
import { addDifference, addDifferences, datesKept, MOST_DIFFERENCES, type Difference } from './differences.ts'

type Parts = Map<string, Record<string, unknown>>
type StoredParts = ReadonlyMap<string, SessionMessageRelaxedPart>

/**
 * Returns where the written records differ from the store from which they were made. Reads the files again instead of using what is in
 * memory.
 */
export async function verify(folder: string, { sessions }: Pick<ChatDbRead, 'sessions'>): Promise<Difference[]> {
  const differences: Difference[] = []
  const fold = new ChatFold()
  const whole = sessions.flatMap(({ messages }) => messages.flatMap(({ parts }) => parts))
  const stored: StoredParts = new Map(whole.map((each) => [each.part.metadata.id, each.stored]))
  for (const name of recordNames(entriesIn(folder))) await readFile({ differences, folder, fold, name, stored })
  const folded = new Map(fold.chat().sessions.map((session) => [session.id, session]))
  for (const { messages, session, sites } of sessions) {
    if (differences.length >= MOST_DIFFERENCES) break
    const found = folded.get(session.id)
    if (!found) {
      addDifference(differences, session.id, 'a session', undefined)
      continue
    }
    addDifferences(differences, session.id, wholeRow(session), sessionRow(found))
    addDifferences(differences, `${session.id} sites`, sites, found.sites)
    addDifferences(
      differences,
      `${session.id} messages`,
      messages.map(({ message }) => message),
      found.messages.map(withoutParts),
    )
    for (const [index, message] of messages.entries()) {
      await compareParts(differences, { folder, found: found.messages[index]?.parts ?? [], message, session: session.id })
    }
  }
  return differences
}

function withoutParts(whole: SessionMessage): SessionMessageRecord {
  const { parts: _, ...message } = whole
  return message
}

type Comparing = { folder: string; found: readonly SessionMessagePart[]; message: ReadMessage; session: string }

async function compareParts(differences: Difference[], { folder, found, message, session }: Comparing) {
  const at = `${session}/${message.message.id} parts`
  if (found.length !== message.parts.length) addDifference(differences, `${at}.length`, message.parts.length, found.length)
  for (const [index, { part }] of message.parts.entries()) {
    if (differences.length >= MOST_DIFFERENCES) return
    await pause()
    const read = found[index] && (await partFromRecord(found[index], (name) => readBlob(folder, name)))
    addDifferences(differences, `${at}[${index}]`, part, read)
    datesKept(differences, `${at}[${index}]`, withOwnDates(part), read)
  }
}

/**
 * Returns the part's own data for comparison. Leaves out a call's input and output, because its tool's schema accepts a date as well as its
 * text. Also leaves out further times that other builds noted and nobody reads.
 */
function withOwnDates(part: SessionMessagePart): unknown {
  const own = { ...part, metadata: Object.fromEntries(PART_DATE_KEYS.map((key) => [key, part.metadata[key]])) }
  return isToolPart(part) ? { ...own, input: undefined, output: undefined } : own
}

/** The output's bytes are in files of their own, which were compared separately. */
function withoutOutput(part: object | undefined): unknown {
  return part && 'output' in part ? { ...part, output: undefined } : part
}

const LINE_FEED = 10

type Reading = { differences: Difference[]; folder: string; fold: ChatFold; name: string; stored: StoredParts }

/**
 * Reads a file as every reader does, and compares its parts as they are written there. This matters because a reader merges everything
 * unknown into one note, but the file must contain all of the store's data. Parts aren't kept in memory, because a chat can be as large as
 * all of it.
 */
async function readFile({ differences, fold, folder, name, stored }: Reading) {
  const next = () => fold.cursor(name).offset
  const take = (bytes: Buffer) => {
    const from = next()
    const goesOn = fold.add(name, bytes)
    const parts: Parts = new Map()
    addPartLines(parts, bytes.subarray(0, next() - from))
    for (const [id, part] of parts) addDifferences(differences, `${id} as written`, withoutOutput(stored.get(id)), withoutOutput(part))
    return goesOn
  }
  await withHandle(path.join(folder, name), { ownFolder: folder }, (handle) => readInSlices(handle, next, take))
}

/** Reads the parts from a log's bytes, before any schema is applied. A later line for a part replaces the earlier one. */
function addPartLines(parts: Parts, bytes: Buffer): void {
  let start = 0
  while (start < bytes.length) {
    const end = bytes.indexOf(LINE_FEED, start)
    const part = partIn(bytes.toString('utf8', start, end < 0 ? bytes.length : end))
    if (part) parts.set(part.id, part.part)
    if (end < 0) return
    start = end + 1
  }
}

function partIn(line: string) {
  try {
    const record: unknown = JSON.parse(line)
    if (!isRecord(record) || record.t !== 'part' || !isRecord(record.part)) return undefined
    const { metadata } = record.part
    return isRecord(metadata) && typeof metadata.id === 'string' ? { id: metadata.id, part: record.part } : undefined
  } catch {
    return undefined
  }
}

/** Returns the session in the form in which an old store would have held it. */
function sessionRow(session: FoldedSession): Record<string, unknown> {
  const { createdAt, forkedAt, handle, id, parent, rollover, settings, startedAs, stopped, updatedAt } = session
  const { archived, project, starred, title, unread } = settings
  return {
    id,
    createdAt,
    updatedAt,
    title: title?.value.text ?? startedAs,
    ...(parent && { parentId: parent }),
    ...(forkedAt && { forkedAtMessageId: forkedAt }),
    ...(handle !== undefined && { handle }),
    ...(title && !title.value.auto && { titleSettledAt: title.at }),
    ...(starred?.value && { starredAt: starred.at }),
    ...(archived?.value && { archivedAt: archived.at }),
    ...(unread?.value && { unreadAt: unread.at }),
    ...(unread?.value === 'marked' && { unreadByUser: true }),
    ...(typeof project?.value === 'string' && { project: project.value }),
    ...(rollover && { rolledOverAfterMessageId: rollover.after }),
    ...(rollover?.usableTokens !== undefined && { rolledOverUnderUsableTokens: rollover.usableTokens }),
    ...(stopped && { stoppedBy: stopped.by }),
  }
}

/**
 * Removes what means nothing on its own: who marked a session as unread that has been read since, the room for a reset that never happened,
 * and a last change before the session began, which a clock that was set back can leave.
 */
function wholeRow({ rolledOverUnderUsableTokens, unreadByUser, ...row }: ChatDbSession): Record<string, unknown> {
  return {
    ...row,
    updatedAt: row.updatedAt < row.createdAt ? row.createdAt : row.updatedAt,
    ...(row.unreadAt && unreadByUser && { unreadByUser }),
    ...(row.rolledOverAfterMessageId && { rolledOverUnderUsableTokens }),
  }
}
