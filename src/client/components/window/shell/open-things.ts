import { useMemo } from 'react'
import { commandKeyHeld } from '../../../../shared/os-conventions.ts'
import type { AppRouter } from '../../../router/create-router.ts'
import { rpcClient } from '../../../rpc/client.ts'
import type { GesturesFor, OpenEvent, OpenTarget } from '../../links/open-gestures.ts'
import { toast } from '../../ui/toast/index.ts'
import type { WindowContextValue } from '../context.ts'
import { MIDDLE_BUTTON } from '../app-rail.tsx'

/** How this window opens pages, screens and files: screens in the tab that is up, all else in the computer's own apps. */
export function useOpenThings(router: AppRouter): { window: WindowContextValue; gesturesFor: GesturesFor } {
  return useMemo(() => {
    const window: WindowContextValue = {
      openScreen: (href) => void router.navigate({ href }),
      openPage: (url) =>
        void rpcClient.utils.openExternalLink.call({ url }).catch((cause: unknown) => toast.error('Couldn’t open this page', { cause })),
      openPath: (filepath) =>
        void rpcClient.utils.openPath.call({ filepath }).catch((cause: unknown) => toast.error('Couldn’t open this file', { cause })),
    }
    const open = (target: OpenTarget, event: OpenEvent, isMiddle: boolean) => {
      event.preventDefault()
      const options = { newTab: isMiddle || commandKeyHeld(event) }
      if (target.kind === 'page') window.openPage(target.url, options)
      else if (target.kind === 'screen') window.openScreen(target.href, options)
      else window.openPath(target.path, options)
    }
    const gesturesFor: GesturesFor = (target) => ({
      onClick: (event) => open(target, event, false),
      onAuxClick: (event) => event.button === MIDDLE_BUTTON && open(target, event, true),
      onContextMenu() {},
    })
    return { window, gesturesFor }
  }, [router])
}
