import { getDefaultStore } from 'jotai'
import { matchScreen } from '../../../shared/screen-routes.ts'
import { appTabsAtom } from './app-tabs/app-tabs-atom.ts'
import { chatAhead } from './read-chat-ahead.ts'
import { ensureTabRouter } from './tab-routers/use-tab-routers.ts'

/**
 * Settles when the chat that the window opens on can be drawn in one go. Left to the screens, each would ask only once the one around
 * it stands, and the window would be laid out three times. It never fails: the screens ask again, and say what went wrong.
 */
export async function readAhead(): Promise<void> {
  const { selectedId, tabs } = getDefaultStore().get(appTabsAtom)
  const tab = tabs.find(({ id }) => id === selectedId)
  if (!tab || matchScreen(tab.pathname).kind !== 'chat') return
  await Promise.allSettled([chatAhead, Promise.try(() => ensureTabRouter(tab).load())])
}
