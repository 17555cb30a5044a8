/*
 * Mounts the settings modal on a chosen tab against a scripted server that runs in the page, so
 * that browser tests can use the real UI without a main process. The scripted accounts and the
 * list of disabled providers are also put on globalThis, where tests reach them. The server must
 * be in place before the UI modules load, which fixes the order of the statements here.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { getDefaultStore } from 'jotai'
import { LucideProvider } from 'lucide-react'
import { settingsModalAtom } from '../../../../common/modals/settings-modal.ts'
import { AppZoomContext } from '../../../../kit/hooks/use-app-zoom-style.ts'
import { ICON_CONTEXT_VALUE } from '../../../../kit/tools/icon-context.ts'
import type { SettingsTab } from '../../../../common/settings/settings-tabs.ts'
import { serveInPage } from '../../../../common/base/rpc/scripted-rpc.fixture.ts'
import { scriptedAccounts } from '../../../../common/providers/connect-button/scripted-accounts.fixture.ts'

const accounts = scriptedAccounts()
const disabled: string[] = []
/**
 * Yields one value and then waits forever, so the subscription stays open as it would for a value
 * that doesn't change.
 */
const live = <Value,>(value: Value) =>
  os.handler(async function* () {
    yield value
    await new Promise(() => {})
  })
serveInPage({
  ...accounts.procedures,
  gateway: { models: { live: { list: live({ connections: [], errors: [], models: [], routes: {}, signedOut: [], waiting: [] }) } } },
  preferences: { live: { defaultModelURI: live(null) } },
  providerConfig: {
    live: { disabled: live(disabled), list: live([{ id: 'one', type: 'anthropic', displayName: 'Work' }]) },
    whyKeysAreNotSaved: os.handler(() => null),
  },
  utils: { events: { windowFocusChanged: live({ changes: 0 }) } },
})
/**
 * Static imports would run before serveInPage. Importing here lets these modules find the scripted
 * server when they load.
 */
const { OstrelModals } = await import('../../../../window/modals/index.tsx')
const { Toaster } = await import('../../../../kit/ui/toast/index.ts')
const { TooltipProvider } = await import('../../../../kit/ui/tooltip.tsx')
const { SignedInUser } = await import('../../../../window/rail/signed-in-user.tsx')

Object.assign(globalThis, { accounts, disabled })
const client = new QueryClient()
/**
 * Makes a scene component for a tab. The zoom reaches the UI through context, so 1.5 tests the
 * layout of a zoomed app without zooming the browser.
 */
const settings = (tab: SettingsTab, zoom = 1) =>
  function Scene() {
    // Set during render, ahead of the modals below, so that their first render already has the
    // page open.
    getDefaultStore().set(settingsModalAtom, { kind: 'page', tab })
    return (
      <QueryClientProvider client={client}>
        <LucideProvider {...ICON_CONTEXT_VALUE}>
          <AppZoomContext value={zoom}>
            <TooltipProvider>
              <SignedInUser>
                <div className="h-screen bg-background text-sm text-foreground" />
                <OstrelModals />
                <Toaster />
              </SignedInUser>
            </TooltipProvider>
          </AppZoomContext>
        </LucideProvider>
      </QueryClientProvider>
    )
  }
export const Providers = settings('Providers')
export const ZoomedProviders = settings('Providers', 1.5)
export const Account = settings('Account')
