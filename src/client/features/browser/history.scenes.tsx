import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import type { HistoryPage } from '../../../shared/browser/history.ts'
import { openClearBrowsingData } from '../../common/modals/clear-browsing-data-modal.ts'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'
import { WindowContext } from '../../common/tabs/context.ts'

const HOUR_MS = 60 * 60_000
const now = Date.now()
const pages: HistoryPage[] = [
  { url: 'https://rail.test/times?from=Bern&to=Chur', title: 'Trains from Bern to Chur', visitedAt: now - HOUR_MS / 6 },
  {
    url: 'https://choir.test/tour/a%20long%20way/to/the/lake/and/back/over/the/hills',
    title: 'Everything that the choir needs to know about its tour to the lake in the summer after next',
    visitedAt: now - 3 * HOUR_MS,
  },
  { url: 'https://untitled.test/a%20page/?q=1', visitedAt: now - 100 * HOUR_MS },
]

const calls: unknown[] = []
let refuses = false
const noted = (name: string, answer?: (input: unknown) => unknown) =>
  os.handler(({ input }) => {
    calls.push([name, input])
    if (refuses) throw new Error('no')
    return answer?.(input) ?? null
  })
const live = <Value,>(value: Value) =>
  os.handler(async function* () {
    yield value
    await new Promise(() => {})
  })
serveInPage({
  browsingData: {
    amounts: os.handler(() => ({ cookieSites: ['rail.test', 'choir.test'], cacheBytes: 48_000_000 })),
    clear: noted('browsingData.clear'),
  },
  history: {
    live: { recent: live(pages) },
    clear: noted('history.clear', () => ({ removed: 3 })),
    remove: noted('history.remove'),
    summary: os.handler(({ input }) =>
      (input as { since?: number }).since === undefined
        ? { count: 1240, hosts: ['rail.test', 'choir.test'] }
        : { count: 1, hosts: ['rail.test'] },
    ),
  },
})
const { OstrelModals } = await import('../../window/modals/index.tsx')
const { Button } = await import('../../kit/ui/button.tsx')
const { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } = await import('../../kit/ui/dropdown-menu.tsx')
const { Toaster } = await import('../../kit/ui/toast/index.ts')
const { TooltipProvider } = await import('../../kit/ui/tooltip.tsx')
const { BrowserHistoryMenu } = await import('./history-menu.tsx')
const { VisitedPageRows } = await import('./visited-rows.tsx')

const client = new QueryClient()
const note = (name: string) => (address: string, options?: object) => void calls.push([name, address, ...(options ? [options] : [])])
const window = { openPage: note('openPage'), openPath: note('openPath'), openScreen: note('openScreen') }
Object.assign(globalThis, { calls, refuse: (does: boolean) => (refuses = does) })

/** Visited pages, the menu that returns to them, and the dialog that deletes them. */
export const VisitedPages = () => (
  <QueryClientProvider client={client}>
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      <TooltipProvider>
        <WindowContext value={window}>
          <div className="grid h-screen content-start gap-6 bg-background p-8 text-sm text-foreground">
            <div className="w-140">
              <VisitedPageRows label="Recent pages" onOpen={note('open')} pages={pages} />
            </div>
            <div className="flex gap-2">
              <DropdownMenu>
                <DropdownMenuTrigger asChild>
                  <Button>Page menu</Button>
                </DropdownMenuTrigger>
                <DropdownMenuContent className="min-w-56">
                  <BrowserHistoryMenu onOpen={note('open')} />
                </DropdownMenuContent>
              </DropdownMenu>
              <Button onClick={openClearBrowsingData}>Clear</Button>
            </div>
          </div>
          <OstrelModals />
          <Toaster />
        </WindowContext>
      </TooltipProvider>
    </LucideProvider>
  </QueryClientProvider>
)
