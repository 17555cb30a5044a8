import { atom, useAtomValue, useStore, type createStore } from 'jotai'
import { useEffect, useRef } from 'react'
import { APP_TABS_KEY, COMPOSE_KEY } from '../../../../shared/kept-files.ts'
import { matchScreen } from '../../../../shared/screen-routes.ts'
import { draftsAtom } from '../../../common/base/drafts.ts'
import { captureException } from '../../../common/base/capture.ts'
import { keptInOtherWindows } from '../../../common/base/kept-state.ts'
import { appTabsAtom } from '../../../common/tabs/app-tabs/app-tabs-atom.ts'
import { composeAtom, floatingDrafts } from '../../../common/tabs/compose-state.ts'
import { freshTabsModel, historyOf, readTabsModel } from '../../../common/tabs/model/strip-model.ts'
import { mayDrop } from './holds-something.ts'

type Tab = Parameters<typeof historyOf>[0]

/** The drafts in a tab's history, including forward steps. */
const draftsOfTab = (tab: Tab): string[] =>
  [tab.pathname, ...historyOf(tab).entries].flatMap((href) => {
    const screen = matchScreen(href)
    return (screen.kind === 'inbox' ? screen.draft : undefined) ?? []
  })

/** The drafts that are open in any window, in a small window or in a tab. */
export function openDrafts({ get }: Pick<ReturnType<typeof createStore>, 'get'>): ReadonlySet<string> {
  const strips = [get(appTabsAtom), ...keptInOtherWindows(APP_TABS_KEY).map((kept) => readTabsModel(kept, freshTabsModel()))]
  return floatingDrafts([get(composeAtom), ...keptInOtherWindows(COMPOSE_KEY)]).union(
    new Set(strips.flatMap(({ tabs }) => tabs.flatMap(draftsOfTab))),
  )
}

const closedTabsAtom = atom((get) => get(appTabsAtom).recentlyClosed)

/** Deletes a draft to which the person added nothing, once the last tab with it is closed. */
export function useDropWithTabs(deleteDraft: (id: string) => Promise<void>): void {
  const store = useStore()
  const closed = useAtomValue(closedTabsAtom)
  const seen = useRef(closed)
  useEffect(() => {
    const last = seen.current.at(0)?.closedAt ?? 0
    seen.current = closed
    const left = new Set(closed.flatMap((tab) => (tab.closedAt > last ? draftsOfTab(tab) : [])))
    // Asking for the drafts of other windows blocks this one.
    if (!left.size) return
    const open = openDrafts(store)
    for (const draft of store.get(draftsAtom))
      if (left.has(draft.id) && !open.has(draft.id) && mayDrop(store, draft)) deleteDraft(draft.id).catch(captureException)
  }, [closed, deleteDraft, store])
}
