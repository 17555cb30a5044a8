import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import type { TabTarget, WindowTabAnswer, WindowTabRequest } from '../../../shared/browser/chat-tabs.ts'
import { chatOfGroup, ownerOfHostGroup } from '../../../shared/tab-groups.ts'
import { runsScript } from '../../common/links/targets/runs-script.ts'
import { screenPresentation } from '../../common/screen-names/window-screens.tsx'
import type { BrowserTabs } from '../../common/tabs/openers/browser-tabs.ts'
import type { Openers } from '../../common/tabs/openers/openers.ts'
import { agentPageOfTab, pageFileOfTab } from './hosted-page/hosted-pages.ts'
import { replaceTab, tabsIn, visitInTab } from '../../common/tabs/model/group-model.ts'
import { newScreenId, type WindowTab } from '../../common/tabs/model/window-tab.ts'
import type { WindowTabs } from '../../common/tabs/window-tabs/window-tabs.ts'

export type TabAnswer = Omit<WindowTabAnswer, 'requestId'>
/** Where the person is in the middle of something: a sentence, or a web page. */
export type Busy = {
  /** They are in a tab beside a chat, which another tab there would cover. */
  isInTab: boolean
  /** They are in the box for a message, which is empty: they have just sent one. */
  hasSent?: boolean
  /** The group of the small window that they are in. */
  smallWindow?: string
}
type WindowTabAsksServices = {
  busyIn: () => Promise<Busy | undefined>
  /** The person's own pages in which the group's agents may act. */
  givenPages: (group: string) => readonly string[]
  groupOnScreen: () => string | undefined
  /** Whether the tabs of the group on screen cover its chat, because there is room for only one of them. */
  hasTabsOverChat: () => boolean
  isInSmallWindow: (group: string) => boolean
  openers: Openers
  pages: Pick<BrowserTabs, 'open' | 'openBehind' | 'pageAtFile' | 'pageInPlaceOf' | 'restore'>
  windowTabs: WindowTabs
}

const GONE: TabAnswer = { error: 'That tab is no longer open.' }
const THEIRS: TabAnswer = { error: 'That tab is the user’s own, so it stays open.' }

/**
 * How to show something in a group so that it takes nobody out of what they are doing: at once, beside its chat wherever that is, there too
 * but only once they open the tabs, or behind the selected tab.
 */
type Way = 'now' | 'in its chat' | 'once opened' | 'behind'

async function wayToShow(group: string | undefined, services: WindowTabAsksServices, keeps: readonly string[] = []): Promise<Way> {
  const inFront = group === undefined ? undefined : services.windowTabs.selectedTabIn(group)
  if (inFront && keeps.includes(inFront.id)) return 'behind'
  const busy = await services.busyIn()
  // With tabs, a small window covers more of the screen below.
  if (group !== undefined && services.isInSmallWindow(group)) {
    if (busy?.isInTab) return 'behind'
    return !busy || busy.smallWindow === group ? 'in its chat' : 'once opened'
  }
  if (!busy) return 'now'
  if (group === undefined || group !== services.groupOnScreen()) return 'in its chat'
  if (busy.isInTab) return 'behind'
  return services.hasTabsOverChat() && !busy.hasSent ? 'once opened' : 'now'
}

function bringUp(group: string | undefined, way: Way, { setPaneOpen, showGroup }: Openers): void {
  if (group === undefined || way === 'behind' || way === 'once opened') return
  if (way === 'now') showGroup(group)
  else setPaneOpen(group, true)
}

/** Does what the main process asks of a chat's tabs on behalf of its agents. */
export async function actOnTab(ask: WindowTabRequest, services: WindowTabAsksServices): Promise<TabAnswer> {
  const { openers, pages, windowTabs } = services
  const group = ask.chatId === undefined ? undefined : chatOfGroup(ask.chatId)
  const { tabs } = windowTabs.state()
  /** Agents refer to a file's tab by the page drawn in it. */
  const tabOf = (id: string) => {
    const tab = tabs.find((one) => one.id === id)
    const owner = tab?.group === undefined ? undefined : ownerOfHostGroup(tab.group)
    return owner === undefined ? tab : tabs.find((one) => one.id === owner)
  }
  switch (ask.action) {
    case 'list': {
      if (group === undefined) return { tabs: [] }
      const given = services.givenPages(group)
      const listed = [...tabsIn(windowTabs.state(), group), ...tabs.filter((tab) => tab.group !== group && given.includes(tab.id))]
      return { tabs: listed.map((tab) => describeTab(tab, tabs)) }
    }
    case 'show': {
      const tab = tabOf(ask.tabId)
      if (!tab) return GONE
      const way = await wayToShow(tab.group, services, ask.keeps)
      bringUp(tab.group, way, openers)
      if (way !== 'behind') windowTabs.select(tab.id)
      return { tabId: ask.tabId, ...(way === 'behind' && { isBehind: true }) }
    }
    case 'restore':
      return pages.restore(ask.tabId) ? { tabId: ask.tabId } : GONE
    case 'close':
      if (group !== undefined && tabOf(ask.tabId)?.group !== group && services.givenPages(group).includes(ask.tabId)) return THEIRS
      windowTabs.close(tabOf(ask.tabId)?.id ?? ask.tabId)
      return {}
    case 'replace': {
      const replacing = tabOf(ask.tabId)
      if (!replacing) return GONE
      const { group: owner } = replacing
      const isUsed = owner !== undefined && windowTabs.selectedTabIn(owner) === replacing && (await services.busyIn())?.isInTab === true
      return openTarget(ask.target, { group: owner, ...(!isUsed && { replacing }), way: 'behind' }, services)
    }
    case 'open': {
      const way = ask.show ? await wayToShow(group, services, ask.keeps) : 'behind'
      const opened = await openTarget(ask.target, { group, way }, services)
      return { ...opened, ...(ask.show && way === 'behind' && { isBehind: true }) }
    }
  }
}

type Wanted = { group: string | undefined; replacing?: WindowTab; way: Way }

async function openTarget(target: TabTarget, wanted: Wanted, services: WindowTabAsksServices): Promise<TabAnswer> {
  const { openers, pages, windowTabs } = services
  const { group, replacing, way } = wanted
  if (target.kind === 'path') {
    const href = await openers.addressOfPath(target.path, group)
    if (href === undefined) return { error: `Nothing at “${target.path}”` }
    if (replacing) return answeredFile(screenInPlaceOf(replacing, href, windowTabs), services)
    bringUp(group, way, openers)
    return answeredFile(
      windowTabs.openOrFocusScreen(href, { ...(group === undefined ? {} : { group }), behind: way === 'behind', select: true }),
      services,
    )
  }
  const { url } = target
  if (url !== undefined && runsScript(url)) return { error: 'An address that brings its own content can’t be opened.' }
  if (replacing) return answered(pages.pageInPlaceOf(replacing, url))
  if (group === undefined) return answered(openers.openPage(url ?? 'about:blank', { newTab: true, behind: way !== 'now' }))
  if (way === 'behind' || way === 'once opened') {
    const behind = pages.openBehind(url, group)
    if (way === 'once opened') windowTabs.select(behind)
    return answered(behind)
  }
  const id =
    url === undefined
      ? pages.open(url, { group, show: true })
      : openers.openPage(url, { activate: true, group, ownTab: true, show: way === 'now' })
  bringUp(group, way, openers)
  return answered(id)
}

function screenInPlaceOf(tab: WindowTab, href: string, windowTabs: WindowTabs): string {
  if (tab.kind === 'screen') {
    windowTabs.visitHref(tab.id, href)
    return tab.id
  }
  const id = newScreenId()
  windowTabs.apply((state) => replaceTab(state, tab.id, visitInTab(tab, { id, kind: 'screen', href })))
  return id
}

const answered = (tabId: string | undefined): TabAnswer => (tabId === undefined ? GONE : { tabId })

/** Returns the tab of an HTML file by its page's id, so that the agent can continue in that page. */
function answeredFile(tabId: string | undefined, { pages, windowTabs }: WindowTabAsksServices): TabAnswer {
  const tab = windowTabs.state().tabs.find(({ id }) => id === tabId)
  const file = tab && pageFileOfTab(tab)
  if (!tab || file === undefined) return answered(tabId)
  return { tabId: pages.pageAtFile(fileUrlOf(file), tab.id) }
}

function describeTab(tab: WindowTab, tabs: readonly WindowTab[]) {
  const driven = agentPageOfTab(tabs, tab)
  // The page of a file that nobody has opened yet doesn't exist.
  const shown = driven && 'id' in driven ? (tabs.find(({ id }) => id === driven.id) ?? tab) : tab
  const { id, kind } = shown
  return kind === 'page'
    ? { id, kind, title: shown.title ?? '', url: shown.url ?? '' }
    : { id, kind, title: screenPresentation(shown.href).title, url: shown.href }
}
