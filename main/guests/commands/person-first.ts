import type { BrowserTargetId } from '../../../src/shared/browser/targets.ts'
import type { GuestEntry } from '../guest-entry.ts'
import { isAgentsPage } from '../last-user.ts'
import { presses } from '../presses.ts'
import { guests } from '../registry.ts'
import { isBlocking, pageAsksPerson } from './page-asks.ts'
import { isPageWork } from './page-work.ts'

type Command = { method: string; params: object; frame: string | undefined }

/** What an agent reads if its next page would take the place of one that the person is filling in. */
export const PAGE_IS_FILLED_IN =
  'The user is filling in this page, so it stays open as it is. `agent-browser tab new <address>` opens a tab of your own.'
const PERSON_IS_WRITING =
  'The user is writing in this page right now, so nothing was done there. Work in a tab of your own (`agent-browser tab new <address>`), or try again later.'
const TEXT_IS_THEIRS =
  'The user wrote the text in the field that has the keyboard, so nothing was pressed there. Name another element first, or put your own text in place of theirs with `agent-browser fill`.'
const PERSON_HAS_CLICKED =
  'The user has clicked in this page while you were typing, so the rest of your text wasn’t typed. See what is there before you go on.'

const LEAVES = new Set(['Page.navigate', 'Page.navigateToHistoryEntry', 'Page.reload', 'Page.setDocumentContent'])
/** Events that end an action are always sent, because a key or button must not stay pressed. */
export const ENDS: ReadonlySet<unknown> = new Set(['keyUp', 'mouseReleased', 'touchCancel', 'touchEnd'])
const OF_ELEMENTS = new Set(['DOM.focus', 'DOM.scrollIntoViewIfNeeded', 'DOM.setFileInputFiles'])
const WRITES = new Set(['Input.dispatchKeyEvent', 'Input.imeSetComposition', 'Input.insertText'])
/** Scripts that do what a person would do by hand. The agents' program begins most of its actions with one. */
const ACTS = /\.(?:blur|click|dispatchEvent|focus|requestSubmit|scroll\w*|select|submit)\(|\.(?:checked|selected|value)\s*=[^=]/
const LEADS_ELSEWHERE = /\b(?:history\.(?:back|forward|go)|location\.(?:assign|reload|replace))\(|\blocation(?:\.\w+)?\s*=[^=]/

function scriptIn(method: string, params: object): string {
  const { expression, functionDeclaration } = params as { expression?: string; functionDeclaration?: string }
  return (method === 'Runtime.callFunctionOn' ? functionDeclaration : method === 'Runtime.evaluate' ? expression : undefined) ?? ''
}
const isInput = (method: string, params: { type?: unknown }): boolean =>
  (method.startsWith('Input.') && !ENDS.has(params.type)) || OF_ELEMENTS.has(method) || ACTS.test(scriptIn(method, params))

const leavesPage = ({ frame, method, params }: Command): boolean =>
  (LEAVES.has(method) && frame === undefined && !('frameId' in params)) || LEADS_ELSEWHERE.test(scriptIn(method, params))

/**
 * What an agent is told while a page waits for the person's answer to its dialog. Until then, the page answers nothing, not even the
 * housekeeping of the agent's program.
 */
export function whileAsking(targetId: BrowserTargetId, command: Command): Error | undefined {
  const { dialog } = guests.contentsOf(targetId)?.state() ?? {}
  if (!dialog || !isBlocking(dialog) || isAgentsPage(targetId)) return undefined
  return leavesPage(command) ? new Error(PAGE_IS_FILLED_IN) : pageAsksPerson(dialog)
}

/** When an agent last typed in a page, unless it has since chosen another place there. */
const typedAt = new WeakMap<GuestEntry, number>()
/** The next letter of the same text follows within this time, also in a busy page. */
const LETTERS_APART_MS = 1000

/** Whether a click of the person's has just moved the caret, so that the rest of an agent's text would go where they clicked. */
function isDiverted(entry: GuestEntry): boolean {
  const typed = typedAt.get(entry) ?? 0
  const press = presses.latest(entry.targetId)
  return press?.by === 'person' && press.at > typed && Date.now() - typed < LETTERS_APART_MS
}

/**
 * Throws if an agent's command would get in the way of a person who uses the same page. An action's first command already does, so that no
 * half of it is done.
 */
export async function letPersonGoFirst(entry: GuestEntry, command: Command): Promise<void> {
  const { guestContents: guest, targetId } = entry
  if (!guest) return
  const { method, params } = command
  const { dialog } = guest.state()
  if (dialog && isBlocking(dialog)) {
    const asked = isPageWork(method, params) ? whileAsking(targetId, command) : undefined
    if (asked) throw asked
    return
  }
  if (leavesPage(command) && ((await guest.holdsOffAgent()) || (await guest.holdsEntries()))) throw new Error(PAGE_IS_FILLED_IN)
  if (!isInput(method, params)) return
  if (await guest.holdsOffAgent()) throw new Error(PERSON_IS_WRITING)
  if (!WRITES.has(method)) return void typedAt.delete(entry)
  if (await guest.isInTheirText()) throw new Error(TEXT_IS_THEIRS)
  if (isDiverted(entry)) throw new Error(PERSON_HAS_CLICKED)
  typedAt.set(entry, Date.now())
}
