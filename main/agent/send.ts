import path from 'node:path'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { setChatProject } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { ensureChatSession } from '@tesselwick/workspace/lib/chats/making.ts'
import { markChatStopped, setChatModel } from '@tesselwick/workspace/lib/chats/marks.ts'
import { atPlaceWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { AsksDataPartSchema, ViewContextDataPartSchema } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { z } from 'zod'
import { chatAsks } from '../agent-tools/asks/chat-asks.ts'
import { captureFor } from '../base/capture-exception.ts'
import { isWorking, type WorkspaceActorRef } from '../base/turns/workspace-actor-ref.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { noteChangedWhileSent } from '../notices/record.ts'
import { removeSentFromDraft, withDraftFolder } from '../uploads/sent-draft.ts'
import { findAlong } from '../uploads/taken-along.ts'
import { takeAlong, UploadedFileSchema } from '../uploads/uploads.ts'
import { nameOfNewChat } from './contracts.ts'
import { newMessage, type NewMessage } from './messages/new-message.ts'
import { chosenModel } from './step/model-client.ts'

export const SendInputSchema = z.object({
  id: ChatIdSchema,
  modelURI: AIGatewayModelURI.Schema,
  prompt: z.string(),
  /** Set if the person sent words that the agent or the app had offered them, instead of writing their own. */
  offered: z.literal(true).optional(),
  /** Defaults to the chat's own session. */
  sessionId: StoreId.SessionSchema.optional(),
  project: z.string().optional(),
  files: z.array(UploadedFileSchema).optional(),
  folders: z.array(z.object({ path: z.string().min(1) })).optional(),
  fromDraft: z.string().optional(),
  asks: AsksDataPartSchema.shape.asks.or(z.array(z.never()).max(0)).optional(),
  viewing: ViewContextDataPartSchema.optional(),
  /** The questions that the person could read before they began the message. It answers only these. Defaults to all. */
  read: z.array(z.string()).optional(),
  /** Set if the person pressed Stop before the window could hand over the message. */
  stopped: z.literal(true).optional(),
})
type SendInput = z.infer<typeof SendInputSchema>

const capture = captureFor('send')

/** A message that is still being taken in. */
type Send = {
  chatId: ChatId
  draftId: string | undefined
  sessionId: SessionId | undefined
  isStopped: boolean
  /** The person has pressed Stop once, and meant the work before this message. */
  isSpared?: true
  takenBack: AbortController
}
const underWay = new Set<Send>()

/** The chats to which messages are still being taken in. */
export const chatsBeingSentTo = (): ChatId[] => Array.from(underWay, ({ chatId }) => chatId)

/**
 * Keeps the agent from starting on messages that the person sent before pressing Stop, but that it doesn't have yet. If it is busy with
 * something else (`isBusy`), the first Stop is meant for that.
 */
export function stopSends({ id: chatId, isBusy, sessionId }: { id: ChatId; isBusy: boolean; sessionId?: SessionId }): void {
  for (const send of underWay) {
    if (send.chatId !== chatId || (sessionId && (send.sessionId ?? sessionOfChat(chatId)) !== sessionId)) continue
    if (isBusy && !send.isSpared) send.isSpared = true
    else send.isStopped = true
  }
}

/** Ends the send of a draft, unless its message is being written already. The send then fails, and leaves nothing behind. */
export function takeBackSend(draftId: string): void {
  for (const send of underWay) if (send.draftId === draftId) send.takenBack.abort(new TypedError.NotFound('The message was taken back.'))
}

/**
 * Writes the person's message and then passes it to the chat's agent. If it can't be sent, throws a typed error and leaves nothing behind.
 */
export async function sendMessage(
  input: SendInput & Pick<NewMessage, 'fromElsewhere'>,
  workspaceRef: WorkspaceActorRef,
): Promise<{ sessionId: SessionId }> {
  const { fromDraft: draftId, id: chatId, sessionId, stopped = false } = input
  const send: Send = { chatId, draftId, isStopped: stopped, sessionId, takenBack: new AbortController() }
  underWay.add(send)
  const gathering = gather(input, workspaceRef, send.takenBack.signal)
  try {
    return await inOrder(input.id, gathering, (gathered) => writeMessage({ ...input, ...gathered, send }, workspaceRef))
  } catch (error) {
    const gathered = await gathering.catch(() => undefined)
    await gathered?.along.discard()
    throw error
  } finally {
    underWay.delete(send)
  }
}

/** Refuse: the message would end up in a deleted chat, or stay unanswered if the chat is kept after all. */
function refuseWhenTrashed(chatId: ChatId, workspaceRef: WorkspaceActorRef) {
  if (workspaceRef.isBeingTrashed(chatId)) throw new TypedError.NotFound('The chat is being moved to the Trash.')
}

type Gathered = Awaited<ReturnType<typeof gather>>

/** Gets everything that goes with a message. Copying large files may take long. */
async function gather(input: SendInput & Pick<NewMessage, 'fromElsewhere'>, workspaceRef: WorkspaceActorRef, signal: AbortSignal) {
  refuseWhenTrashed(input.id, workspaceRef)
  const found = await findAlong(input.id, input)
  const model = await chosenModel(input.modelURI)
  const { sent, ...things } = await withDraftFolder({ ...input, ...found, rootDir: getWorkspaceConfig().rootDir })
  return { along: await takeAlong(things, chatDir(input.id), signal), model, sent }
}

/** How long later messages wait for one whose files aren't there yet. */
const OVERTAKEN_AFTER_MS = 2000

/**
 * Messages to one chat are written, and reach its agent, in the order in which they were sent. But if what goes with one takes long, later
 * ones go first.
 */
async function inOrder<Things, Answer>(
  chatId: ChatId,
  gathering: Promise<Things>,
  write: (things: Things) => Promise<Answer>,
): Promise<Answer> {
  const settled = gathering.then(
    () => true,
    () => true,
  )
  const isInTime = withinTimeout(settled, OVERTAKEN_AFTER_MS, () => false)
  const turn = `send ${chatId}`
  const written = await inTurn(turn, async () => (await isInTime) && { answer: await write(await gathering) })
  if (written) return written.answer
  const things = await gathering
  return inTurn(turn, () => write(things))
}

async function writeMessage(
  { along, model, send, sent, ...input }: SendInput & Pick<NewMessage, 'fromElsewhere'> & Gathered & { send: Send },
  workspaceRef: WorkspaceActorRef,
): Promise<{ sessionId: SessionId }> {
  const { id: chatId, modelURI, project, prompt } = input
  send.takenBack.signal.throwIfAborted()
  refuseWhenTrashed(chatId, workspaceRef)
  const own = unwrap(await ensureChatSession(chatId, input.sessionId ? undefined : prompt))
  const sessionId = input.sessionId ?? own.id
  if (!input.sessionId && project !== undefined) await setChatProject(chatId, project)
  // Remember the model, because the agent also uses it when it continues by itself, for example after a task.
  if (sessionId === own.id) await unheard(() => setChatModel(chatId, modelURI))
  const isFirst = unwrap(await ChatReads.messageIds({ chatId, sessionId })).length === 0
  const joinedMidTurn = isWorking(workspaceRef, chatId, sessionId)
  const message = unwrap(await newMessage({ ...input, along, chatId, joinedMidTurn, model, sessionId }))
  if (isFirst) void unheard(() => nameOfNewChat()({ chatId, message, model, sessionId }))
  await unheard(() => input.read && chatAsks().keepUnread(chatId, input.read, message.id))
  const saved = await ChatWrites.saveMessageWithParts(message, chatId)
  if (!saved.ok) {
    // The message may be in the log although the disk couldn't flush it. Retract it, or it would appear twice when sent again.
    await ChatWrites.retract(chatId, sessionId, [message.id])
    throw saved.error
  }
  const { lookUpSentLinkTitles, trashItem } = getWorkspaceConfig()
  void unheard(() => lookUpSentLinkTitles?.(prompt))
  // A turn that began after the stop goes on, and its agent reads the message like any earlier one.
  if (!send.isStopped || !isWorking(workspaceRef, chatId, sessionId)) {
    workspaceRef.send({ type: 'addMessage', id: chatId, message, model, saved: true, sessionId })
    if (send.isStopped) workspaceRef.send({ type: 'stopSessions', id: chatId, notice: { by: 'person', wakesChat: true }, sessionId })
  }
  if (send.isStopped && sessionId === own.id) await unheard(() => markChatStopped(chatId, new Date()))
  await unheard(async () => {
    const { changed, left } = await removeSentFromDraft(sent, async (place) => {
      if (!trashItem) throw new Error('There is no trash on this computer')
      await atPlaceWithin(path.dirname(place), place, trashItem)
    })
    if (changed.length) noteChangedWhileSent(changed.map((place) => path.basename(place)))
    if (left.length) throw new Error(`Left ${left.length} sent file(s) in the draft's folder`)
  })
  return { sessionId }
}

/** Runs something whose failure must not fail the send. */
async function unheard(work: () => unknown): Promise<void> {
  try {
    await work()
  } catch (error) {
    capture(error)
  }
}
