import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { onceEach } from '@tesselwick/shared/once-each.ts'
import { chatActivity } from '../chats/activity.ts'
import { chatAgents } from '../chats/chat-agents.ts'
import { chatOfSession, listAllChatIds, sessionOfChat } from '../chats/chat-index.ts'
import { withChatRecords } from '../chats/with-chat-records.ts'
import { readDeviceName } from '../files/device-file.ts'
import { currentPlace } from '../files/open-places.ts'
import type { DeviceId } from '../ids/device-id.ts'
import type { ChatId } from '../ids/folder-name.ts'
import type { SessionId } from '../ids/store-id.ts'
import { liveView } from '../records/views/session-views.ts'
import { latestStepIn } from '../transcript/latest-step.ts'
import { chatDigest } from './digest.ts'
import { chatListApps } from './neighbours.ts'
import { chatFor, type AtWork } from './row.ts'
import type { ChatListRow } from './rows/chat-list-row.ts'

/** How many chats to read in parallel. More would only wait for the disk. */
const READ_LIMIT = 8
/** How long rows are made before other work gets a turn. */
const READING_MS = 4

export const loadShared = async () => ({ knownApps: await chatListApps().knownApps() })

/** Lets a caller give up on slow chats, such as very long ones or ones that a cloud service has yet to download. */
type Patience = {
  ms: number
  /** Called for each chat that takes too long to read, with a promise that settles once it has been read. */
  onLate: (chatId: ChatId, read: Promise<unknown>) => void
}

/** The rows of these chats, as in the chat list. Leaves out chats that are unknown or can't be read. */
export async function listedChats(
  chatIds: readonly ChatId[],
  shared?: { knownApps: ReadonlySet<string> },
  patience?: Patience,
): Promise<Map<ChatId, ChatListRow>> {
  const { knownApps } = shared ?? (await loadShared())
  const rows = new Map<ChatId, ChatListRow>()
  const now = new Date()
  const { devicesDir } = currentPlace()
  const nameOf = onceEach(async (device) => (await readDeviceName({ device: device as DeviceId, devicesDir })) ?? 'another computer')
  const waiting = chatIds.values()
  let pause = performance.now() + READING_MS
  let others: Promise<void> | undefined
  // All lanes pause at the same time. Otherwise each would block the event loop for a full turn.
  const letOthersWork = () =>
    (others ??= new Promise((resolve) => {
      setImmediate(() => {
        pause = performance.now() + READING_MS
        others = undefined
        resolve()
      })
    }))
  const read = async () => {
    for (const chatId of waiting) {
      const sessionId = sessionOfChat(chatId)
      const reading = sessionId && chatDigest(chatId, sessionId)
      const digest = patience && reading ? await withinTimeout(reading, patience.ms, (): typeof LATE => LATE) : await reading
      if (digest === LATE) patience?.onLate(chatId, reading!)
      else if (sessionId && digest) {
        const computer = digest.unfinished.elsewhere && (await nameOf(digest.unfinished.elsewhere.device))
        rows.set(chatId, chatFor(chatId, digest, { knownApps, now }, { ...(await atWork(chatId, sessionId)), computer }))
      }
      while (performance.now() >= pause) await letOthersWork()
    }
  }
  await Promise.all(Array.from({ length: Math.min(READ_LIMIT, chatIds.length) }, read))
  return rows
}

const LATE = Symbol('late')

const AT_REST: AtWork = { tasks: [] }

async function atWork(chatId: ChatId, sessionId: SessionId): Promise<AtWork> {
  if (!chatAgents().isWorking(chatId)) return AT_REST
  const { running } = await chatActivity(chatId)
  if (!chatAgents().isWorking(chatId, sessionId)) return { tasks: running }
  // The digest covers what the running turn has already written. This adds the step that is only in memory.
  const turn = await withChatRecords(chatId, async (records) => liveView(await records.read(chatId), sessionId))
  const ownStep = turn.ok ? latestStepIn(turn.value) : undefined
  return { tasks: running, ...(ownStep && { ownStep }) }
}

/** The rows of all chats, in no particular order. */
export const listChats = async (): Promise<ChatListRow[]> => Array.from((await listedChats(await listAllChatIds())).values())

export const chatById = async (chatId: ChatId): Promise<ChatListRow | undefined> => (await listedChats([chatId])).get(chatId)

/** Finds the chat of a session, which may be the chat's own or that of one of its tasks. */
export async function chatHolding(sessionId: SessionId): Promise<ChatId | undefined> {
  const known = chatOfSession(sessionId)
  if (known) return known
  for (const chatId of await listAllChatIds()) {
    const own = sessionOfChat(chatId)
    if (own && (await chatDigest(chatId, own))?.tasks.includes(sessionId)) return chatId
  }
  return undefined
}
