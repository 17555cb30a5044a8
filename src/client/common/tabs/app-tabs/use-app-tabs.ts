import { useAtomValue, useStore } from 'jotai'
import { useMemo } from 'react'
import { rpcClient } from '../../base/rpc/client.ts'
import { toast } from '../../../kit/ui/toast/index.ts'
import { appTabsAtom } from './app-tabs-atom.ts'
import { createAppTabs, type AppTabs, type StripServices } from './app-tabs.ts'

const services: StripServices = {
  openWindow: (hrefs) =>
    void rpcClient.window.openNew
      .call({ hrefs: Array.from(hrefs) })
      .catch((cause: unknown) => toast.error('Couldn’t open a new window', { cause })),
  // If the request fails, the window reopens a tab of its own.
  reopenClosedWindow: (after) => rpcClient.window.reopenClosed.call(after === undefined ? undefined : { after }).catch(() => false),
}

/** The strip's actions. The object never changes while the window is open. */
export function useStripActions(): AppTabs {
  const store = useStore()
  return useMemo(() => createAppTabs(store, services), [store])
}

/** The strip's tabs and actions, for the window's bar and rail. */
export function useAppTabs() {
  const actions = useStripActions()
  const model = useAtomValue(appTabsAtom)
  return useMemo(() => ({ ...actions, model }), [actions, model])
}
