import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { TabTarget, WindowTabAction, WindowTabAnswer } from '../../../src/shared/browser/chat-tabs.ts'
import { CapabilityFailure } from '../../agent-tools/capabilities/capability.ts'
import { pageRules } from '../../guests/page-rules.ts'
import { personsPages } from '../../guests/persons-pages.ts'
import type { CallContext } from '../../shell/contracts.ts'
import { mayReadIn } from '../../shell/paths/refusals.ts'
import type { ChatTabs } from '../chat-tabs/contracts.ts'
import { noteShownByAgent } from '../../diagnostics/activity/shown-by-agents.ts'

export const WINDOW_COMMAND = 'tesselwick window'
const NO_WINDOW = 'no window of the app answered, so nothing was shown. Try again once the user has the app open.'

/** The outcome for one word of the command. `target` is the word as the agent wrote it. */
export type Shown = { failed: boolean; said: string; target: string; tab?: string }

export type Showing = Pick<ChatTabs, 'askWindow' | 'notePersonUsedTab' | 'noteTabCommand' | 'tabHolders'>
type Caller = Pick<CallContext, 'chatId' | 'layout' | 'sessionId' | 'shellPath'>

export const isAddress = (word: string): boolean => /^https?:\/\//i.test(word)
/** `agent-browser` has shorter ids of its own for the tabs that it drives. */
const isShortTabId = (word: string): boolean => /^t\d+$/.test(word)
const isTabId = (word: string): boolean => StoreId.TabSchema.safeParse(word).success

/** Carries out the action in the chat's tabs. Throws the reason if it fails. */
export async function inWindow({ askWindow }: Showing, { chatId, layout }: Caller, action: WindowTabAction): Promise<WindowTabAnswer> {
  if (action.action === 'open' || action.action === 'replace') {
    noteShownByAgent()
    // The file may be a web page.
    if (layout && action.target?.kind === 'path') pageRules.announce(action.target.path, mayReadIn(layout))
  }
  const answer = await askWindow({ action, askedBy: chatId, group: chatId })
  if (!answer) throw new CapabilityFailure(NO_WINDOW)
  if (answer.error !== undefined) throw new CapabilityFailure(answer.error)
  return answer
}

const BEHIND = 'behind the page in which the user is busy, so name it in your last message'

/** Brings a tab of the chat to the front, or opens an address, file or folder there. */
export async function showOne(tabs: Showing, caller: Caller, word: string, keeps: readonly string[]): Promise<Shown> {
  try {
    if (isTabId(word)) {
      const { isBehind } = await inWindow(tabs, caller, { action: 'show', tabId: word, keeps: keeps.filter((tab) => tab !== word) })
      // They may look at something else by the end of the turn, and the tab would close if nobody had done anything there.
      tabs.notePersonUsedTab(word, () => caller.chatId)
      return { failed: false, said: `Tab ${word} is ${isBehind ? BEHIND : 'in front'}.`, tab: word, target: word }
    }
    const target = await targetOf(word, caller)
    if ('error' in target) return { failed: true, said: target.error, target: word }
    const { isBehind, tabId } = await inWindow(tabs, caller, { action: 'open', show: true, target, keeps })
    if (target.kind === 'page') noteOpenedPage(tabs, caller, tabId)
    const tab = tabId === undefined ? '' : ` (tab ${tabId})`
    return {
      failed: false,
      said: `Opened ${describeTarget(target)} ${isBehind ? `${BEHIND}${tab}` : `in front${tab}`}`,
      target: word,
      ...(tabId !== undefined && { tab: tabId }),
    }
  } catch (error) {
    if (error instanceof CapabilityFailure) return { failed: true, said: error.message, target: word }
    throw error
  }
}

export async function replace(tabs: Showing, caller: Caller, { tab, words }: { tab: string; words: readonly string[] }): Promise<Shown> {
  const [word] = words
  if (word === undefined || words.length > 1 || isTabId(word)) {
    const usage = `${WINDOW_COMMAND} show <url or path> --in <id>`
    throw new CapabilityFailure(`--in takes one url or path to show in the tab: ${usage}.`)
  }
  const target = await targetOf(word, caller)
  if ('error' in target) throw new CapabilityFailure(target.error)
  const theirs = await personsPages.whyClosed(tab)
  if (theirs !== undefined) throw new CapabilityFailure(theirs)
  // Ask now, while the tab is still the one that the task works in.
  const holder = await holderClause(tabs, caller, tab)
  const { tabId = tab } = await inWindow(tabs, caller, { action: 'replace', tabId: tab, target })
  if (target.kind === 'page') noteOpenedPage(tabs, caller, tabId)
  const moved = tabId === tab ? '' : `, as tab ${tabId}`
  return { failed: false, said: `Tab ${tab} now shows ${describeTarget(target)}${moved}.${holder}`, tab: tabId, target: word }
}

/** From now on, the agent is told what others do in the page that it showed. The tab counts as the person's, so the app never closes it. */
function noteOpenedPage({ noteTabCommand }: Showing, { chatId, sessionId }: Caller, tabId: string | undefined): void {
  if (tabId !== undefined) noteTabCommand(tabId, { chatId, sessionId })
}

async function holderClause({ tabHolders }: Showing, { chatId }: Caller, tab: string): Promise<string> {
  const holder = (await tabHolders(chatId)).get(tab)
  return holder ? ` Task ${holder.id} ("${holder.title}") was at work in it.` : ''
}

/** Reads a word of the command as an address, or as a file or folder of the chat's shell. Folders end with a slash. */
async function targetOf(word: string, { shellPath }: Pick<CallContext, 'shellPath'>): Promise<TabTarget | { error: string }> {
  if (isAddress(word)) return { kind: 'page', url: word }
  if (!shellPath) return { error: `"${word}" is a path, which only the shell resolves.` }
  const { kind, path } = await shellPath(word)
  switch (kind) {
    case 'none':
      return { error: `"${word}" does not exist.${isShortTabId(word) ? ` \`${WINDOW_COMMAND} list\` has the ids of tabs.` : ''}` }
    case 'other':
      return { error: `"${word}" is not a file or a folder.` }
    case 'folder':
      return { kind: 'path', path: path.endsWith('/') ? path : `${path}/` }
    case 'file':
      return { kind: 'path', path }
  }
}

const describeTarget = (target: TabTarget): string => (target.kind === 'path' ? target.path : (target.url ?? 'a new tab'))
