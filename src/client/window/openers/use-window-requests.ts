import { useWindowCommand } from '../../common/base/rpc/command-stream.ts'
import { useAppTabs } from '../../common/tabs/app-tabs/use-app-tabs.ts'
import type { Openers } from '../../common/tabs/openers/openers.ts'
import { useWindowTabActions } from '../../common/tabs/window-tabs/use-window-tabs.ts'
import { showPage } from './show-page.ts'

/** Shows what the main process asks for: what links, files and further launches of the app open, in order, and pages that are open already. */
export function useWindowRequests(openers: Openers): void {
  const appTabs = useAppTabs()
  const windowTabs = useWindowTabActions()
  useWindowCommand('showPage', ({ id }) => showPage(id, { appTabs, openers, windowTabs }))
  useWindowCommand('asks', async ({ asks }) => (await import('./show-requests.ts')).showRequests(asks, openers, appTabs))
}
