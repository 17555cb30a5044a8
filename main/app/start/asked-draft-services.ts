/*
 * Connects the sending of drafts asked for by another device to this computer's chats, models and
 * notices. The caller first asks for a model, then makes a chat if the draft names none, and sends
 * last. If a step fails, it reports the draft as unsent and has the chat it made removed. Nothing
 * is kept here between calls.
 */
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { cutAtWord } from '@tesselwick/shared/cut-text.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatModelURI } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ensureChat } from '@tesselwick/workspace/lib/chats/making.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { chatHref, draftHref } from '../../../src/shared/screen-routes.ts'
import { sendMessage } from '../../agent/send.ts'
import { chosenModel } from '../../agent/step/model-client.ts'
import { PlainError } from '../../base/plain-error.ts'
import { keepUnsentDrafts, noteUnsentDraft } from '../../notices/record.ts'
import { trashChat } from '../../projects/chats/trash-chat.ts'
import { getDefaultModelURI } from '../../providers/default-model-preference.ts'
import type { StartedRun } from '../workspaces/run.ts'
import type { AskedDrafts } from './asked-drafts.ts'

type Services = Pick<AskedDrafts<AIGatewayModelURI>, 'dropChat' | 'findModel' | 'keepTold' | 'send' | 'startChat' | 'tellUnsent'>

/** How much of a message names it in a notice. */
const NAME_LENGTH = 50

/** What is needed to send drafts for another device. */
export const askedDraftServices = ({ workspaceConfig, workspaceRef }: Pick<StartedRun, 'workspaceConfig' | 'workspaceRef'>): Services => ({
  /** Returns the model chosen in the chat, or else the default for new chats. */
  async findModel(chatId) {
    // Without a chat, or if its stored model doesn't parse, this is undefined and the default
    // applies.
    const chosen = chatId && AIGatewayModelURI.Schema.safeParse(await chatModelURI(chatId)).data
    const modelURI = chosen ?? getDefaultModelURI()
    if (!modelURI) throw new PlainError('No model is chosen here.')
    // The result isn't needed. A model that fails here stops the attempt before a chat is made or
    // the draft is claimed.
    await chosenModel(modelURI)
    return modelURI
  },
  startChat: async (firstWords) => (await ensureChat({ firstWords, sessionId: StoreId.newSessionId() })).id,
  async dropChat(chatId) {
    const sessionId = sessionOfChat(chatId)
    // Deletion is for good, so a chat stays if it has even one message or its session isn't found.
    const isEmpty = sessionId && unwrap(await ChatReads.messageIds({ chatId, sessionId })).length === 0
    if (isEmpty) unwrap(await trashChat({ forGood: true, id: chatId, workspaceConfig, workspaceRef }))
  },
  async send({ chatId, draftId, projectId, words }, modelURI) {
    // Spreading `false` adds no key, so `project` is left out entirely when there is none.
    const project = projectId !== undefined && { project: projectId }
    await sendMessage({ fromDraft: draftId, fromElsewhere: true, id: chatId, modelURI, prompt: words, ...project }, workspaceRef)
  },
  tellUnsent: ({ chatId, id, words }, reason) => noteUnsentDraft({ draftId: id, href: hrefOf(id, chatId), reason, words: nameOf(words) }),
  keepTold: (drafts) => keepUnsentDrafts(new Set(drafts.map(({ id }) => id))),
})

function nameOf(words: string): string {
  // Whitespace is collapsed before measuring, so only a real cut adds the ellipsis: "Hi\n\n there
  // " becomes "Hi there", 8 characters.
  const line = words.trim().replace(/\s+/g, ' ')
  const name = cutAtWord(line, NAME_LENGTH)
  return name.length < line.length ? `${name}…` : name
}

/**
 * A chat made just for this draft isn't in `chatId`, so the link leads to the draft, which
 * outlasts that chat.
 */
const hrefOf = (draftId: string, chatId: ChatId | undefined) => (chatId === undefined ? draftHref(draftId) : chatHref(chatId))
