import { TypedError } from '@tesselwick/ai-gateway/lib/errors.ts'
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
import type { TitleRequest } from './ask-title.ts'
import { nameKey, namesBeside, untakenTitle, type OtherChatNames } from '../../../projects/chats/chat-names.ts'
import { asksIn, conversationIn } from './title-source.ts'

// A chat is named from its first message and again when it first settles with a reply. After that, it gets a new name only if the person
// asks. The app never changes a name that the person gave.

const capture = captureFor('titles')
/** After this many requests without a usable name, the chat keeps its first words as its title. */
const ASKS_WITHOUT_A_NAME = 3

/** New chats that are named after their first reply, because naming them earlier would delay it. */
const waiting = new Map<ChatId, NewChat>()

/** Names a chat after its first message. If that would delay the first reply, waits until after it. */
export async function nameWithFirstMessage(chat: NewChat): Promise<void> {
  if (answersOneAtATime(chat.model)) waiting.set(chat.chatId, chat)
  else await nameNewChat(chat)
}

/** Names chats when they settle. Call the returned function to stop. */
export function startTitles(): () => void {
  const nameFirst = async ({ id: chatId, sessionId }: { id: ChatId; sessionId: SessionId }) => {
    if (waiting.get(chatId)?.sessionId !== sessionId) return
    // A chat that settles with a reply is named from that. This handles the others, which were stopped or have tasks that run for long.
    await checkSettled(chatId)
    const chat = waiting.get(chatId)
    waiting.delete(chatId)
    if (chat) await nameNewChat(chat)
  }
  const reported = (chatId: ChatId, naming: Promise<void>) => void naming.catch((error: unknown) => capture(error, { chatId }))
  const stops = [
    publisher.subscribe('session.done', (done) => reported(done.id, nameFirst(done))),
    publisher.subscribe('chat.settled', ({ by, id: chatId, sessionId }) => {
      // A stopped turn says little about the chat's subject.
      if (by) return
      waiting.delete(chatId)
      reported(chatId, retitleOnSettle({ chatId, sessionId }))
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

/** Names a chat from its first message. */
async function nameNewChat({ chatId, message, model, sessionId }: NewChat): Promise<void> {
  if (sessionId !== sessionOfChat(chatId)) return
  await oneAtATime(chatId, async () => {
    const named = await nameAtRest({ chatId, message, model, sessionId })
    if (named?.ok) await updateSessionTitle({ chatId, title: named.value })
  })
}

/** One name at a time: a turn can settle before the chat has its first name, on which the next one builds. */
const oneAtATime = (chatId: ChatId, name: () => Promise<void>) => inTurn(`title ${chatId}`, name)

type Naming = Omit<TitleRequest, 'otherTitles' | 'rejected'>

/**
 * Finds a name without being asked. On a server that answers one request at a time, gives up and returns nothing if the person writes
 * meanwhile.
 */
const nameAtRest = ({ sessionId, ...naming }: Naming & OfSession): Promise<Result<string, unknown> | undefined> =>
  answersOneAtATime(naming.model)
    ? whileAtRest({ chatId: naming.chatId, sessionId }, (signal) => nameChat({ ...naming, signal }))
    : nameChat(naming)

/** Finds a name that no other chat has. */
async function nameChat(naming: Naming): Promise<Result<string, unknown>> {
  const { chatId } = naming
  const { recent, taken } = await namesBeside(chatId).catch((error: unknown): OtherChatNames => {
    capture(error, { chatId })
    return { recent: [], taken: new Set() }
  })
  const request = { ...naming, otherTitles: recent }
  const { generateTitleFromUserMessage } = await import('./ask-title.ts')
  const first = await generateTitleFromUserMessage(request)
  if (!first.ok || !taken.has(nameKey(first.value))) return first
  const second = await generateTitleFromUserMessage({ ...request, rejected: first.value })
  const title = second.ok ? second.value : first.value
  return ok(taken.has(nameKey(title)) ? untakenTitle(title, taken) : title)
}

/**
 * Saves a title that the app found, and returns whether it did. It replaces only `expected` or a missing title. A title that the person
 * gave is replaced only if they `asked` for a new one.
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

/** Marks the chat's name as final, so that the app doesn't change it any more. */
const settleChatTitle = (chatId: ChatId): Promise<boolean> =>
  saveMark(chatId, (row) => ({ ...row, titleSettledAt: row.titleSettledAt ?? new Date() }))

/** The result of looking for a name. `unsaved` means that one was found but not stored, and the chat kept its title, if any. */
type Renamed =
  | { kind: 'named'; title: string }
  | { kind: 'unsaved'; title?: string }
  | { kind: 'gave way' | 'none'; title?: undefined }
  | { kind: 'failed'; title?: undefined; error: unknown }

/** Finds a new name because the person asked for one. It then counts as the person's own. Throws if the model fails. */
export async function retitleAsAsked(chatId: ChatId): Promise<string | undefined> {
  const sessionId = sessionOfChat(chatId)
  if (!sessionId) return undefined
  const renamed = await rename({ chatId, sessionId })
  if (renamed.kind === 'failed') throw renamed.error
  if (renamed.kind === 'named') await settleChatTitle(chatId)
  return renamed.title
}

/** With `keep`, the name changes only if the subject has moved on. */
async function rename({ chatId, keep = false, sessionId }: OfSession & { keep?: boolean }): Promise<Renamed> {
  const read = await ChatReads.transcript({ chatId, sessionId })
  const session = await ChatReads.session({ chatId, sessionId })
  const conversation = read.ok ? conversationIn(read.value.toSorted(byId), { asked: !keep }) : undefined
  const uri = AIGatewayModelURI.Schema.safeParse(await modelURIFor({ chatId, sessionId })).data
  if (!session.ok || !conversation || !uri) return { kind: 'none' }
  const model = await findModel(uri)
  if (!model.ok && keep && model.error instanceof TypedError.MayNotContinue) return { kind: 'gave way' }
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

/** Gives a settled chat its final name. */
export function retitleOnSettle({ chatId, sessionId }: OfSession): Promise<void> {
  return oneAtATime(chatId, async () => {
    const session = await ChatReads.session({ chatId, sessionId })
    if (!session.ok || session.value.titleSettledAt) return
    const { kind } = await rename({ chatId, keep: true, sessionId })
    // A name was found but not saved, or the search was interrupted, so try again next time.
    if (kind === 'unsaved' || kind === 'gave way') return
    if (kind === 'named' || (await hasAskedEnough({ chatId, sessionId }))) await settleChatTitle(chatId)
  })
}

async function hasAskedEnough(of: OfSession): Promise<boolean> {
  const read = await ChatReads.transcript(of)
  return read.ok && asksIn(read.value).length >= ASKS_WITHOUT_A_NAME
}
