import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { splitSkillMention } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { chatDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { PartMetadata, SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { fileSystemError, type TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { NotePart } from '../../base/turns/session-notes.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { capturesNamedIn } from '../../base/captures-folder.ts'
import { copyDraftFolders, inPlace, writeUploadedAttachments, type SentFolder, type UploadedFile } from '../../uploads/uploads.ts'
import { keepNamedInTemp } from '../../shell/paths/named-in-temp.ts'
import type { ContextPartMaker, NewTurn } from '../contracts.ts'
import { taskBrowser } from '../tasks/neighbours.ts'
import { CONTEXT_PARTS } from './context-parts.ts'
import { addGrants, setDenied } from '../../permissions/grants/chat-grants.ts'
import { folderReach } from '../../permissions/grants/folder-reach.ts'
import { chatRules } from '../../permissions/rules/folder-rules.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import { shellPathIn } from '../../shell/paths/layout.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'

export type NewMessage = OfSession & {
  prompt: string
  modelURI: string
  model?: AIGatewayModel
  asks?: DataParts['asks']['asks']
  files?: readonly UploadedFile[]
  folders?: readonly SentFolder[]
  fromChat?: DataParts['fromChat']
  fromDraft?: string
  viewing?: ViewContext
  /** What the session reads so far, for one that has no records of its own yet. */
  history?: readonly SessionMessage[]
  /** The words come from another device: what they name on this computer stays as it is. */
  fromElsewhere?: true
  /** The message reaches a session in the middle of a turn. */
  joinedMidTurn?: boolean
  /** Makes what is told around it; all of the app's makers by default. */
  contextParts?: readonly ContextPartMaker[]
}

const capture = captureFor('new-message')

/**
 * The message that a person, or a chat to its task, sends to a session, with all that goes along with it.
 * It is not written yet; the files that it names are in their places.
 */
export async function newMessage(given: NewMessage): Promise<Result<SessionMessage, TypedError>> {
  const { asks = [], chatId, files = [], folders = [], fromChat, fromDraft, joinedMidTurn, prompt, sessionId, viewing } = given
  const history = given.history ? ok(given.history) : await ChatReads.history({ chatId, sessionId })
  if (!history.ok) return history
  readTimeZoneAgain()
  const createdAt = new Date()

  const recordFolder = chatDir(chatId)
  const attachments = await writeUploadedAttachments({ files, recordFolder })
  if (!attachments.ok) return attachments
  let sentFolders: SentFolder[]
  try {
    sentFolders = await copyDraftFolders(folders, recordFolder)
  } catch (error) {
    return fail(fileSystemError(error))
  }
  // Before the agent is told of its folders.
  if (!given.fromElsewhere) await openNamed(given).catch((error: unknown) => capture(error, { chatId }))

  const turn: NewTurn = { ...given, createdAt, history: history.value }
  const context = await contextPartsOf(turn, given.contextParts ?? CONTEXT_PARTS)
  const skills = Array.from(
    new Set(
      prompt
        .split('\n')
        .flatMap(splitSkillMention)
        .flatMap((part) => (part.kind === 'skill' ? [part.name] : [])),
    ),
  )
  const notes: (NotePart | false | undefined)[] = [
    fromChat && { type: 'data-fromChat', data: fromChat },
    ...context,
    viewing && { type: 'data-viewContext', data: await reachableView(await withTabHolders(viewing, chatId), chatId) },
    (files.length > 0 || sentFolders.length > 0) && {
      type: 'data-attachments',
      data: { files: attachments.value, ...(sentFolders.length > 0 && { folders: sentFolders }) },
    },
    asks.length > 0 && { type: 'data-asks', data: { asks: await reachableAsks(asks, chatId) } },
    skills.length > 0 && { type: 'data-skillMentions', data: { skills: skills.map((name) => ({ name })) } },
  ]
  // Only now, as it is about to be written: the agent may have taken steps meanwhile that know nothing of it.
  const messageId = StoreId.newMessageId()
  const metadata = (): PartMetadata => ({ id: StoreId.newPartId(), createdAt, messageId, sessionId })
  // The person's words come last: what stands around them is read first.
  const parts = notes.flatMap((note) => (note ? [{ ...note, metadata: metadata() } as SessionMessagePart] : []))
  if (prompt.trim()) parts.push({ type: 'text', text: prompt, state: 'done', metadata: { ...metadata(), endedAt: createdAt } })
  return ok({
    id: messageId,
    role: 'user',
    metadata: { createdAt, sessionId, ...(fromDraft !== undefined && { fromDraft }), ...(joinedMidTurn && { joinedMidTurn }) },
    parts,
  })
}

/**
 * Node.js asks the computer for its time zone once, and again where this variable is touched. Agents are told of the day and the zone
 * with a message, and the person may have travelled since the app was opened.
 */
function readTimeZoneAgain() {
  if (process.env['TZ'] === undefined) delete process.env['TZ']
}

/** A window that does not say who works in its tabs holds up no message. */
async function withTabHolders(viewing: ViewContext, chatId: ChatId): Promise<ViewContext> {
  try {
    return (await taskBrowser()?.withTabHolders?.(chatId, viewing)) ?? viewing
  } catch (error) {
    capture(error, { chatId })
    return viewing
  }
}

/** A room that cannot say what is new holds up no message. */
async function contextPartsOf(turn: NewTurn, makers: readonly ContextPartMaker[]): Promise<NotePart[]> {
  const made = await Promise.all(
    makers.map(async (make) => {
      try {
        return await make(turn)
      } catch (error) {
        capture(error, { chatId: turn.chatId, sessionId: turn.sessionId })
        return []
      }
    }),
  )
  return made.flat()
}

/** Opens to the chat what the person hands over and names. */
async function openNamed({ asks = [], chatId, files = [], folders = [], prompt, viewing }: NewMessage): Promise<void> {
  const captures = capturesNamedIn(prompt, getWorkspaceConfig().userDataDir)
  await openSent(chatId, { files: [...inPlace(files), ...captures], folders: inPlace(folders) })
  await keepNamedInTemp(chatId, [prompt, JSON.stringify({ asks, viewing })].join('\n'), 'person')
}

/** What lies where the person keeps it. */
type SentInPlace = { files: readonly string[]; folders: readonly string[] }

/**
 * Opens to the chat what the person sends to it, which they need not be asked for once more. Of a file's folder the rest stays as it is,
 * and so do the app's own data, what runs at log-in, and the home folder as a whole.
 */
async function openSent(chatId: ChatId, { files, folders }: SentInPlace): Promise<void> {
  if (!files.length && !folders.length) return
  const rules = chatRules({ chatId, folders: await folderReach(chatId) })
  const asksFirst = (hostPath: string) => {
    const { level, rule } = reachOf(rules, hostPath, 'write')
    return level !== 'allow' && rule?.source !== 'system'
  }
  const opened = folders.filter((path) => asksFirst(path) && !isAtOrIn(path, rules.home))
  // An earlier "Not now" to this very folder would hold against it.
  for (const path of opened) await setDenied(chatId, 'folder', path, false)
  const source = 'attached'
  const grants = [
    ...files.filter(asksFirst).map((path) => ({ kind: 'file' as const, path, source })),
    ...opened.map((path) => ({ path, source })),
  ]
  if (grants.length) await addGrants(chatId, grants)
}

// How the chat's agent reaches what a message names, by the rules of this moment. A window does not know them.

type Asks = DataParts['asks']['asks']
type MountOf = (hostPath: string) => { mount?: string }

async function mountsIn(chatId: ChatId): Promise<MountOf> {
  const layout = await sessionLayout({ chatId })
  return (path) => (reachOf(layout.rules, path, 'read').level === 'allow' ? { mount: shellPathIn(layout, path) } : {})
}

async function reachableAsks(asks: Asks, chatId: ChatId): Promise<Asks> {
  if (!asks.length) return asks
  const mountOf = await mountsIn(chatId)
  return asks.map(({ file: { name, path }, ...ask }) => ({ ...ask, file: { name, path, ...mountOf(path) } }))
}

async function reachableView(view: ViewContext, chatId: ChatId): Promise<ViewContext> {
  const { chosen, file, folder } = view
  if (!chosen && !file && !folder) return view
  const mountOf = await mountsIn(chatId)
  return {
    ...view,
    ...(chosen && { chosen: chosen.map(({ kind, path }) => ({ kind, path, ...mountOf(path) })) }),
    ...(file && { file: { path: file.path, ...mountOf(file.path) } }),
    ...(folder && { folder: { display: folder.display, selected: folder.selected, ...mountOf(folder.display) } }),
  }
}
