import { rmSync } from 'node:fs'
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { isUntitledChatSessionTitle } from '@tesselwick/workspace/lib/chats/session-titles.ts'
import { entryExists } from '../../entries.ts'
import { readChatDb, type ChatDbSession, type ReadMessage } from '../../old-chat-store/read.ts'
import { DB_FILE_SUFFIXES } from '../../old-names.ts'
import type { Mover } from '../moving.ts'
import type { TaskMessage } from './chat-rows.ts'

export type TaskConversation = {
  /** The session that the task was, with its title; nothing where the store holds none. */
  session?: ChatDbSession
  messages: TaskMessage[]
}

/** What another try may read: the fault was not the file's. */
const MAY_PASS = /disk is full|disk I\/O|out of memory|is locked|unable to open|ENOSPC|EACCES|EPERM|EBUSY|EMFILE|EIO/i

/** Reads what was said in a task. Answers nothing for a damaged store, and throws where only this try failed. */
export async function readTaskConversation(store: string, mover: Mover): Promise<TaskConversation | undefined> {
  // What lies beside a database that is gone may be all that is left of a conversation.
  if (!entryExists(store)) return DB_FILE_SUFFIXES.some((suffix) => entryExists(store + suffix)) ? undefined : { messages: [] }
  const scratch = mover.scratch()
  try {
    // Of a task only its words and files are taken over, and its database is kept: what else doesn't read must not cost them.
    const read = await readChatDb(store, scratch, { skipsDamaged: true })
    if (read.kind === 'unreadable') throw new Error(read.error)
    // What a task had others do for it are sessions below its own.
    const own = read.sessions.filter(({ session }) => !session.parentId).toSorted((one, other) => time(one) - time(other))
    const messages = new Map(
      own.flatMap((session) => session.messages.flatMap((message) => taskMessage(message) ?? [])).map((each) => [each.id, each]),
    )
    const sorted = Array.from(messages.values()).toSorted((one, other) => (one.id < other.id ? -1 : 1))
    // Words that don't read are not nothing.
    if (!sorted.length && read.leftBehind.messages) return undefined
    const session = own.at(0)?.session
    if (!session) return { messages: sorted }
    const title =
      own.map((each) => each.session.title.trim()).find((each) => each && !isUntitledChatSessionTitle(each)) ?? firstWords(sorted)
    return { messages: sorted, session: { ...session, title: title || session.title } }
  } catch (error) {
    if (MAY_PASS.test(String(error))) throw error
    return undefined
  } finally {
    rmSync(scratch, { recursive: true, force: true })
  }
}

const time = ({ session }: { session: ChatDbSession }) => session.createdAt.getTime()

/** A message as the chat shows it. One that only told the model something, or called tools, says nothing. */
function taskMessage({ message: { id, metadata, role }, parts }: ReadMessage): TaskMessage | undefined {
  if (role === 'session-context') return undefined
  const texts = parts.flatMap(({ part }) => (part.type === 'text' && part.text.trim() ? [{ id: part.metadata.id, text: part.text }] : []))
  const files = parts.flatMap(({ part }) => (part.type === 'data-attachments' ? part.data.files : []))
  return texts.length || files.length ? { id, role, createdAt: metadata.createdAt, metadata, texts, files } : undefined
}

const TITLE_LENGTH = 60

function firstWords(messages: readonly TaskMessage[]): string {
  const said = messages.find(({ role, texts }) => role === 'user' && texts.length)?.texts[0].text ?? ''
  return startOfText(said.replace(/\s+/g, ' ').trim(), TITLE_LENGTH)
}
