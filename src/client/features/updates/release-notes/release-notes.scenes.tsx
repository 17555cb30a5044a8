/*
 * Shows the release notes page in scenes that talk to a scripted updater instead of a real one.
 * `serveUpdater` has to run before the components are loaded, hence the dynamic imports below it.
 * The scenes share one query client and one `service` switch.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import { useState } from 'react'
import { ICON_CONTEXT_VALUE } from '../../../kit/tools/icon-context.ts'
import { RELEASES, serveUpdater } from '../updates.fixture.ts'

/**
 * Global, so that a test can change it from outside the page's modules. The server reads it on
 * each request for the list.
 */
const service = { isAway: false }
Object.assign(globalThis, { service })
serveUpdater({ isAway: () => service.isAway, mediaLocation: 'https://media.example/whats-new/', releases: () => RELEASES })
const { createQueryClient } = await import('../../../common/base/rpc/query-client.ts')
const { ReleaseNotes } = await import('../../../screens/routes/release-notes-route.tsx')
const { Toaster } = await import('../../../kit/ui/toast/index.ts')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')

const client = createQueryClient()
const Stage = ({ since }: { since?: string }) => (
  <QueryClientProvider client={client}>
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      <TooltipProvider>
        <div className="h-screen text-sm text-foreground">
          <ReleaseNotes since={since} />
        </div>
        <Toaster />
      </TooltipProvider>
    </LucideProvider>
  </QueryClientProvider>
)

export const Page = () => <Stage />
export const AfterUpdate = () => <Stage since="2.0.0" />
export function Away() {
  // The initializer runs in the first render, before `Stage` mounts and asks for the list. Later
  // renders skip it, so a test can set the switch back.
  useState(() => (service.isAway = true))
  return <Stage />
}
