import { tesselwickUrlOf } from '@tesselwick/shared/app-links.ts'
import type { SentChip, ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import type { DraftPath } from '../../../../shared/drafts.ts'
import { matchScreen } from '../../../../shared/screen-routes.ts'
import { draftOfGroup } from '../../../../shared/tab-groups.ts'
import type { ScreenNames } from '../../../common/screen-names/window-screen.ts'
import { screenLocation, screenPresentation } from '../../../common/screen-names/window-screens.tsx'
import { includedItemsOf, type ContextItem, type FinderOf } from '../draft-context/context-item.ts'
import { pathKeyOf } from '../draft-context/context-lines.ts'
import { heldChipOf } from '../draft-context/held-chip.ts'
import { isFreshTab, isHomeTab, type PageTab, type WindowTab } from '../../../common/tabs/model/window-tab.ts'

type SeenPage = NonNullable<ViewContext['page']>

/** What a window knows at the moment when a message is sent. */
type ContextSources = {
  tabs: readonly WindowTab[]
  finderOf: FinderOf
  /** By chat id. Undefined until the list of chats has loaded. */
  chatTitles?: ReadonlyMap<string, string>
  names?: ScreenNames
  /** What a screen reports about itself. */
  toldBy?: (tab: WindowTab) => ViewContext | undefined
  /** Reads a page's text, if the page is live in this window. */
  readPage?: (tab: PageTab, owned: boolean) => Promise<SeenPage | undefined>
}

/** Turns what is beside a message into what is sent with it: the view for the agent, and the chips for the transcript. */
export function contextReaders({ chatTitles, finderOf, names = {}, readPage, tabs, toldBy }: ContextSources) {
  const isThere = (chat: string) => !chatTitles || chatTitles.has(chat)

  async function tabContext(tab: WindowTab, owned: boolean): Promise<ViewContext | undefined> {
    const [shown] = includedItemsOf(tab, finderOf(tab) && { ...finderOf(tab), selected: [] }) ?? []
    const url = tab.kind === 'page' ? (tab.url ?? 'about:blank') : tab.href
    if (shown?.kind === 'file') return { screen: 'file', file: { path: shown.path }, url }
    if (shown) return { screen: 'computer', folder: { display: shown.path, selected: [] }, url }
    if (tab.kind === 'screen') {
      const told = toldBy?.(tab)
      return told && told.screen !== 'home' ? { ...told, url } : appInView(url)
    }
    const page = await readPage?.(tab, owned)
    return { screen: 'browser', page: page ?? { title: tab.title ?? '', url }, url }
  }

  /** An app's page beside a chat doesn't report anything about itself. */
  function appInView(href: string): ViewContext | undefined {
    const [screen, location] = [matchScreen(href), screenLocation(href, names)]
    if (screen.kind !== 'app' || location.kind !== 'app') return undefined
    const { name, site } = location
    return { screen: 'apps', app: { name, ...(site && { site }), slug: screen.slug, standing: 'unknown' }, url: href }
  }

  function sentChipOf(item: ContextItem): SentChip {
    if (item.kind === 'chat') return { kind: 'chat', id: item.chat, title: chatTitles?.get(item.chat) ?? 'Chat' }
    return heldChipOf(item, names)
  }

  const named = (tab: WindowTab) => {
    const [path] = includedItemsOf(tab) ?? []
    return tab.kind === 'page'
      ? { title: tab.title || 'Page', at: tab.url ?? 'about:blank', id: tab.id }
      : { title: screenPresentation(tab.href, names).title, at: path?.path ?? tesselwickUrlOf(tab.href) ?? tab.href }
  }

  /** Adds the tabs of the message's group to a page, even if the page isn't one of them, because the agent takes the list for all tabs. */
  function besideTabs(view: ViewContext | undefined, group: readonly WindowTab[]): ViewContext | undefined {
    if (!view?.page) return view
    const told = group.map((tab) => {
      const { at, title } = named(tab)
      return { id: tab.id, title, url: at }
    })
    return { ...view, page: { ...view.page, tabs: told } }
  }

  /** Everything sent with a group's next message: its chips in order, and its tabs except excluded ones. */
  async function contextOf(
    group: string,
    items: readonly ContextItem[],
    isLeftOut: (tab: WindowTab) => boolean = () => false,
  ): Promise<ViewContext | undefined> {
    const own = tabs.filter((tab) => tab.group === group && !isFreshTab(tab) && !isHomeTab(tab) && !isLeftOut(tab))
    const isReply = draftOfGroup(group) === undefined
    const chosen = new Map<string, DraftPath>()
    const beside: WindowTab[] = []
    let shown: ViewContext | undefined
    let chat: ViewContext['chat']
    for (const item of items) {
      if (item.kind === 'chat') {
        if (isThere(item.chat)) chat ??= { id: item.chat, title: chatTitles?.get(item.chat) ?? 'a chat' }
        continue
      }
      const isPicked = (finderOf(item.tab)?.selected.length ?? 0) > 0
      if (shown || isPicked) for (const each of item.items ?? []) chosen.set(pathKeyOf(each.path), each)
      if (!shown) shown = besideTabs(await tabContext(item.tab, item.owned), own)
      else if (!item.items && !item.owned) beside.push(item.tab)
    }
    // In a reply, say that nothing is open, because the agent may remember what was there before.
    if (!shown && !chat && !chosen.size && !own.length) return isReply ? { screen: 'conversation' } : undefined
    if (isReply && shown?.app) shown = { ...shown, app: { ...shown.app, reading: undefined } }
    const attached = items.filter((item) => (item.kind === 'chat' ? isThere(item.chat) : !isReply || !item.owned)).map(sentChipOf)
    return {
      ...(shown ?? { screen: chat ? 'chat' : isReply ? 'conversation' : 'home' }),
      ...(attached.length > 0 && { attached }),
      ...(chat && { chat }),
      ...(chosen.size > 0 && { chosen: Array.from(chosen.values()) }),
      tabs: [...own, ...beside].map(named),
    }
  }

  return { contextOf, sentChipOf, tabContext }
}
