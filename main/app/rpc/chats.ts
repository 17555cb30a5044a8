import path from 'node:path'
import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import {
  markChatRead,
  markChatUnread,
  renameChat,
  setChatArchived,
  setChatProject,
  setChatStarred,
} from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { listInvalidChatFolders, trashInvalidChatFolder } from '@tesselwick/workspace/lib/chat-list/invalid-folders.ts'
import { chatById, chatHolding } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import { followChatList } from '@tesselwick/workspace/lib/chat-list/live/follow-chat-list.ts'
import { refreshChatRow } from '@tesselwick/workspace/lib/chat-list/live/reading.ts'
import type { ChatListPosition } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { foldersChatWrote } from '@tesselwick/workspace/lib/chat-list/window-reads/written-folders.ts'
import { getChatAgentStatus } from '@tesselwick/workspace/lib/chats/activity.ts'
import { isClosed, resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatModelURI, chatStartedWithApp, chatTitle } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ensureChat } from '@tesselwick/workspace/lib/chats/making.ts'
import { setChatModel } from '@tesselwick/workspace/lib/chats/marks.ts'
import { resolvePlaces } from '@tesselwick/workspace/lib/chats/paths/resolve-places.ts'
import { withChatRecords } from '@tesselwick/workspace/lib/chats/with-chat-records.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { ORPCError } from '@orpc/server'
import { z } from 'zod'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { osName } from '../../agent/request/system-info.ts'
import { undoChatChange } from '../../agent-tools/chat-commands/undo-chat-change.ts'
import { outputFolderPath } from '../../permissions/places/output-folder.ts'
import { distinct, liveRead, type Subscribe } from '../../base/live-read.ts'
import { procedure, toProcedureError, type ErrorMakers } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { listProjects } from '../../projects/projects/read-projects.ts'
import { branchChat } from '../../projects/chats/branch-chat.ts'
import { trashChat } from '../../projects/chats/trash-chat.ts'
import { RestoreRefusal, restoreFileVersion } from '../../file-versions/restore.ts'
import { undoableReplies, undoProgress, undoReplyFiles } from '../../file-versions/undo/undo-replies.ts'
import { fileVersionHistory } from '../../file-versions/version-history.ts'
import { undoCard } from '../../agent/turn-changes/undo-card.ts'
import { keptState } from '../kept-state/kept-state.ts'
import { sanitizeFilename } from '../../uploads/file-names.ts'
import { hostPathOf } from '../../shell/paths/spelling.ts'
import { chatDeveloperDetailsText, chatForAgentText, chatPlaces } from '../../transcript/hand-off-texts.ts'
import { renderChatMarkdown } from '../../transcript/chat-markdown/document.ts'
import { archiveChatAndTabs, chatOperations } from '../start/chat-operations.ts'
import { chatPathServices } from './chat-paths.ts'

const ofChat = z.object({ id: ChatIdSchema })
const ofCard = ofChat.extend({ sessionId: StoreId.SessionSchema, messageId: StoreId.MessageSchema, partId: StoreId.PartSchema })
const ofPaths = z.object({ chatId: z.union([ChatIdSchema, z.literal(WINDOW_ID)]), filePaths: z.array(z.string()) })

/**
 * A change of a chat's row. It answers the position from which the list shows the change, so that a window
 * holds what it painted until then; none while no window reads the list.
 */
const changing = <Input extends { id: ChatId }>(input: z.ZodType<Input>, change: (input: Input) => Promise<boolean>) =>
  procedure.input(input).handler(async ({ errors, input: given }): Promise<{ at?: ChatListPosition }> => {
    if (!resolveChat(given.id)) throw errors.NOT_FOUND({ message: 'The chat is no longer there', cause: undefined })
    if (!(await change(given))) throw errors.STORAGE_ERROR({ message: 'The chat could not be changed', cause: undefined })
    const at = await refreshChatRow(given.id)
    return at ? { at } : {}
  })

const placesOf = async ({ chatId, filePaths }: z.infer<typeof ofPaths>) =>
  Array.from(await resolvePlaces({ chatId, filePaths }, chatPathServices()))

async function projectInUse(id: string): Promise<void> {
  const isThere = (await listProjects()).some((project) => project.id === id && !project.retired)
  if (!isThere) throw new ORPCError('NOT_FOUND', { message: 'That project is no longer there' })
}

/** Why a file was not restored is told to the person as it stands. */
async function refusable<Answer>(errors: Pick<ErrorMakers, 'FILE_SYSTEM_ERROR'>, work: () => Promise<Answer>): Promise<Answer> {
  try {
    return await work()
  } catch (error) {
    throw error instanceof RestoreRefusal ? errors.FILE_SYSTEM_ERROR({ message: error.message, cause: error }) : error
  }
}

/** Hears of what is written into a chat, but not of what only streams. */
const recordsOf =
  (id: ChatId): Subscribe =>
  (onChange) =>
    publisher.subscribe('record.changed', (change) => change.id === id && change.kind === 'session' && !change.live && onChange())

/** What windows ask of the workspace's chats as a whole. */
export const chats = {
  agentStatus: {
    /** How many agents are in a turn now. */
    aliveAgentCount: procedure.handler(({ context: { workspaceRef } }) => {
      const sessions = workspaceRef.liveChatIds().flatMap((id) => workspaceRef.sessionsOf(id))
      return { count: sessions.filter(({ working }) => working).length }
    }),
    ofChat: procedure.input(ofChat).handler(({ context: { workspaceRef }, input: { id } }) => getChatAgentStatus({ id, workspaceRef })),
  },
  archive: changing(ofChat, ({ id }) => archiveChatAndTabs(id)),
  unarchive: changing(ofChat, ({ id }) => setChatArchived(id, false)),
  rename: changing(ofChat.extend({ title: z.string().trim().min(1) }), ({ id, title }) => renameChat(id, title)),
  setStarred: changing(ofChat.extend({ starred: z.boolean() }), ({ id, starred }) => setChatStarred(id, starred)),
  setProject: changing(ofChat.extend({ project: z.string().nullable() }), async ({ id, project }) => {
    if (project !== null) await projectInUse(project)
    return setChatProject(id, project)
  }),
  /** Takes back what a card tells that a turn changed. */
  undoChanges: procedure
    .input(ofCard.extend({ cardOf: z.enum(['chat', 'project', 'memory', 'instructions']) }))
    .handler(({ input: { cardOf, id: chatId, ...card } }) =>
      undoCard({ ...card, chatId }, cardOf, (change) => undoChatChange(chatOperations, change)),
    ),
  /** Makes a chat of its own from this one's conversation up to a reply. It answers the new chat. */
  branch: procedure
    .input(ofChat.extend({ messageId: StoreId.MessageSchema }))
    .handler(async ({ errors, input: { id: chatId, messageId } }): Promise<{ id: ChatId; at?: ChatListPosition }> => {
      try {
        const id = await branchChat({ chatId, messageId })
        const at = await refreshChatRow(id)
        return { id, ...(at && { at }) }
      } catch (error) {
        throw toProcedureError(error, errors)
      }
    }),
  /** Puts the chat with its tasks into the system's trash. */
  trash: procedure.input(ofChat).handler(async ({ context, errors, input: { id } }) => {
    const chatId = resolveChat(id)
    if (!chatId) throw errors.NOT_FOUND({ message: 'The chat is no longer there', cause: undefined })
    const trashed = await trashChat({ id: chatId, ...context })
    if (!trashed.ok) throw toProcedureError(trashed.error, errors)
    keptState.forgetTabGroup(chatId)
  }),
  /** Folders among the chats that the list leaves out. */
  unreadable: {
    list: procedure.handler(() => listInvalidChatFolders()),
    trash: procedure.input(z.object({ name: z.string() })).handler(async ({ errors, input: { name } }) => {
      const { trashItem } = getWorkspaceConfig()
      if (!trashItem) throw errors.FILE_SYSTEM_ERROR({ message: 'There is no trash on this computer', cause: undefined })
      const trashed = await trashInvalidChatFolder(name, { trashItem })
      if (!trashed.ok) throw toProcedureError(trashed.error, errors)
    }),
  },
  /** Every version that the chat kept of a file; null for none. */
  fileVersions: procedure
    .input(ofChat.extend({ path: z.string() }))
    .handler(({ input: { id: chatId, path } }) => fileVersionHistory({ chatId, path })),
  restoreFileVersion: procedure
    .input(ofChat.extend({ copy: z.string(), file: z.string() }))
    .handler(({ errors, input: { id: chatId, ...version } }) => refusable(errors, () => restoreFileVersion({ chatId, ...version }))),
  /** The replies that changed files here, and what can be taken back of that. */
  undoableReplies: procedure.input(ofChat).handler(({ input: { id } }) => undoableReplies(id)),
  undoProgress: procedure.input(ofChat).handler(({ input: { id } }) => undoProgress(id)),
  undoReplyFiles: procedure
    .input(ofChat.extend({ messageId: StoreId.MessageSchema }))
    .handler(({ errors, input: { id: chatId, messageId } }) => refusable(errors, () => undoReplyFiles({ chatId, messageId }))),
  /** The model that the chat goes on with. */
  setModel: changing(ofChat.extend({ modelURI: AIGatewayModelURI.Schema }), ({ id, modelURI }) => setChatModel(id, modelURI)),
  read: changing(ofChat, ({ id }) => markChatRead(id)),
  markUnread: changing(ofChat, ({ id }) => markChatUnread(id, { byUser: true })),
  /** The chat as the list shows it, or null. */
  byId: procedure.input(ofChat).handler(async ({ input: { id } }) => {
    const chatId = resolveChat(id)
    return (chatId && (await chatById(chatId))) ?? null
  }),
  /** What the person gives another agent, so that it can carry the chat on; for a developer's, also what the chat runs on. */
  handOff: procedure
    .input(ofChat.extend({ forDeveloper: z.boolean().optional() }))
    .handler(async ({ errors, input: { forDeveloper, id } }) => {
      if (!resolveChat(id)) throw errors.NOT_FOUND({ message: 'The chat is no longer there', cause: undefined })
      const reads = { chatTitle, listProjects, session: (of: OfSession) => ChatReads.session(of), sessionOfChat }
      const places = await chatPlaces(id, reads)
      if (!forDeveloper) return chatForAgentText(places)
      const [computer, startedWith] = await Promise.all([osName(), chatStartedWithApp(id)])
      const { appVersion: app } = getWorkspaceConfig()
      const mainThread = sessionOfChat(id)
      return chatDeveloperDetailsText(places, { app, computer, ...(mainThread && { mainThread }), ...(startedWith && { startedWith }) })
    }),
  /** The chat of a new session, made by its first call. */
  ensure: procedure.input(z.object({ firstWords: z.string(), sessionId: StoreId.SessionSchema })).handler(async ({ errors, input }) => {
    try {
      return await ensureChat(input)
    } catch (error) {
      throw toProcedureError(error, errors)
    }
  }),
  session: procedure.input(ofChat).handler(({ errors, input: { id } }) => {
    // A window asks for the chat that it came back with, also where the workspace could not be opened.
    if (!hasWorkspaceConfig()) throw errors.NOT_FOUND({ message: 'No workspace is open', cause: undefined })
    const chatId = resolveChat(id)
    const sessionId = chatId && sessionOfChat(chatId)
    if (!sessionId && isClosed(path.join(getWorkspaceConfig().chatsDir, id)))
      throw errors.FILE_SYSTEM_ERROR({ message: 'Its files belong to another account.', cause: undefined })
    return sessionId ? { sessionId } : {}
  }),
  ofSession: procedure.input(z.object({ sessionId: StoreId.SessionSchema })).handler(async ({ input: { sessionId } }) => {
    const id = await chatHolding(sessionId)
    return id ? { id } : {}
  }),
  files: {
    /** Where each path that the chat named lies on this computer; null for one that it cannot reach. */
    hostPaths: procedure
      .input(ofPaths)
      .handler(async ({ input }) => Object.fromEntries((await placesOf(input)).map(([path, { here }]) => [path, here ?? null]))),
    /** The names of the other computers that have what is not here. */
    computersHolding: procedure
      .input(ofPaths)
      .handler(async ({ input }) => Object.fromEntries((await placesOf(input)).flatMap(([path, { on }]) => (on ? [[path, on]] : [])))),
  },
  /** The chat as a document, with the name to save it under. */
  markdown: procedure.input(ofChat).handler(async ({ errors, input: { id } }) => {
    const chatId = resolveChat(id)
    const read = chatId && (await withChatRecords(chatId, (records) => records.read(chatId)))
    if (read && !read.ok) throw toProcedureError(read.error, errors)
    const markdown = read && (await renderChatMarkdown({ chat: read.value.chat, id: chatId, rootDir: getWorkspaceConfig().rootDir }))
    if (!markdown) throw errors.NOT_FOUND({ message: 'The chat is no longer there', cause: undefined })
    const title = (await chatById(chatId))?.title ?? 'Chat'
    return { fileName: sanitizeFilename(`${title.replace(/[/\\]/g, '-')}.md`), markdown }
  }),
  live: {
    /** The chat list: every row, and then what changes. */
    rows: procedure.handler(({ signal }) => followChatList(signal)),
    /** The model that the person chose in the chat; null before any. */
    model: procedure.input(ofChat).handler(({ input: { id }, signal }) => {
      const read = async () => AIGatewayModelURI.Schema.safeParse(await chatModelURI(id)).data ?? null
      return distinct(liveRead({ changes: [recordsOf(id)], read, signal }))
    }),
    /** The folders that hold what the chat wrote. */
    writtenFolders: procedure.input(ofChat).handler(({ input: { id }, signal }) => {
      const bases = [outputFolderPath(), getWorkspaceConfig().rootDir]
      return distinct(liveRead({ changes: [recordsOf(id)], read: () => foldersChatWrote(id, { bases, hostPathOf }), signal }))
    }),
  },
}
