import { useQueries } from '@tanstack/react-query'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { useAtomValue } from 'jotai'
import type { AgentActivityReading } from '../../../../shared/browser/chat-tabs.ts'
import { browserTargetOf, type LoadStage } from '../../../../shared/browser/targets.ts'
import { useLiveChat } from '../../files/use-host-paths.ts'
import { useGuestNavigation } from '../use-guest.ts'
import type { PageTab } from '../../tabs/model/window-tab.ts'
import { windowTabsAtom } from '../../tabs/window-tabs/window-tabs-atom.ts'
import { agentActivityOptions } from './agent-activity.ts'
import { latestTab, pagesBeside } from './where-agents-are.ts'

const lastTimesOf = (answers: readonly { data?: AgentActivityReading }[]) => answers.map(({ data }) => data?.lastAt)

/** The page beside the current chat in which a session last did something. */
export function useDrivenTab(sessionId: SessionId | undefined): PageTab | undefined {
  const chat = useLiveChat()
  const { tabs } = useAtomValue(windowTabsAtom)
  const isAsked = chat !== undefined && sessionId !== undefined
  const pages = isAsked ? pagesBeside(chat, tabs) : []
  const lastAt = useQueries({ queries: pages.map(({ id }) => agentActivityOptions(browserTargetOf(id), sessionId)), combine: lastTimesOf })
  return latestTab(pages, lastAt)
}

type DrivenPage = { tabId: string; url?: string; title?: string; favicon?: string; loadStage?: LoadStage }

/** The current state of that page. It includes the load's progress once the page has an address. */
export function useDrivenPage(sessionId: SessionId | undefined): DrivenPage | undefined {
  const tab = useDrivenTab(sessionId)
  const { loadStage, url: at } = useGuestNavigation(tab && browserTargetOf(tab.id))
  if (!tab) return undefined
  const { favicon, id: tabId, openedUrl, title, url = openedUrl } = tab
  return { tabId, ...(url && { url }), ...(title && { title }), ...(favicon && { favicon }), ...(at !== null && { loadStage }) }
}
