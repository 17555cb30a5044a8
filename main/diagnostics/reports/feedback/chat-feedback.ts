import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { parseRecordFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import { FEEDBACK_LIMITS } from '../../../../src/shared/problem-reports/feedback-files.ts'
import type { DescribedFeedback, TrimmedChat } from '../../../../src/shared/problem-reports/reports.ts'
import { outlineSessionLog } from '../outline/outline-log.ts'
import type { RecordFile } from '../redaction/chat-files.ts'
import type { ReportRedactor } from '../redaction/report-redactor.ts'
import { feedbackItem, jsonSize } from './feedback-item.ts'

const MOST_FILES = 150

/** The chat's own session, or one of its tasks. */
type ChatSession = { id: string; title: string; isTask: boolean }
export type ChatToDescribe = { id: string; folder: string; sessions: readonly ChatSession[]; startedWith?: string }

/** The chat as included in feedback: what was said and done, and how it is set up. Undefined if nobody ever wrote in it. */
export async function describeChatFeedback(chat: ChatToDescribe, redactor: ReportRedactor): Promise<DescribedFeedback['chat']> {
  const entries = await readdir(chat.folder, { withFileTypes: true })
  const names = entries.filter((entry) => entry.isFile() && recordFile(entry.name)).map(({ name }) => name)
  const files = await Promise.all(
    names.toSorted().map(async (name) => ({ name, content: await readFile(path.join(chat.folder, name), 'utf8') })),
  )
  // Outline first: most of a chat is what tools read, which then needn't be searched for names.
  const outlined = redactor.chatFiles(files, ({ content, name }) =>
    recordFile(name)?.kind === 'log' ? outlineSessionLog(content).content : content,
  )
  return chatFeedback(outlined, chat.sessions)
}

/** Builds the chat's part of the feedback from its files, which must already be redacted. */
export function chatFeedback(
  files: readonly RecordFile[],
  sessions: readonly ChatSession[],
  { maxBytes = FEEDBACK_LIMITS.chat, maxFiles = MOST_FILES }: { maxBytes?: number; maxFiles?: number } = {},
): DescribedFeedback['chat'] {
  const logs = new Map<string, RecordFile[]>()
  const settings: RecordFile[] = []
  for (const file of files) {
    const named = recordFile(file.name)
    if (named?.kind === 'log') logs.set(named.session, [...(logs.get(named.session) ?? []), file])
    else if (named) settings.push(file)
  }
  if (!logs.size) return undefined
  const known = new Set(sessions.map(({ id }) => id))
  const others = Array.from(logs.keys()).filter((id) => !known.has(id))
  const inOrder = [...sessions, ...others.map((id) => ({ id, title: id, isTask: true }))]
  const given = inOrder.flatMap((session) => (logs.get(session.id) ?? []).map((file) => ({ session, file })))
  const placesOf = (isTask: boolean) =>
    given.flatMap(({ session }, place) => (session.isTask === isTask ? [{ id: session.id, place }] : []))
  const fitted = trimmedToFit({
    files: [
      ...given.map(({ file, session }) => sentFile(file, session.isTask ? `Task: ${session.title}` : quoted(session.title))),
      ...settings.map((file) => sentFile(file, 'Chat settings')),
    ],
    maxBytes,
    maxFiles,
    ownLogs: placesOf(false).map(({ place }) => place),
    // Ids start with the time at which they were made, so this sorts by age.
    taskLogs: placesOf(true)
      .toSorted((one, other) => (one.id < other.id ? -1 : one.id > other.id ? 1 : 0))
      .map(({ place }) => place),
  })
  const own = sessions.find(({ isTask }) => !isTask)
  return {
    item: feedbackItem({ id: 'chat', kind: 'chat', label: 'This chat', files: fitted.files }),
    title: own ? quoted(own.title) : 'This chat',
    ...(fitted.trimmed && { trimmed: fitted.trimmed }),
  }
}

const sentFile = ({ content, name }: RecordFile, label: string) => ({ content, label, path: `chat/${name}` })
const quoted = (title: string) => `“${title}”`

/**
 * What kind of file a name belongs to. Copies made by a sync service have more in their names, such as the computer that they came from.
 */
function recordFile(name: string) {
  const named = parseRecordFileName(name)
  return named?.copy === undefined ? named : undefined
}

type Given<File> = {
  files: readonly File[]
  maxBytes: number
  maxFiles: number
  /** The indexes of the chat's own logs among the files. `taskLogs` are those of its tasks, oldest first. */
  ownLogs: readonly number[]
  taskLogs: readonly number[]
}

/**
 * Shortens a chat's files until they fit. The oldest tasks are removed first and the chat's own records last. Files lose complete records
 * and keep their first one, so that the rest still reads as a chat.
 */
function trimmedToFit<File extends { content: string }>(given: Given<File>): { files: File[]; trimmed?: TrimmedChat } {
  const { files, maxBytes, maxFiles, ownLogs, taskLogs } = given
  const dropped = new Set(taskLogs.slice(0, Math.max(0, files.length - maxFiles)))
  const contents = new Map(files.map(({ content }, place) => [place, content]))
  let droppedRecords = Array.from(dropped).reduce((sum, place) => sum + recordsIn(files[place].content).length, 0)
  let over = files.reduce((sum, { content }, place) => sum + (dropped.has(place) ? 0 : jsonSize(content)), -maxBytes)

  for (const place of [...taskLogs, ...ownLogs]) {
    if (over <= 0) break
    if (dropped.has(place)) continue
    const [header, ...records] = recordsIn(files[place].content)
    let gone = 0
    // Each record's line break is removed with it.
    while (over > 0 && gone < records.length) over -= jsonSize(records[gone++]) + jsonSize('\n')
    droppedRecords += gone
    if (gone) contents.set(place, [header, ...records.slice(gone), ''].join('\n'))
  }

  const kept = files.flatMap((file, place) => (dropped.has(place) ? [] : [{ ...file, content: contents.get(place) ?? file.content }]))
  return { files: kept, ...(droppedRecords > 0 && { trimmed: { droppedLogs: dropped.size, droppedRecords } }) }
}

const recordsIn = (log: string) => log.split('\n').filter(Boolean)
