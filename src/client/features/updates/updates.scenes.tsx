/*
 * Sets up two scenes of the update interface, one with the live indicator and the About row, the
 * other with a fixed set of badges. The updater fixture is served first, then the components are
 * loaded, and both scenes draw inside the same providers. They share one query client, so cached
 * answers carry over between them.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import type { ReactNode } from 'react'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import type { BadgeState } from './badge-state.ts'
import { RELEASES, serveUpdater } from './updates.fixture.ts'

// Must run before the imports below. They are awaited calls because static imports would be
// evaluated ahead of this line. The hash is read once, so changing it takes effect only after a
// reload.
serveUpdater({ asksForPassword: location.hash === '#password', releases: () => RELEASES })
const { createQueryClient } = await import('../../common/base/rpc/query-client.ts')
const { SettingsRows, SettingsSection } = await import('../../common/settings/settings-section.tsx')
const { Toaster } = await import('../../kit/ui/toast/index.ts')
const { TooltipProvider } = await import('../../kit/ui/tooltip.tsx')
const { WindowContext } = await import('../../common/tabs/context.ts')
const { AboutRow } = await import('./about-row.tsx')
const { UpdateStatusBadge } = await import('./update-status-badge.tsx')
const { UpdateStatusIndicator } = await import('./update-status-indicator.tsx')

const client: QueryClient = createQueryClient()
/**
 * Collects each address passed to `openScreen`, in order and with repeats, readable from outside
 * the module as `globalThis.opened`.
 */
const opened: string[] = []
Object.assign(globalThis, { opened })
/**
 * Shadows the browser's `window` throughout this module, so globals have to be reached through
 * `globalThis`.
 */
const window = { openPage() {}, openPath() {}, openScreen: (href: string) => void opened.push(href) }

const Stage = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={client}>
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      <TooltipProvider>
        <WindowContext value={window}>
          <div className="h-screen bg-background text-sm text-foreground">{children}</div>
          <Toaster />
        </WindowContext>
      </TooltipProvider>
    </LucideProvider>
  </QueryClientProvider>
)

/** The end of the window's bar, and the row in Settings with the same information. */
export const Updates = () => (
  <Stage>
    <div className="flex h-10 items-center justify-end bg-shell px-2" data-part="corner">
      <UpdateStatusIndicator />
    </div>
    <div className="mx-auto max-w-150 p-6">
      <SettingsSection title="About">
        <SettingsRows>
          <AboutRow />
        </SettingsRows>
      </SettingsSection>
    </div>
  </Stage>
)

/**
 * Includes edge cases such as progress 130 and a download without a version. Entries must differ,
 * since their JSON serves as the React key.
 */
const STATES: BadgeState[] = [
  { type: 'checking' },
  { type: 'downloading', progress: 0 },
  { type: 'downloading', progress: 40 },
  { type: 'downloading', progress: 130 },
  { type: 'downloaded', version: '2.4.0' },
  { type: 'downloaded' },
  { type: 'installing' },
  { type: 'not-available' },
  { type: 'error', message: 'The disk is full.' },
  { type: 'cant-update' },
]
export const Pills = () => (
  <Stage>
    <div className="flex flex-wrap gap-3 bg-shell p-4">
      {STATES.map((state) => (
        <UpdateStatusBadge key={JSON.stringify(state)} state={state} />
      ))}
    </div>
  </Stage>
)
