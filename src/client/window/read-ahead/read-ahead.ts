import { getDefaultStore } from 'jotai'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { appTabsAtom } from '../../common/tabs/app-tabs/app-tabs-atom.ts'
import { chatAhead } from './read-chat-ahead.ts'
import { ensureTabRouter } from '../tab-routers/use-tab-routers.ts'

/**
 * Resolves once the window's first chat can be drawn completely. If the screens loaded their own data, each would start only after the one
 * around it was drawn, and the window would be laid out three times. Never rejects, because the screens load the data again and report
 * errors.
 */
export async function readAhead(): Promise<void> {
  const { selectedId, tabs } = getDefaultStore().get(appTabsAtom)
  const tab = tabs.find(({ id }) => id === selectedId)
  if (!tab || matchScreen(tab.pathname).kind !== 'chat') return
  await Promise.allSettled([chatAhead, Promise.try(() => ensureTabRouter(tab).load())])
}
