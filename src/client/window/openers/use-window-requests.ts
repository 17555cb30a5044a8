import { useWindowCommand } from '../../common/base/rpc/command-stream.ts'
import { useAppTabs } from '../../common/tabs/app-tabs/use-app-tabs.ts'
import type { Openers } from '../../common/tabs/openers/openers.ts'

/** Opens what links, files and further launches of the app ask this window to show, in order. */
export function useWindowRequests(openers: Openers): void {
  const appTabs = useAppTabs()
  useWindowCommand('asks', async ({ asks }) => (await import('./show-requests.ts')).showRequests(asks, openers, appTabs))
}
