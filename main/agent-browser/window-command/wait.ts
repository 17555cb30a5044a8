import { recordRaisedAsk } from '../../agent-tools/bash-call/left-behind.ts'
import type { ChatAsks } from '../../agent-tools/asks/chat-asks.ts'
import { CapabilityFailure } from '../../agent-tools/capabilities/capability.ts'
import type { CallContext } from '../../shell/contracts.ts'
import { inWindow, WINDOW_COMMAND, type Showing } from './show.ts'

/** The options that the command can't do without. */
export const WAIT_TITLE = '--title'
export const WAIT_REASON = '--reason'

export type Waiting = Showing & { asks: () => Pick<ChatAsks, 'recordAsk'> }
type Wait = { reason: string; tab: string; title: string }

/** Shows the person a page with a card that says what they are to do there. The turn ends, and their answer wakes the session. */
export async function waitInPage(
  waiting: Waiting,
  caller: Pick<CallContext, 'asker' | 'chatId' | 'sessionId'>,
  { reason: givenReason, tab, title: givenTitle }: Wait,
): Promise<string> {
  const [title, reason] = [givenTitle.trim(), givenReason.trim()]
  if (!title) throw new CapabilityFailure(`wait needs ${WAIT_TITLE}.`)
  if (!reason) throw new CapabilityFailure(`wait needs ${WAIT_REASON}.`)
  const { tabs = [] } = await inWindow(waiting, caller, { action: 'list' })
  const page = tabs.find(({ id }) => id === tab)
  if (!page) throw new CapabilityFailure(`no tab ${tab} in this chat. \`${WINDOW_COMMAND} list\` names its tabs.`)
  if (page.kind !== 'page') {
    throw new CapabilityFailure(`tab ${tab} is not a page: wait is for a page the user has something to do in.`)
  }
  await inWindow(waiting, caller, { action: 'show', tabId: tab })
  const seen = { url: page.url, ...(page.title && { title: page.title }) }
  recordRaisedAsk(
    await waiting.asks().recordAsk({ asker: { ...caller.asker, reason, title }, extra: { page: seen }, kind: 'page', target: tab }),
  )
  return `Showed the user tab ${tab} ("${page.title || page.url}") with a card titled "${title}", your reason, Done and Skip. Your turn ends here; their answer wakes you.`
}
