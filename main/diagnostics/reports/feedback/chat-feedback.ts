import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { parseRecordFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import { FEEDBACK_LIMITS } from '../../../../src/shared/problem-reports/feedback-files.ts'
import type { DescribedFeedback } from '../../../../src/shared/problem-reports/reports.ts'
import { outlineSessionLog } from '../outline/outline-log.ts'
import type { RecordFile } from '../redaction/chat-files.ts'
import type { ReportRedactor } from '../redaction/report-redactor.ts'
import { feedbackItem } from './feedback-item.ts'
import { trimmedToFit } from './trimmed-to-fit.ts'

const MOST_FILES = 150

/** The chat's own session, and then its tasks. */
export type ChatSession = { id: string; title: string; isTask: boolean }
export type ChatToDescribe = { id: string; folder: string; sessions: readonly ChatSession[]; startedWith?: string }

/** The chat as feedback carries it: what was said and done, and how it is set up. Nothing where nobody ever wrote in it. */
export async function describeChatFeedback(chat: ChatToDescribe, redactor: ReportRedactor): Promise<DescribedFeedback['chat']> {
  const entries = await readdir(chat.folder, { withFileTypes: true })
  const names = entries.filter((entry) => entry.isFile() && recordFile(entry.name)).map(({ name }) => name)
  const files = await Promise.all(
    names.toSorted().map(async (name) => ({ name, content: await readFile(path.join(chat.folder, name), 'utf8') })),
  )
  // Outlined first: most of a chat is what tools read, which never has to be searched for names.
  const outlined = redactor.chatFiles(files, ({ content, name }) =>
    recordFile(name)?.kind === 'log' ? outlineSessionLog(content).content : content,
  )
  return chatFeedback(outlined, chat.sessions)
}

/** Puts together what is sent of a chat, from its files as they may be sent. */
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
    // An id begins with the time at which it was made.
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

/** What a file of records is by its name. A sync service's copy has more in its name, such as whose computer it came from. */
function recordFile(name: string) {
  const named = parseRecordFileName(name)
  return named?.copy === undefined ? named : undefined
}
