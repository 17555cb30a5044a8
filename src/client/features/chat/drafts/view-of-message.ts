/*
 * Turns the tabs and context around a message into the view context that is sent with it. A reply
 * combines the tab shown beside the chat with what was taken along, while a new chat's first
 * message uses the draft's own tab group and context. Both take their state from the store when
 * called and pass the items to the same readers, which get the window's tabs, known names and what
 * screens report.
 */
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { getDefaultStore } from 'jotai'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { appsBySlugAtom } from '../../apps/apps-by-slug.ts'
import { draftGroupOf, isSiteGroup } from '../../../../shared/tab-groups.ts'
import type { Draft } from '../../../../shared/drafts.ts'
import { CHAT_LIST_KEY } from '../../../common/chats/chat-list-state.ts'
import { sharedQueryClient } from '../../../common/base/rpc/query-client.ts'
import { knownTaskTitles } from '../../../common/chats/tasks-query.ts'
import { itemOfTab } from '../draft-context/context-item.ts'
import { contextItemOf, draftContextItems } from '../draft-context/draft-context.ts'
import { finderOfAtom } from '../draft-context/in-view.ts'
import { isLeftOut, leftOutAtom, shownTabAtom } from '../draft-context/left-out.ts'
import { takenAlongAtom } from '../draft-context/taken-along.ts'
import { tabsIn } from '../../../common/tabs/model/group-model.ts'
import { givenPagesAtom, givePagesAtom } from '../../../common/tabs/given-pages.ts'
import { tabSurfaceAtom } from '../../../common/tabs/tab-surface.ts'
import type { WindowTab } from '../../../common/tabs/model/window-tab.ts'
import { windowTabsAtom } from '../../../common/tabs/window-tabs/window-tabs-atom.ts'
import { contextReaders } from './context-readers.ts'
import { toldByScreens } from './told-by-screens.ts'

type Store = Pick<ReturnType<typeof getDefaultStore>, 'get' | 'set'>

function readersOf(store: Store, given: readonly string[] = []) {
  // This reads only what the query cache already holds. If the chat list hasn't been loaded,
  // `titles` is undefined and both title fields are left out below.
  const chats = sharedQueryClient.getQueryData<readonly ChatListRow[]>(CHAT_LIST_KEY)
  const titles = chats && new Map(chats.map(({ id, title }) => [id as string, title]))
  return contextReaders({
    async readPage(tab, owned) {
      const { readPage } = await import('../../../common/pages/read-page.ts')
      const read = await readPage(store.get(windowTabsAtom), tab.id)
      // A page is marked as `theirs` unless it is owned or was given to the chat. With `given` as
      // ['a'], an unowned tab 'a' is returned as read, and an unowned tab 'b' gets the mark.
      return read && !owned && !given.includes(tab.id) ? { ...read, theirs: true } : read
    },
    finderOf: store.get(finderOfAtom),
    tabs: store.get(windowTabsAtom).tabs,
    toldBy: toldByScreens({ strip: store.get(appTabsAtom), surfaces: store.get(tabSurfaceAtom) }),
    names: {
      appsBySlug: store.get(appsBySlugAtom),
      taskTitles: knownTaskTitles(),
      ...(titles && { chatTitles: Object.fromEntries(titles) }),
    },
    ...(titles && { chatTitles: titles }),
  })
}

/**
 * What is sent with a reply: the visible tab beside the chat, unless the person excluded it, and what they added. The chat's agents may act in
 * the pages that they added.
 */
export function viewOfReply(chat: string, store: Store = getDefaultStore()): Promise<ViewContext | undefined> {
  const leftOut = store.get(leftOutAtom)[chat]
  const tab = store.get(shownTabAtom)(chat)
  const item = tab && !isLeftOut(leftOut, tab) ? itemOfTab(tab, { finderOf: store.get(finderOfAtom), group: chat }) : undefined
  const { tabs } = store.get(windowTabsAtom)
  // Lines for which no context item is found are dropped.
  const taken = store.get(takenAlongAtom)[chat]?.lines.flatMap((line) => contextItemOf(line, tabs) ?? []) ?? []
  // A page counts as the person's own if it has no group or is in a site group. It must also still
  // be among the window's tabs, since a taken line can outlast its tab.
  const isTheirs = ({ group, id }: WindowTab) => (group === undefined || isSiteGroup(group)) && tabs.some((one) => one.id === id)
  const pages = taken.flatMap((one) => (one.kind === 'tab' && one.tab.kind === 'page' && isTheirs(one.tab) ? one.tab.id : []))
  // The pages have to be given before the next statement reads `givenPagesAtom`. Otherwise pages
  // added for this very reply would still be marked as `theirs`.
  if (pages.length) store.set(givePagesAtom, chat, pages)
  return readersOf(store, store.get(givenPagesAtom)[chat]).contextOf(chat, item ? [item, ...taken] : taken, (each) =>
    isLeftOut(leftOut, each),
  )
}

/** What is sent with the first message of a new chat: the draft's tabs and its context. */
export function viewOfDraft(draft: Draft, store: Store = getDefaultStore()): Promise<ViewContext | undefined> {
  const state = store.get(windowTabsAtom)
  const group = draftGroupOf(draft.id)
  const items = draftContextItems({
    allTabs: state.tabs,
    band: tabsIn(state, group),
    draft,
    finderOf: store.get(finderOfAtom),
    group,
  })
  // No given pages are passed, so each page that isn't owned is marked as `theirs`.
  return readersOf(store).contextOf(group, items)
}
