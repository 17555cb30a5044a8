/*
 * Sets up a page in which the login dialog runs without a server. Scripted procedures answer the
 * RPC calls, the scene renders all shared dialogs and the toasts, and a few controls are put on
 * `globalThis` for the browser tests. The procedures are served before the dialogs are imported,
 * and that order is the reason for the dynamic imports.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { getDefaultStore } from 'jotai'
import { LucideProvider } from 'lucide-react'
import { loginModalAtom, openLogin } from '../../../common/modals/login-modal.ts'
import { AppZoomContext } from '../../../kit/hooks/use-app-zoom-style.ts'
import { ICON_CONTEXT_VALUE } from '../../../kit/tools/icon-context.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'
import { scriptedAccounts } from '../../../common/providers/connect-button/scripted-accounts.fixture.ts'

const accounts = scriptedAccounts()
/**
 * Makes a live query that sends one value and then stays open.
 */
const live = <Value,>(value: Value) =>
  os.handler(async function* () {
    yield value
    // A promise that never settles. Without it the stream would end right after its first value.
    await new Promise(() => {})
  })
serveInPage({
  ...accounts.procedures,
  gateway: { models: { live: { list: live({ connections: [], errors: [], models: [], routes: {}, signedOut: [], waiting: [] }) } } },
  preferences: { live: { defaultModelURI: live(null) } },
  providerConfig: {
    live: { disabled: live([]), list: live([]) },
    whyKeysAreNotSaved: os.handler(() => null),
  },
})
/**
 * Static imports would be evaluated before the call to `serveInPage` above.
 */
const { OstrelModals } = await import('../index.tsx')
const { Toaster } = await import('../../../kit/ui/toast/index.ts')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { heldByModal } = await import('../../../common/tabs/held-by-modal.ts')

/** How often each caller was told that it got what it asked for. */
const completed: string[] = []
/**
 * Records the caller's name when its request is completed, so a name that appears twice was told
 * twice.
 */
const open = (name: string, props?: Parameters<typeof openLogin>[0]) => openLogin(props, () => void completed.push(name))
/**
 * The scene has no jotai provider, so its components use the default store, and setting the atom
 * there reaches them.
 */
const close = () => getDefaultStore().set(loginModalAtom, null)
// The tests call these by name from outside the page.
Object.assign(globalThis, { accounts, close, completed, open, pressBack: () => heldByModal('back') })

const client = new QueryClient()
/**
 * Returns a component for a given zoom, which reaches the dialogs through the context. 1 is the
 * normal size, and 1.5 is 150%.
 */
const scene = (zoom = 1) =>
  function Scene() {
    return (
      <QueryClientProvider client={client}>
        <LucideProvider {...ICON_CONTEXT_VALUE}>
          <AppZoomContext value={zoom}>
            <TooltipProvider>
              <div className="h-screen bg-background text-sm text-foreground" />
              <OstrelModals />
              <Toaster />
            </TooltipProvider>
          </AppZoomContext>
        </LucideProvider>
      </QueryClientProvider>
    )
  }
export const Closed = scene()
export const Zoomed = scene(1.5)
