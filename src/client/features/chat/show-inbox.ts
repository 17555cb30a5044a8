/*
 * Brings the inbox into view, first by going to the chat place if the selected tab shows something
 * else, then by opening the inbox in the way that suits the window's width.
 */
import type { createStore } from 'jotai'
import { isNarrowWindow } from '../../../shared/inbox-column.ts'
import { inboxOpenAtom, zoomAtom } from '../../common/base/window-layout.ts'
import { windowScreenAt } from '../../common/screen-names/window-screens.tsx'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import type { AppTabs } from '../../common/tabs/app-tabs/app-tabs.ts'
import { peekingAtom } from './inbox.ts'

type InWindow = { store: Pick<ReturnType<typeof createStore>, 'get' | 'set'>; strip: Pick<AppTabs, 'goToPlace'> }

export function showInbox({ store, strip }: InWindow): void {
  const { selectedId, tabs } = store.get(appTabsAtom)
  const up = tabs.find(({ id }) => id === selectedId)
  // Having no selected tab also leads to the chat place.
  if (!up || windowScreenAt(up.pathname).of.place !== 'chat') strip.goToPlace('chat')
  store.set(isNarrowWindow(innerWidth, store.get(zoomAtom)) ? peekingAtom : inboxOpenAtom, true)
}
