/*
 * Carries out requests about a window's tabs and sends one answer back for each.
 * `answerTabRequests` follows the stream and hands every request to `act`; `actOnTab` works out
 * the chat's group and does the work, leaving what opens something to `openTarget`. A foreseen
 * failure comes back as an `error` in the answer, and a rejection is turned into one before `done`
 * is called.
 */
import { chatOfGroup } from '../../../../shared/tab-groups.ts'
import { runsScript } from '../../../lib/links/runs-script.ts'
import { followStream } from '../../../rpc/follow-stream.ts'
import { screenPresentation } from '../../../routes/screens/window-screens.tsx'
import { tabsIn } from '../tab-model/group-model.ts'
import type { WindowTab } from '../tab-model/window-tab.ts'
import type { WindowTabs } from '../use-window-tabs/window-tabs.ts'
import type { BrowserTabs } from './browser-tabs.ts'
import type { Openers } from './openers.ts'

type TabTarget = { kind: 'page'; url?: string } | { kind: 'path'; path: string }

/** What the main process asks a window to do with a chat's tabs, for the chat's agents. */
export type TabRequest = { requestId: string; chatId?: string } & (
  | { action: 'open'; show: boolean; target: TabTarget }
  | { action: 'list' }
  | { action: 'show' | 'restore' | 'close'; tabId: string }
  | { action: 'replace'; tabId: string; target: TabTarget }
)
export type TabAnswer = {
  error?: string
  tabId?: string
  /** In the order of the strip. */
  tabs?: { id: string; kind: 'page' | 'screen'; title: string; url: string }[]
}

export type TabRequestsServices = {
  browser?: BrowserTabs
  openers: Openers
  windowTabs: WindowTabs
}

const GONE: TabAnswer = { error: 'There is no such tab any more.' }

export async function actOnTab(request: TabRequest, services: TabRequestsServices): Promise<TabAnswer> {
  const { browser, openers, windowTabs } = services
  // Without a chat there is no group: a list then comes back empty, and a page opens as a tab of
  // the window's own strip.
  const group = request.chatId === undefined ? undefined : chatOfGroup(request.chatId)
  const tabs = windowTabs.state().tabs
  switch (request.action) {
    case 'list':
      return { tabs: group === undefined ? [] : tabsIn(windowTabs.state(), group).map(describeTab) }
    case 'show': {
      const tab = tabs.find(({ id }) => id === request.tabId)
      if (!tab) return GONE
      // The group comes up first and the tab is then selected in it. A tab without a group is only
      // selected.
      if (tab.group !== undefined) openers.showGroup(tab.group)
      windowTabs.select(tab.id)
      return { tabId: tab.id }
    }
    case 'restore':
      // Missing page tabs and an id that is no page's give the same answer.
      return browser?.restore(request.tabId) ? { tabId: request.tabId } : GONE
    case 'close':
      windowTabs.close(request.tabId)
      return {}
    case 'replace': {
      const replacing = tabs.find(({ id }) => id === request.tabId)
      // The group is that of the tab being replaced, not the one of the chat that asks.
      return replacing ? openTarget(request.target, { group: replacing.group, replacing, show: false }, services) : GONE
    }
    case 'open':
      return openTarget(request.target, { group, show: request.show }, services)
  }
}

type Wanted = { group?: string; replacing?: WindowTab; show: boolean }

async function openTarget(target: TabTarget, { group, replacing, show }: Wanted, services: TabRequestsServices): Promise<TabAnswer> {
  const { browser, openers, windowTabs } = services
  if (target.kind === 'path') {
    // Resolved before any group is shown, so a path that leads nowhere leaves the window as it
    // was.
    const href = await openers.addressOfPath(target.path, group)
    if (href === undefined) return { error: `Nothing at “${target.path}”` }
    if (show && group !== undefined) openers.showGroup(group)
    return answered(windowTabs.openOrFocusScreen(href, { ...(group === undefined ? {} : { group }), select: show }))
  }
  const { url } = target
  // Only pages need `browser`, so a path can be opened above even while this still answers with an
  // error.
  if (!browser) return { error: 'This window shows no pages.' }
  // Stands ahead of every way to open a page below, so none of them is reached with such an
  // address. A missing `url` passes, as it asks for a blank page.
  if (url !== undefined && runsScript(url)) return { error: 'An address that brings its own content can’t be opened.' }
  if (replacing) return answered(browser.open(url, { replacing }))
  if (group === undefined) return answered(openers.openPage(url ?? 'about:blank', { newTab: true, behind: !show }))
  if (!show) return answered(browser.openBehind(url, group))
  // `ownTab` asks for a tab of its own, so that a page already up in the group isn't taken to the
  // new address.
  if (url !== undefined) return answered(openers.openPage(url, { group, ownTab: true, show }))
  openers.showGroup(group)
  return answered(browser.open(undefined, { group, show }))
}

const answered = (tabId: string | undefined): TabAnswer => (tabId === undefined ? GONE : { tabId })

/**
 * A page with no title or address yet gives empty strings. A screen's title is worked out from its
 * address, and its `url` is that address within the app.
 */
const describeTab = (tab: WindowTab) =>
  tab.kind === 'page'
    ? { id: tab.id, kind: tab.kind, title: tab.title ?? '', url: tab.url ?? '' }
    : { id: tab.id, kind: tab.kind, title: screenPresentation(tab.href).title, url: tab.href }

export type TabRequestSource = {
  subscribe: (signal: AbortSignal) => Promise<AsyncIterable<TabRequest>>
  done: (answer: TabAnswer & { requestId: string }) => Promise<unknown>
}

/** Answers the requests as they come, until `signal` ends it. Each is acted on by the openers of its moment. */
export function answerTabRequests(
  { done, subscribe }: TabRequestSource,
  act: (request: TabRequest) => Promise<TabAnswer>,
  signal: AbortSignal,
) {
  const answer = async (request: TabRequest) => {
    const given = await act(request).catch((error: unknown): TabAnswer => ({
      error: error instanceof Error ? error.message : String(error),
    }))
    // Who asked waits no longer than a moment, so an answer that does not arrive is not sent again.
    await done({ ...given, requestId: request.requestId }).catch(() => undefined)
  }
  // `take` doesn't wait for the answer, so a slow request holds up no later one. Answers may
  // therefore go out in another order than the requests came, and `requestId` is what pairs them.
  return followStream({ subscribe, take: (request) => void answer(request), signal })
}
