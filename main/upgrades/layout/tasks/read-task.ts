import { rmSync } from 'node:fs'
import { isUntitledChatSessionTitle } from '@tesselwick/workspace/lib/chats/session-titles.ts'
import { entryExists } from '../../entries.ts'
import { firstWords } from '../../old-chat-store/mended-rows.ts'
import { readChatDb, type ChatDbSession, type ReadMessage } from '../../old-chat-store/read.ts'
import { DB_FILE_SUFFIXES } from '../../old-names.ts'
import type { Mover } from '../moving.ts'
import type { TaskMessage } from './chat-rows.ts'

export type TaskConversation = {
  /** The task's session with its title. Undefined if the store has none. */
  session?: ChatDbSession
  messages: TaskMessage[]
  /** Whether a chat ran the task, and not the person. */
  isOfChat?: boolean
}

/** Errors that may disappear at the next attempt, because the file isn't the cause. */
const MAY_PASS = /disk is full|disk I\/O|out of memory|is locked|unable to open|ENOSPC|EACCES|EPERM|EBUSY|EMFILE|EIO/i

/** Reads a task's messages. Returns nothing if the store is damaged, and throws if another attempt may succeed. */
export async function readTaskConversation(store: string, mover: Mover): Promise<TaskConversation | undefined> {
  // If the database is missing, the files beside it may be all that is left of a conversation.
  if (!entryExists(store)) return DB_FILE_SUFFIXES.some((suffix) => entryExists(store + suffix)) ? undefined : { messages: [] }
  const scratch = mover.scratch()
  try {
    // Only the task's text and files are imported, and its database is kept. So damage elsewhere in it is ignored.
    const read = await readChatDb(store, scratch, { skipsDamaged: true })
    if (read.kind === 'unreadable') throw new Error(read.error)
    // Sessions with a parent are work that the task delegated.
    const own = read.sessions.filter(({ session }) => !session.parentId).toSorted((one, other) => time(one) - time(other))
    if (read.sessions.length && !own.length) return { messages: [], isOfChat: true }
    const messages = new Map(
      own.flatMap((session) => session.messages.flatMap((message) => taskMessage(message) ?? [])).map((each) => [each.id, each]),
    )
    const sorted = Array.from(messages.values()).toSorted((one, other) => (one.id < other.id ? -1 : 1))
    // If messages exist but can't be read, the task isn't empty.
    if (!sorted.length && read.leftBehind.messages) return undefined
    const session = own.at(0)?.session
    if (!session) return { messages: sorted }
    const title =
      own.map((each) => each.session.title.trim()).find((each) => each && !isUntitledChatSessionTitle(each)) ??
      firstWords(own.flatMap((each) => each.messages))
    return { messages: sorted, session: { ...session, title: title || session.title } }
  } catch (error) {
    if (MAY_PASS.test(String(error))) throw error
    return undefined
  } finally {
    rmSync(scratch, { recursive: true, force: true })
  }
}

const time = ({ session }: { session: ChatDbSession }) => session.createdAt.getTime()

/** Returns a message as the chat shows it. Returns nothing for messages that only informed the model or called tools. */
function taskMessage({ message: { id, metadata, role }, parts }: ReadMessage): TaskMessage | undefined {
  if (role === 'session-context') return undefined
  const texts = parts.flatMap(({ part }) => (part.type === 'text' && part.text.trim() ? [{ id: part.metadata.id, text: part.text }] : []))
  const files = parts.flatMap(({ part }) => (part.type === 'data-attachments' ? part.data.files : []))
  return texts.length || files.length ? { id, role, createdAt: metadata.createdAt, metadata, texts, files } : undefined
}
