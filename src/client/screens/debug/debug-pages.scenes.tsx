/*
 * Draws single debug pages for the browser tests, with the providers that they need but without
 * the app's frame. `Page` keeps the search in its own state in place of a real address, and the
 * exports differ in the page and the search they start with. `Any` instead draws whatever page a
 * test asks for through the window, inside a router that lives in memory.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { createMemoryHistory, createRootRoute, createRouter, RouterProvider } from '@tanstack/react-router'
import { LucideProvider } from 'lucide-react'
import { useState } from 'react'
import { FileSystemIconSpriteSheet } from '../../common/file-visuals/sprite-sheet.tsx'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'
import { DebugAddressContext, type DebugSearch } from './debug-address.ts'
import type { DebugPageAddress } from '../../common/screen-names/page-labels.ts'
import { DEBUG_SCREENS } from './page-screens.tsx'

// The debug pages, without the app around them.

serveInPage({})
/**
 * A static import would be evaluated before serveInPage runs, so these two are awaited after it.
 */
const { Toaster } = await import('../../kit/ui/toast/index.ts')
const { TooltipProvider } = await import('../../kit/ui/tooltip.tsx')

function Page({ at, start = {} }: { at: DebugPageAddress; start?: DebugSearch }) {
  // The initializer keeps one client for the life of the page, where a plain call would make
  // another at each render.
  const [client] = useState(() => new QueryClient())
  // `start` counts only at the first render. Later, `go` replaces the whole search and ignores its
  // target, so the page itself never changes.
  const [search, setSearch] = useState(start)
  const Screen = DEBUG_SCREENS[at]
  return (
    <QueryClientProvider client={client}>
      <LucideProvider {...ICON_CONTEXT_VALUE}>
        <TooltipProvider>
          <FileSystemIconSpriteSheet />
          <DebugAddressContext value={{ pathname: at, search, go: (_to, next = {}) => setSearch(next) }}>
            <main className="h-screen bg-background text-foreground">
              <Screen />
            </main>
          </DebugAddressContext>
          <Toaster />
        </TooltipProvider>
      </LucideProvider>
    </QueryClientProvider>
  )
}

export const Controls = () => <Page at="/debug/components/controls" />
export const FileIcons = () => <Page at="/debug/components/icons" start={{ tab: 'files' }} />
export const Toasts = () => <Page at="/debug/notices" start={{ state: 'long-work' }} />
export const Questions = () => <Page at="/debug/question" start={{ state: 'picked-with-note' }} />

/** The page and tab that the test requests, inside a tab's router. */
function Asked() {
  const [{ at, tab }, show] = useState<{ at: DebugPageAddress; tab?: string }>({ at: '/debug/components/elevation' })
  Object.assign(window, { show })
  // The key mounts a new Page for each request. Without it, a request for another tab of the same
  // page would keep the old search, as `start` is read only once.
  return <Page at={at} key={`${at} ${tab}`} start={{ ...(tab && { tab }) }} />
}
const router = createRouter({ history: createMemoryHistory(), routeTree: createRootRoute({ component: Asked }) })
export const Any = () => <RouterProvider router={router as never} />
