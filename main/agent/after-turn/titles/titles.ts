import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { ok, type Result } from '@tesselwick/shared/result.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { saveMark } from '@tesselwick/workspace/lib/chats/marks.ts'
import { isUntitledChatSessionTitle } from '@tesselwick/workspace/lib/chats/session-titles.ts'
import { checkSettled } from '@tesselwick/workspace/lib/chats/settling.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { OfSession } from '../../../base/turns/turn-hook.ts'
import { captureFor } from '../../../base/capture-exception.ts'
import { publisher } from '../../../base/publisher.ts'
import type { NewChat } from '../../contracts.ts'
import { findModel } from '../../step/model-client.ts'
import { modelURIFor } from '../../wakes/wake-model.ts'
import { answersOneAtATime, whileAtRest } from '../while-at-rest.ts'
import { generateTitleFromUserMessage, type TitleRequest } from './ask-title.ts'
import { nameKey, namesBeside, untakenTitle, type NamesBeside } from '../../../projects/chats/chat-names.ts'
import { asksIn, conversationIn } from './title-source.ts'

// A chat is named from its first message, once more when it first settles with a reply, and then only as the
// person asks for it. A name that the person gave is theirs.

const capture = captureFor('titles')
/** After so many asks that led to no name, the chat goes by its first words for good. */
const ASKS_WITHOUT_A_NAME = 3

/** New chats whose names would hold up their first replies. */
const waiting = new Map<ChatId, NewChat>()

/** Names a chat that was just written to, or has that wait for its first reply. */
export async function nameWithFirstMessage(chat: NewChat): Promise<void> {
  if (answersOneAtATime(chat.model)) waiting.set(chat.chatId, chat)
  else await nameNewChat(chat)
}

/** Names chats as they settle, until the answered function is called. */
export function startTitles(): () => void {
  const nameFirst = async ({ id: chatId, sessionId }: { id: ChatId; sessionId: SessionId }) => {
    if (waiting.get(chatId)?.sessionId !== sessionId) return
    // A chat that settles with its reply is named by that. Others were stopped, or have tasks that work on for long.
    await checkSettled(chatId)
    const chat = waiting.get(chatId)
    waiting.delete(chatId)
    if (chat) await nameNewChat(chat)
  }
  const reported = (chatId: ChatId, naming: Promise<void>) => void naming.catch((error: unknown) => capture(error, { chatId }))
  const stops = [
    publisher.subscribe('session.done', (done) => reported(done.id, nameFirst(done))),
    publisher.subscribe('chat.settled', ({ by, id: chatId, sessionId }) => {
      // A stopped turn says little of what the chat is about.
      if (by) return
      waiting.delete(chatId)
      reported(chatId, retitleOnSettle({ chatId, sessionId }))
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

/** Names a chat from the first message in it. */
async function nameNewChat({ chatId, message, model, sessionId }: NewChat): Promise<void> {
  if (sessionId !== sessionOfChat(chatId)) return
  await oneAtATime(chatId, async () => {
    const named = await nameAtRest({ chatId, message, model, sessionId })
    if (named?.ok) await updateSessionTitle({ chatId, title: named.value })
  })
}

/** A turn can settle before the chat has its first name, which the next one builds on. */
const oneAtATime = (chatId: ChatId, name: () => Promise<void>) => inTurn(`title ${chatId}`, name)

type Naming = Omit<TitleRequest, 'otherTitles' | 'rejected'>

/** A name that the app looks for by itself; nothing where that had to give way to what the person asked next. */
const nameAtRest = ({ sessionId, ...naming }: Naming & OfSession): Promise<Result<string, unknown> | undefined> =>
  answersOneAtATime(naming.model)
    ? whileAtRest({ chatId: naming.chatId, sessionId }, (signal) => nameChat({ ...naming, signal }))
    : nameChat(naming)

/** A name that no other chat has. */
async function nameChat(naming: Naming): Promise<Result<string, unknown>> {
  const { chatId } = naming
  const { recent, taken } = await namesBeside(chatId).catch((error: unknown): NamesBeside => {
    capture(error, { chatId })
    return { recent: [], taken: new Set() }
  })
  const request = { ...naming, otherTitles: recent }
  const first = await generateTitleFromUserMessage(request)
  if (!first.ok || !taken.has(nameKey(first.value))) return first
  const second = await generateTitleFromUserMessage({ ...request, rejected: first.value })
  const title = second.ok ? second.value : first.value
  return ok(taken.has(nameKey(title)) ? untakenTitle(title, taken) : title)
}

/**
 * Writes a title that the app found, and answers whether it did. It takes the place of `expected` alone, or
 * of none, and of one that the person gave only when they `asked` for another.
 */
async function updateSessionTitle(given: { chatId: ChatId; expected?: string; title: string; asked?: boolean }): Promise<boolean> {
  const { asked = false, chatId, expected, title } = given
  let isFree = false
  const saved = await saveMark(chatId, (row) => {
    const isExpected = expected === undefined ? isUntitledChatSessionTitle(row.title) : row.title === expected
    isFree = isExpected && (asked || !row.titleSettledAt)
    return isFree ? { ...row, title } : row
  })
  if (isFree && !saved) capture(new Error('A title could not be saved'), { chatId })
  return isFree && saved
}

/** The chat's name from now on is not the app's to change. */
const settleChatTitle = (chatId: ChatId): Promise<boolean> =>
  saveMark(chatId, (row) => ({ ...row, titleSettledAt: row.titleSettledAt ?? new Date() }))

/** What came of looking for a name. `unsaved`: one was found, and the chat has another, or still none. */
type Renamed =
  | { kind: 'named'; title: string }
  | { kind: 'unsaved'; title?: string }
  | { kind: 'gave way' | 'none'; title?: undefined }
  | { kind: 'failed'; title?: undefined; error: unknown }

/** Names a chat by what it has come to. Answers its title as stored then; nothing when there is nothing to name it from. */
export async function retitleChat(given: OfSession & { keep?: boolean }): Promise<string | undefined> {
  return (await rename(given)).title
}

/** On the person's word: the name is new, and as much theirs as one that they typed. Throws what kept the model from finding one. */
export async function retitleAsAsked(chatId: ChatId): Promise<string | undefined> {
  const sessionId = sessionOfChat(chatId)
  if (!sessionId) return undefined
  const renamed = await rename({ chatId, sessionId })
  if (renamed.kind === 'failed') throw renamed.error
  if (renamed.kind === 'named') await settleChatTitle(chatId)
  return renamed.title
}

/** `keep`: the name holds unless the subject has moved. */
async function rename({ chatId, keep = false, sessionId }: OfSession & { keep?: boolean }): Promise<Renamed> {
  const read = await ChatReads.transcript({ chatId, sessionId })
  const session = await ChatReads.session({ chatId, sessionId })
  const conversation = read.ok ? conversationIn(read.value.toSorted(byId), { asked: !keep }) : undefined
  const uri = AIGatewayModelURI.Schema.safeParse(await modelURIFor({ chatId, sessionId })).data
  if (!session.ok || !conversation || !uri) return { kind: 'none' }
  const model = await findModel(uri)
  if (!model.ok) return { kind: 'failed', error: model.error }

  const { title: before } = session.value
  const currentTitle = keep && !isUntitledChatSessionTitle(before) ? before : undefined
  const naming = { chatId, ...conversation, currentTitle, model: model.value }
  const named = await (keep ? nameAtRest({ ...naming, sessionId }) : nameChat(naming))
  if (!named) return { kind: 'gave way' }
  if (!named.ok) return { kind: 'failed', error: named.error }
  const { value: title } = named
  if (title === before || (await updateSessionTitle({ asked: !keep, chatId, expected: before, title }))) return { kind: 'named', title }
  const now = await ChatReads.session({ chatId, sessionId })
  return now.ok && !isUntitledChatSessionTitle(now.value.title) ? { kind: 'unsaved', title: now.value.title } : { kind: 'unsaved' }
}

const byId = (one: SessionMessage, other: SessionMessage) => (one.id < other.id ? -1 : 1)

/** Finds a settled chat the name that it keeps. */
export function retitleOnSettle({ chatId, sessionId }: OfSession): Promise<void> {
  return oneAtATime(chatId, async () => {
    const session = await ChatReads.session({ chatId, sessionId })
    if (!session.ok || session.value.titleSettledAt) return
    const { kind } = await rename({ chatId, keep: true, sessionId })
    // Found, and not saved, or not looked for to the end: the next time it is looked for again.
    if (kind === 'unsaved' || kind === 'gave way') return
    if (kind === 'named' || (await hasAskedEnough({ chatId, sessionId }))) await settleChatTitle(chatId)
  })
}

async function hasAskedEnough(of: OfSession): Promise<boolean> {
  const read = await ChatReads.transcript(of)
  return read.ok && asksIn(read.value).length >= ASKS_WITHOUT_A_NAME
}
