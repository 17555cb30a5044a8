import { setTimeout as pause } from 'node:timers/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { freeBytes } from '@tesselwick/shared/processes/free-bytes.ts'
import { stripMarkdown } from '@tesselwick/shared/strip-markdown.ts'
import { filesStamp } from '../chat-list/files-stamp.ts'
import { typedIn } from '../chat-list/message-facts.ts'
import { leaveIfDamaged } from '../database/workspace-db.ts'
import { chatDir } from '../files/open-places.ts'
import { installWorkspaceHost } from '../host.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import { foldChatHere } from '../records/fold/fold-folder.ts'
import { sessionOf } from '../records/write/session-row.ts'
import { isTypedByUser } from '../session-message/predicates.ts'
import { textForMessage } from '../session-message/readings.ts'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../workspace-config.ts'
import type { AskedOfSearch, ToldBySearch } from './chat-search.ts'
import { findSaid, forgetSaid, keepSaid, searchedChats, stampOfSaid } from './said-index.ts'

// The thread of `chat-search.ts`. It reads the chats' files by itself, so that the main thread does nothing for it.

/** How long to rest for each millisecond of work, so that the computer stays free for the person. */
const REST_SHARE = 3
/** The same while a search lacks chats. Others still have to get their turns to write to the database. */
const HURRIED_REST_SHARE = 0.3
/** How long to work before the next rest. */
const WORKING_MS = 20
/** When a disk fills up, the index can wait. */
const LEAST_FREE_BYTES = 1024 ** 3

const tell = (told: ToldBySearch) => parentPort?.postMessage(told)
const captureException = (error: unknown) => tell({ error })
installWorkspaceHost({ captureException })
setWorkspaceConfig({ ...(workerData as Omit<WorkspaceConfig, 'captureException'>), captureException })

/** The chats to look at, the next one first. */
let due = new Map<ChatId, SessionId>()
/** The chat that is being read, until it is deleted. */
let current: ChatId | undefined
let isReading = false
/** Whether the thread knows yet which chats there are. */
let isListed = false
/** Whether a search lacked chats. */
let isAwaited = false

parentPort?.on('message', (asked: AskedOfSearch) => {
  if ('search' in asked) {
    isAwaited = !isListed || due.size > 0 || current !== undefined
    tell({ number: asked.number, found: tried(() => findSaid(asked.search)) ?? new Map(), isWhole: !isAwaited })
  } else {
    const there = new Map(asked.chats.flatMap(([chat, session]) => (session ? [[chat, session] as const] : [])))
    const gone = asked.isAll
      ? (tried(searchedChats) ?? []).filter((chat) => !there.has(chat))
      : asked.chats.flatMap(([chat, session]) => (session ? [] : chat))
    for (const chat of gone) {
      due.delete(chat)
      if (current === chat) current = undefined
      tried(() => forgetSaid(chat))
    }
    isListed ||= asked.isAll === true
    due = new Map([...there, ...due])
    if (!isReading) void readDue()
  }
})

function tried<Answer>(work: () => Answer): Answer | undefined {
  try {
    return work()
  } catch (error) {
    if (!leaveIfDamaged(error)) captureException(error)
    return undefined
  }
}

async function readDue() {
  isReading = true
  try {
    let began = performance.now()
    const restIfDue = async () => {
      if (performance.now() - began < WORKING_MS) return
      await pause((performance.now() - began) * (isAwaited ? HURRIED_REST_SHARE : REST_SHARE))
      began = performance.now()
    }
    for (let next = due.entries().next().value; next; next = due.entries().next().value) {
      const [chat, session] = next
      due.delete(chat)
      current = chat
      // Take the stamp before reading, so that changes made in between are noticed.
      const stamp = filesStamp(chatDir(chat))
      if (stamp !== undefined && stamp !== stampOfSaid(chat)) {
        if ((freeBytes(getWorkspaceConfig().workspaceMachineDir) ?? Infinity) < LEAST_FREE_BYTES) break
        const texts = await saidIn(chat, session)
        if (texts && current === chat) {
          for (const _ of keepSaid(chat, texts, stamp)) {
            await restIfDue()
            if (current !== chat) break
          }
        }
      }
      await restIfDue()
    }
  } catch (error) {
    if (!leaveIfDamaged(error)) captureException(error)
  }
  // What could not be read is tried again after the next start.
  due.clear()
  current = undefined
  isReading = false
}

/** What the person and the agent said in a chat, and its title. Undefined if it can't be read now. */
async function saidIn(chat: ChatId, own: SessionId): Promise<string[] | undefined> {
  const read = await foldChatHere(chatDir(chat)).catch(() => undefined)
  const session = read?.sessions.find(({ id }) => id === own)
  if (!session) return undefined
  const said = session.messages.flatMap((message) => {
    if (message.role === 'assistant') return stripMarkdown(textForMessage(message))
    // The rest are notes of the app for the agent.
    return message.role === 'user' && isTypedByUser(message) ? typedIn(message) : []
  })
  return [sessionOf(session).title, ...said]
}
