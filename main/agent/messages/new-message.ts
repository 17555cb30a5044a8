import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { isWebPage, splitMarkdownLinks } from '@tesselwick/shared/prompt-text/links.ts'
import { splitSkillMention } from '@tesselwick/shared/prompt-text/skill-mentions.ts'
import { ok, type Result } from '@tesselwick/shared/result.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { newMessageIn, newPartIn } from '@tesselwick/workspace/lib/chats/new-ids.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { PartMetadata, SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { browserTargetOf } from '../../../src/shared/browser/targets.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import type { NotePart } from '../../base/turns/session-notes.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { capturesNamedIn } from '../../base/captures-folder.ts'
import { pageRules } from '../../guests/page-rules.ts'
import type { TakenAlong } from '../../uploads/uploads.ts'
import { keepNamedInTemp, placesNamed } from '../../shell/paths/named-in-temp.ts'
import type { ContextPartMaker, NewTurn } from '../contracts.ts'
import { lateAnswersOf, questionsLeftOpen } from '../../agent-tools/asks/open-asks.ts'
import { taskBrowser } from '../tasks/services.ts'
import { CONTEXT_PARTS } from './context-parts.ts'
import { addGrants, letAskAgain, setDenied } from '../../permissions/grants/chat-grants.ts'
import { folderReach } from '../../permissions/grants/folder-reach.ts'
import { chatRules } from '../../permissions/rules/folder-rules.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import { shellPathIn } from '../../shell/paths/layout.ts'
import { sessionLayout } from '../../shell/paths/session-layout.ts'

export type NewMessage = OfSession & {
  prompt: string
  /** Set if the person didn't write the prompt but only sent it. Files that it mentions are then not opened to the chat. */
  offered?: true
  modelURI: string
  model?: AIGatewayModel
  asks?: DataParts['asks']['asks']
  along?: TakenAlong
  fromChat?: DataParts['fromChat']
  fromDraft?: string
  viewing?: ViewContext
  /** The questions that the message closes. Defaults to all. */
  read?: readonly string[]
  /** The session's history, for a session that has no records of its own yet. */
  history?: readonly SessionMessage[]
  /** Set if the message comes from another device. Files that it mentions are then not opened to the chat. */
  fromElsewhere?: true
  /** Set if the message reaches a session in the middle of a turn. */
  joinedMidTurn?: boolean
  /** Defaults to all of the app's makers. */
  contextParts?: readonly ContextPartMaker[]
}

const capture = captureFor('new-message')

/**
 * Builds the message that a person sends to a session, or a chat to its task, with everything that goes along with it. The caller writes
 * it. The files that it names must already be in place.
 */
export async function newMessage(given: NewMessage): Promise<Result<SessionMessage, TypedError>> {
  const { along, asks = [], chatId, fromChat, fromDraft, joinedMidTurn, prompt, sessionId, viewing } = given
  const history = given.history ? ok(given.history) : await ChatReads.history({ chatId, sessionId })
  if (!history.ok) return history
  readTimeZoneAgain()
  const createdAt = new Date()

  if (!fromChat && !given.offered) await letAskAgain(chatId).catch((error: unknown) => capture(error, { chatId }))
  // Must run before the agent is told of its folders.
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
  const view = fromChat ? viewing : await withQuestions(viewing, turn, given.read)
  const notes: (NotePart | false | undefined)[] = [
    fromChat && { type: 'data-fromChat', data: fromChat },
    ...context,
    view && { type: 'data-viewContext', data: await reachableView(await withTabHolders(view, chatId), chatId) },
    along &&
      (along.files.length > 0 || along.folders.length > 0) && {
        type: 'data-attachments',
        data: { files: along.files, ...(along.folders.length > 0 && { folders: along.folders }) },
      },
    asks.length > 0 && { type: 'data-asks', data: { asks: await reachableAsks(asks, chatId) } },
    skills.length > 0 && { type: 'data-skillMentions', data: { skills: skills.map((name) => ({ name })) } },
  ]
  // Create the id only now, just before the message is written. The agent may have taken steps meanwhile, and these don't know the message.
  const messageId = newMessageIn(chatId)
  const metadata = (): PartMetadata => ({ id: newPartIn(chatId), createdAt, messageId, sessionId })
  // The person's words come last, after the notes around them.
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
 * Makes Node.js read the time zone again, which it otherwise does only once. Each message tells the agent the date and zone, and the person
 * may have travelled since the app started.
 */
function readTimeZoneAgain() {
  if (process.env['TZ'] === undefined) delete process.env['TZ']
}

/** Adds the questions on the chat's cards and late answers to earlier ones. */
async function withQuestions(
  viewing: ViewContext | undefined,
  { chatId, history, sessionId }: NewTurn,
  read?: readonly string[],
): Promise<ViewContext | undefined> {
  if (sessionOfChat(chatId) !== sessionId) return viewing
  try {
    const [questions, lateAnswers] = await Promise.all([questionsLeftOpen(chatId, read), lateAnswersOf(chatId, history)])
    const added = { ...questions, ...(lateAnswers.length > 0 && { lateAnswers }) }
    return Object.keys(added).length ? { screen: 'conversation', ...viewing, ...added } : viewing
  } catch (error) {
    capture(error, { chatId })
    return viewing
  }
}

/** Adds who works in the window's tabs. If that fails, the message is sent without it. */
async function withTabHolders(viewing: ViewContext, chatId: ChatId): Promise<ViewContext> {
  try {
    return (await taskBrowser()?.withTabHolders?.(chatId, viewing)) ?? viewing
  } catch (error) {
    capture(error, { chatId })
    return viewing
  }
}

/** If one maker fails, the message is sent without its parts. */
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

/** Opens to the chat what the person attaches or names. */
async function openNamed({ along, asks = [], chatId, offered, prompt, viewing }: NewMessage): Promise<void> {
  const written = offered ? '' : withoutLinkLabels(prompt)
  const captures = capturesNamedIn(written, getWorkspaceConfig().userDataDir)
  const { files = [], folders = [] } = along?.inPlace ?? {}
  await openSent(chatId, { files: [...files, ...captures], folders })
  await keepNamedInTemp(chatId, [...placesNamed(written), ...asks.map(({ file }) => file.path), ...pathsInView(viewing)])
}

/** Removes the links to web pages. Their labels are mostly the pages' own titles. */
const withoutLinkLabels = (prompt: string) =>
  prompt
    .split('\n')
    .map((line) =>
      splitMarkdownLinks(line)
        .map((part) => (part.kind === 'text' ? part.text : isWebPage(part.href) ? ' ' : part.written))
        .join(''),
    )
    .join('\n')

/**
 * The files and folders that the person has open beside the message or added to it. Titles, selected text and the like may come from
 * anybody, and so may the address of a page that the person hasn't opened there: its scripts can give it any. The list of a page's tabs also
 * contains those that the person left out.
 */
function pathsInView({ attached = [], chosen = [], file, folder, tabs = [] }: Partial<ViewContext> = {}): string[] {
  const added = attached.flatMap((chip) => (chip.kind === 'paths' ? chip.items : []))
  const pathOf = ({ at }: (typeof tabs)[number]) => hostPathOfFileUrl(at) ?? at
  const named = tabs.filter(({ at, id }) => id !== undefined && !pageRules.isLedTo(browserTargetOf(id), at))
  const open = tabs.flatMap((tab) => (named.includes(tab) ? [] : pathOf(tab)))
  const shown = file && !named.some((tab) => pathOf(tab) === file.path) ? [file] : []
  return [...[...added, ...chosen, ...shown].map(({ path }) => path), ...(folder ? [folder.display] : []), ...open]
}

/** Files and folders that stay where the person keeps them. */
type SentInPlace = { files: readonly string[]; folders: readonly string[] }

/**
 * Opens to the chat what the person sends, so that they needn't be asked again. For a file, the rest of its folder stays as it was. The
 * app's own data, programs that run at log-in, and the whole home folder are never opened this way.
 */
async function openSent(chatId: ChatId, { files, folders }: SentInPlace): Promise<void> {
  if (!files.length && !folders.length) return
  const rules = chatRules({ chatId, folders: await folderReach(chatId) })
  const asksFirst = (hostPath: string) => {
    const { level, rule } = reachOf(rules, hostPath, 'write')
    return level !== 'allow' && rule?.source !== 'system'
  }
  const opened = folders.filter((path) => asksFirst(path) && !isAtOrIn(path, rules.home))
  // Otherwise an earlier "Not now" to this folder would still block it.
  for (const path of opened) await setDenied(chatId, 'folder', path, false)
  const source = 'attached'
  const grants = [
    ...files.filter(asksFirst).map((path) => ({ kind: 'file' as const, path, source })),
    ...opened.map((path) => ({ path, source })),
  ]
  if (grants.length) await addGrants(chatId, grants)
}

// Returns the paths by which the chat's agent reaches what a message names, under the current rules. Windows don't know these.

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
