/*
 * Draws one routed screen with the page menu beside it, both inside the same zoom root and under
 * the same icon settings. The router reads through the shared query client.
 */
import { RouterProvider } from '@tanstack/react-router'
import { LucideProvider } from 'lucide-react'
import { useState } from 'react'
import { ICON_CONTEXT_VALUE } from '../kit/tools/icon-context.ts'
import { createRouter } from '../common/tabs/routers/create-router.ts'
import { sharedQueryClient } from '../common/base/rpc/query-client.ts'
import { WindowZoomRoot } from './frame/window-zoom-root.tsx'
import { PageMenu } from './shell/page-menu.tsx'
import { WindowProviders } from './window-providers.tsx'

/** Any window except an app window. It shows a single screen, at the page's address. */
export function App() {
  // Created in a state initializer, so that later renders keep this router and its place.
  const [{ router }] = useState(() => createRouter({ queryClient: sharedQueryClient }))
  return (
    <WindowProviders>
      <LucideProvider {...ICON_CONTEXT_VALUE}>
        <WindowZoomRoot>
          <RouterProvider router={router} />
          <PageMenu />
        </WindowZoomRoot>
      </LucideProvider>
    </WindowProviders>
  )
}
