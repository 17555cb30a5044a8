import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { ChatFold } from '@tesselwick/workspace/lib/records/fold/chat-fold.ts'
import { foldFile, recordNames } from '@tesselwick/workspace/lib/records/fold/fold-folder.ts'
import { forEachLogRecord, FILE_START } from '@tesselwick/workspace/lib/records/fold/read-lines.ts'
import { parseRecordFileName } from '@tesselwick/workspace/lib/records/format/record-file-names.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ChatDbRead } from '../old-chat-store/read.ts'
import { entriesIn } from './chat-folder.ts'
import { isDamageNote } from './damage-note.ts'
import type { RecordedSession } from './write-records.ts'

type Missing = {
  /** The sessions with only those messages and parts that the records lack. */
  sessions: RecordedSession[]
  /** How much of a session's logs has been read. */
  continuesFor: (session: SessionId) => Record<string, number>
}

/**
 * Returns what a chat's records lack of its store. An older version on another computer may have continued the chat in the store, or a sync
 * service may have delivered the store after somebody had written in the chat. Messages that were deleted since aren't missing.
 */
export async function missingInRecords(folder: string, { sessions }: Pick<ChatDbRead, 'sessions'>): Promise<Missing> {
  const fold = new ChatFold()
  const deleted = new Set<string>()
  for (const name of recordNames(entriesIn(folder))) {
    await foldFile(fold, folder, name)
    if (parseRecordFileName(name)?.kind !== 'log') continue
    forEachLogRecord(await readFile(path.join(folder, name)), FILE_START, (record) => {
      if (record.t === 'retract') for (const id of record.messages) deleted.add(id)
    })
  }
  const held = new Map(fold.chat().sessions.map((session) => [session.id, session]))
  const missing = sessions.flatMap((session): RecordedSession[] => {
    const there = held.get(session.session.id)
    if (!there) return [session]
    const known = new Map(there.messages.map(({ id, parts }) => [id, new Set(parts.map(({ metadata }) => metadata.id))]))
    const messages = session.messages.flatMap(({ message, parts }) => {
      const knownParts = known.get(message.id)
      const lacking = parts.filter(({ part }) => !knownParts?.has(part.metadata.id))
      return deleted.has(message.id) || (knownParts && !lacking.length) ? [] : [{ message, parts: lacking }]
    })
    const inStore = new Set(session.messages.map(({ message }) => message.id))
    const outdated = there.messages.filter((each) => isDamageNote(each) && !inStore.has(each.id)).map(({ id }) => id)
    return messages.length || outdated.length ? [{ ...session, messages, outdated }] : []
  })
  return { sessions: missing, continuesFor: (session) => fold.continuesFor(session) }
}
