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
import { searchChats } from '@tesselwick/workspace/lib/chat-search/chat-search.ts'
import { getChatAgentStatus } from '@tesselwick/workspace/lib/chats/activity.ts'
import { isClosed, resolveChat, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { chatModelURI, chatStartedWithApp, chatTitle } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ensureChat } from '@tesselwick/workspace/lib/chats/making.ts'
import { setChatModel } from '@tesselwick/workspace/lib/chats/marks.ts'
import { resolvePlaces } from '@tesselwick/workspace/lib/chats/paths/resolve-places.ts'
import { withChatRecords } from '@tesselwick/workspace/lib/chats/with-chat-records.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { Lacking } from '@tesselwick/workspace/lib/records/write/followed-fold.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { ORPCError } from '@orpc/server'
import { z } from 'zod'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { osName } from '../../agent/request/system-info.ts'
import { computerName } from '../../agent-tools/asks/drawn-asks.ts'
import { undoChatChange } from '../../agent-tools/chat-commands/undo-chat-change.ts'
import { outputFolderPath } from '../../permissions/places/output-folder.ts'
import { whatWouldBeLost } from '../../base/at-stake.ts'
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
import { endingWhatLosesFolders } from '../../shell/processes/closed-folders.ts'
import { chatDeveloperDetailsText, chatForAgentText, chatPlaces } from '../../transcript/hand-off-texts.ts'
import { archiveChatAndTabs, chatOperations } from '../start/chat-operations.ts'
import { chatPathServices } from './chat-paths.ts'

const ofChat = z.object({ id: ChatIdSchema })
const ofCard = ofChat.extend({ sessionId: StoreId.SessionSchema, messageId: StoreId.MessageSchema, partId: StoreId.PartSchema })
const ofPaths = z.object({ chatId: z.union([ChatIdSchema, z.literal(WINDOW_ID)]), filePaths: z.array(z.string()) })

/**
 * Creates a procedure that changes a chat's row. It returns the list position that will include the change, so that the window can keep
 * showing its own version until then. Returns no position while no window reads the list.
 */
const changing = <Input extends { id: ChatId }>(input: z.ZodType<Input>, change: (input: Input) => Promise<boolean>) =>
  procedure.input(input).handler(async ({ errors, input: given }): Promise<{ at?: ChatListPosition }> => {
    if (!resolveChat(given.id)) throw errors.NOT_FOUND({ message: 'The chat is no longer there', cause: undefined })
    if (!(await change(given))) throw errors.STORAGE_ERROR({ message: 'The chat couldn’t be changed', cause: undefined })
    const at = await refreshChatRow(given.id)
    return at ? { at } : {}
  })

const placesOf = async (asked: Parameters<typeof resolvePlaces>[0]) => Array.from(await resolvePlaces(asked, chatPathServices()))

async function projectInUse(id: string): Promise<void> {
  const isThere = (await listProjects()).some((project) => project.id === id && !project.retired)
  if (!isThere) throw new ORPCError('NOT_FOUND', { message: 'That project is no longer there' })
}

/** Passes the reason for a failed restore on to the person unchanged. */
async function refusable<Answer>(errors: Pick<ErrorMakers, 'FILE_SYSTEM_ERROR'>, work: () => Promise<Answer>): Promise<Answer> {
  try {
    return await work()
  } catch (error) {
    throw error instanceof RestoreRefusal ? errors.FILE_SYSTEM_ERROR({ message: error.message, cause: error }) : error
  }
}

const markdownNameOf = (title: string) => sanitizeFilename(`${title.replace(/[/\\]/g, '-')}.md`)

/** Follows what is written to a chat, but not replies that are still streaming. */
const recordsOf =
  (id: ChatId): Subscribe =>
  (onChange) =>
    publisher.subscribe('record.changed', (change) => change.id === id && change.kind === 'session' && !change.live && onChange())

/** Procedures for the workspace's chats as a whole. */
export const chats = {
  agentStatus: {
    /** How many agents are currently in a turn. */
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
    return endingWhatLosesFolders(() => setChatProject(id, project))
  }),
  /** Undoes the changes of a turn that a card shows. */
  undoChanges: procedure
    .input(ofCard.extend({ cardOf: z.enum(['chat', 'project', 'memory', 'instructions']) }))
    .handler(({ input: { cardOf, id: chatId, ...card } }) =>
      endingWhatLosesFolders(() => undoCard({ ...card, chatId }, cardOf, (change) => undoChatChange(chatOperations, change, card.partId))),
    ),
  /** Creates a new chat from this conversation up to a reply. Returns the new chat. */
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
  /** What deleting the chat would lose or stop. */
  atStake: procedure.input(ofChat).handler(({ input: { id } }) => whatWouldBeLost({ kind: 'chat', id })),
  /**
   * Moves the chat with its tasks to the system's trash, or deletes it `forGood` after that was refused. Returns which of its files had to
   * stay, because another chat names them or they couldn't be deleted.
   */
  trash: procedure
    .input(ofChat.extend({ forGood: z.boolean().optional() }))
    .handler(async ({ context, errors, input: { forGood, id } }) => {
      const chatId = resolveChat(id)
      if (!chatId) throw errors.NOT_FOUND({ message: 'The chat is no longer there', cause: undefined })
      const trashed = await trashChat({ forGood, id: chatId, ...context })
      if (!trashed.ok) throw toProcedureError(trashed.error, errors)
      keptState.forgetTabGroup(chatId)
      return trashed.value
    }),
  /** Folders among the chats that the list can't show. */
  unreadable: {
    list: procedure.handler(() => listInvalidChatFolders()),
    trash: procedure.input(z.object({ name: z.string() })).handler(async ({ errors, input: { name } }) => {
      const { trashItem } = getWorkspaceConfig()
      if (!trashItem) throw errors.FILE_SYSTEM_ERROR({ message: 'There is no trash on this computer', cause: undefined })
      const trashed = await trashInvalidChatFolder(name, { trashItem })
      if (!trashed.ok) throw toProcedureError(trashed.error, errors)
    }),
  },
  /** Every version of a file that the chat has kept, or null if there is none. */
  fileVersions: procedure
    .input(ofChat.extend({ path: z.string() }))
    .handler(({ input: { id: chatId, path } }) => fileVersionHistory({ chatId, path })),
  restoreFileVersion: procedure
    .input(ofChat.extend({ copy: z.string(), file: z.string() }))
    .handler(({ errors, input: { id: chatId, ...version } }) => refusable(errors, () => restoreFileVersion({ chatId, ...version }))),
  /** The replies that changed files, and which of these changes can be undone. */
  undoableReplies: procedure.input(ofChat).handler(({ input: { id } }) => undoableReplies(id)),
  undoProgress: procedure.input(ofChat).handler(({ input: { id } }) => undoProgress(id)),
  undoReplyFiles: procedure
    .input(ofChat.extend({ messageId: StoreId.MessageSchema }))
    .handler(({ errors, input: { id: chatId, messageId } }) => refusable(errors, () => undoReplyFiles({ chatId, messageId }))),
  setModel: changing(ofChat.extend({ modelURI: AIGatewayModelURI.Schema }), ({ id, modelURI }) => setChatModel(id, modelURI)),
  read: changing(ofChat, ({ id }) => markChatRead(id)),
  markUnread: changing(ofChat, ({ id }) => markChatUnread(id, { byUser: true })),
  /** The chats in which the words were said. */
  search: procedure.input(z.object({ words: z.string() })).handler(({ input: { words } }) => searchChats(words)),
  /** A chat as the list shows it, or null. */
  byId: procedure.input(ofChat).handler(async ({ input: { id } }) => {
    const chatId = resolveChat(id)
    return (chatId && (await chatById(chatId))) ?? null
  }),
  /** Returns what the person needs to let another agent continue the chat. For a developer, this includes what the chat runs on. */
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
  /** Returns the chat of a new session. The first call creates it. */
  ensure: procedure.input(z.object({ firstWords: z.string(), sessionId: StoreId.SessionSchema })).handler(async ({ errors, input }) => {
    try {
      return await ensureChat(input)
    } catch (error) {
      throw toProcedureError(error, errors)
    }
  }),
  session: procedure.input(ofChat).handler(({ errors, input: { id } }) => {
    // A window asks for its previous chat even if the workspace couldn't be opened.
    if (!hasWorkspaceConfig()) throw errors.NOT_FOUND({ message: 'Your Tesselwick folder isn’t open yet.', cause: undefined })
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
    /** Where each path named in the chat is on this computer, or null if it can't be reached. */
    hostPaths: procedure
      .input(ofPaths)
      .handler(async ({ input }) => Object.fromEntries((await placesOf(input)).map(([path, { here }]) => [path, here ?? null]))),
    /** The names of other computers that have files which are missing here. They are named in one part of a message. */
    computersHolding: procedure
      .input(ofPaths.extend({ namedIn: StoreId.PartSchema }))
      .handler(async ({ input }) => Object.fromEntries((await placesOf(input)).flatMap(([path, { on }]) => (on ? [[path, on]] : [])))),
  },
  /** The chat as a Markdown document, with a suggested file name. */
  markdown: procedure.input(ofChat).handler(async ({ errors, input: { id } }) => {
    const chatId = resolveChat(id)
    const read = chatId && (await withChatRecords(chatId, (records) => records.read(chatId)))
    if (read && !read.ok) throw toProcedureError(read.error, errors)
    const { renderChatMarkdown } = await import('../../transcript/chat-markdown/document.ts')
    const markdown = read && (await renderChatMarkdown({ chat: read.value.chat, id: chatId, rootDir: getWorkspaceConfig().rootDir }))
    if (!markdown) throw errors.NOT_FOUND({ message: 'The chat is no longer there', cause: undefined })
    return { fileName: markdownNameOf((await chatById(chatId))?.title ?? 'Chat'), markdown }
  }),
  /** Everything that the log of a session says, in the same form. Without a session, it is the chat's own. */
  fullRecord: procedure
    .input(ofChat.extend({ sessionId: StoreId.SessionSchema.optional() }))
    .handler(async ({ errors, input: { id, sessionId } }) => {
      const chatId = resolveChat(id)
      const wanted = chatId && (sessionId ?? sessionOfChat(chatId))
      if (!wanted) throw errors.NOT_FOUND({ message: 'The chat is no longer there', cause: undefined })
      const { getSessionMarkdown } = await import('../../transcript/session-export/session-to-markdown.ts')
      const markdown = await getSessionMarkdown({ chatId, sessionId: wanted })
      const task = sessionId && (await ChatReads.session({ chatId, sessionId }))
      const title = task?.ok ? task.value.title : (await chatById(chatId))?.title
      return { fileName: markdownNameOf(`${title ?? 'Chat'} (full record)`), markdown }
    }),
  live: {
    /** The chat list: first every row, and then the changes. */
    rows: procedure.handler(({ signal }) => followChatList(signal)),
    /** The model that is chosen in the chat, or null before the first choice. */
    model: procedure.input(ofChat).handler(({ input: { id }, signal }) => {
      const read = async () => AIGatewayModelURI.Schema.safeParse(await chatModelURI(id)).data ?? null
      return distinct(liveRead({ changes: [recordsOf(id)], read, signal }))
    }),
    /** What is missing of the chat now, each with the name of the computer on which it was written. */
    lacking: procedure.input(ofChat).handler(({ input: { id }, signal }) => {
      const read = async () => {
        const lacking = await withChatRecords(id, (records) => records.lacking(id))
        const here = thisDevice()
        const named = async ({ device, why }: Lacking) => ({
          device,
          on: device === here ? 'this computer' : await computerName(device, here),
          why,
        })
        return lacking.ok ? await Promise.all(lacking.value.map(named)) : []
      }
      return distinct(liveRead({ changes: [recordsOf(id)], read, signal }))
    }),
    /** The folders in which the chat has written files. */
    writtenFolders: procedure.input(ofChat).handler(({ input: { id }, signal }) => {
      const bases = [outputFolderPath(), getWorkspaceConfig().rootDir]
      return distinct(liveRead({ changes: [recordsOf(id)], read: () => foldersChatWrote(id, { bases, hostPathOf }), signal }))
    }),
  },
}
