import path from 'node:path'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { setChatProject } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { ensureChatSession } from '@tesselwick/workspace/lib/chats/making.ts'
import { setChatModel } from '@tesselwick/workspace/lib/chats/marks.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { AsksDataPartSchema, ViewContextDataPartSchema } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { z } from 'zod'
import { captureFor } from '../base/capture-exception.ts'
import { isWorking, type WorkspaceActorRef } from '../base/turns/workspace-actor-ref.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { noteChangedWhileSent } from '../notices/record.ts'
import { removeSentFromDraft, withDraftFolder } from '../uploads/sent-draft.ts'
import { findAlong } from '../uploads/taken-along.ts'
import { UploadedFileSchema } from '../uploads/uploads.ts'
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
})
type SendInput = z.infer<typeof SendInputSchema>

const capture = captureFor('send')

/** Messages to one chat are written, and reach its agent, in the order in which they were sent. */
const sendsInOrder = <Answer>(chatId: string, send: () => Promise<Answer>): Promise<Answer> => inTurn(`send ${chatId}`, send)

/**
 * Writes the person's message and then passes it to the chat's agent. If it can't be sent, throws a typed error and leaves nothing behind.
 */
export function sendMessage(
  input: SendInput & Pick<NewMessage, 'fromElsewhere'>,
  workspaceRef: WorkspaceActorRef,
): Promise<{ sessionId: SessionId }> {
  const { id: chatId, modelURI, project, prompt } = input
  return sendsInOrder(chatId, async () => {
    // Refuse: the message would end up in a deleted chat, or stay unanswered if the chat is kept after all.
    if (workspaceRef.isBeingTrashed(chatId)) throw new TypedError.NotFound('The chat is being moved to the trash.')
    const along = await findAlong(chatId, input)
    const model = await chosenModel(modelURI)
    const own = unwrap(await ensureChatSession(chatId, input.sessionId ? undefined : prompt))
    const sessionId = input.sessionId ?? own.id
    if (!input.sessionId && project !== undefined) await setChatProject(chatId, project)
    // Remember the model, because the agent also uses it when it continues by itself, for example after a task.
    if (sessionId === own.id) await unheard(() => setChatModel(chatId, modelURI))
    const isFirst = unwrap(await ChatReads.messageIds({ chatId, sessionId })).length === 0
    const { lookUpSentLinkTitles, rootDir, trashItem } = getWorkspaceConfig()
    const { files, folders, sent } = await withDraftFolder({ ...input, ...along, rootDir })

    const message = unwrap(
      await newMessage({
        ...input,
        chatId,
        files,
        folders,
        joinedMidTurn: isWorking(workspaceRef, chatId, sessionId),
        model,
        sessionId,
      }),
    )
    if (isFirst) void unheard(() => nameOfNewChat()({ chatId, message, model, sessionId }))
    const saved = await ChatWrites.saveMessageWithParts(message, chatId)
    if (!saved.ok) {
      // The message may be in the log although the disk couldn't flush it. Retract it, or it would appear twice when sent again.
      await ChatWrites.retract(chatId, sessionId, [message.id])
      throw saved.error
    }
    void unheard(() => lookUpSentLinkTitles?.(prompt))
    workspaceRef.send({ type: 'addMessage', id: chatId, message, model, saved: true, sessionId })
    await unheard(async () => {
      const { changed, left } = await removeSentFromDraft(sent, async (place) => {
        if (!trashItem) throw new Error('There is no trash on this computer')
        await trashItem(place)
      })
      if (changed.length) noteChangedWhileSent(changed.map((place) => path.basename(place)))
      if (left.length) throw new Error(`Left ${left.length} sent file(s) in the draft's folder`)
    })
    return { sessionId }
  })
}

/** Runs something whose failure must not fail the send. */
async function unheard(work: () => unknown): Promise<void> {
  try {
    await work()
  } catch (error) {
    capture(error)
  }
}
