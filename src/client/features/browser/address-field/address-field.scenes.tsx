/*
 * Renders the address field in three settings above the browser's start page, with a scripted
 * server in place of the real one. Server handlers made with noted and callbacks made with note
 * write to the same calls array, so a test can read requests and navigation in the order in which
 * they happened. The handlers are installed before the components are imported, and the bookmarks
 * are put in the store before the first render.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { getDefaultStore } from 'jotai'
import { LucideProvider } from 'lucide-react'
import { useState } from 'react'
import { ICON_CONTEXT_VALUE } from '../../../kit/tools/icon-context.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'
import { WindowContext } from '../../../common/tabs/context.ts'
import type { TabLocation } from '../../../common/tabs/tab-surface.ts'

const MINUTE_MS = 60_000
const now = Date.now()
/**
 * Newest first. The start page gets the first two as recent and the third as frequent, while
 * completions draw on all three.
 */
const pages = [
  { url: 'https://rail.test/times?from=Bern', title: 'Trains from Bern', visitedAt: now - MINUTE_MS },
  { url: 'https://choir.test/tour', title: 'Tour of the choir', visitedAt: now - 2 * MINUTE_MS },
  { url: 'https://choir.test/', title: 'The choir', visitedAt: now - 3 * MINUTE_MS },
]

const calls: unknown[] = []
/**
 * Records the request before it answers. Without an answer function, or when that returns
 * undefined, the reply is null.
 */
const noted = (name: string, answer?: (input: unknown) => unknown) =>
  os.handler(({ input }) => {
    calls.push([name, input])
    return answer?.(input) ?? null
  })
const live = (value: unknown) =>
  os.handler(async function* () {
    yield value
    // Never resolves, so the stream stays open after its single value, as a live query expects,
    // instead of ending.
    await new Promise(() => {})
  })
const folder = (path: string, name: string) => ({ kind: 'folder', name, path: `${path}/${name}`, createdAt: now, modifiedAt: now })
serveInPage({
  browser: {
    searchSuggestions: noted('suggestions', (input) => {
      const { words } = input as { words: string }
      // For “cho” this gives “cho”, “cho near me” and “cho today”.
      return [words, `${words} near me`, `${words} today`]
    }),
  },
  history: {
    live: { completions: live(pages), recent: live(pages), startPages: live({ frequent: pages.slice(2), recent: pages.slice(0, 2) }) },
    noteTypedPage: noted('typed'),
    remove: noted('remove'),
    setFrequentHidden: noted('hidden'),
  },
  workspace: {
    computer: {
      live: {
        list: os.handler(async function* ({ input }) {
          // The entries are built under whichever path was asked for, so every folder appears to
          // exist here and to hold the same three. Whether a typed path exists is decided by
          // locate alone.
          const { path } = input as { path: string }
          const entries = [
            folder(path, 'Tour 2027'),
            folder(path, 'Letters'),
            { kind: 'file', name: 'tour plan.md', path: `${path}/tour plan.md` },
          ]
          yield { kind: 'snapshot', folder: { kind: 'listing', path, display: path, entries, total: 3, truncated: false } }
          await new Promise(() => {})
        }),
      },
      locate: noted('locate', (input) => {
        const { typed } = input as { typed: string }
        // Tested before the ending, so a path with “gone” in it is missing even if it ends in .md.
        // “/srv/gone/t” is missing, “/srv/choir/tour plan.md” is a file, and other paths count as
        // folders.
        if (typed.includes('gone')) return { kind: 'missing', path: typed, nearest: '/srv/choir' }
        return { kind: typed.endsWith('.md') ? 'file' : 'folder', path: typed }
      }),
    },
  },
})
/**
 * Static imports would be evaluated before serveInPage runs, so the components are loaded
 * dynamically from here on.
 */
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { Toaster } = await import('../../../kit/ui/toast/index.ts')
const { LocationTrail } = await import('../../../window/location-row/location-trail.tsx')
const { WebStart } = await import('../start-page/web-start.tsx')
const { Omnibar } = await import('./omnibar.tsx')
const { PageAddress } = await import('./page-address.tsx')

const { applyBookmarkOpsAtom } = await import('../../../common/links/bookmarks/store.ts')

/**
 * The second has no title, so its tile has to fall back to the host. It shares order 1 with the
 * third, and the browser test expects it to come first.
 */
const bookmarks = [
  { id: 'a', order: 0, title: 'Choir', url: 'https://choir.test/' },
  { id: 'b', order: 1, title: '', url: 'https://rail.test/' },
  { id: 'c', order: 1, title: 'Map', url: 'https://map.test/' },
]
// The scene has no jotai Provider, so its components read the default store, which is filled here.
void getDefaultStore().set(
  applyBookmarkOpsAtom,
  bookmarks.map((bookmark) => ({ type: 'add', bookmark })),
)
const client = new QueryClient()
/**
 * Options are recorded only if given: a visit leaves two items, and openScreen with options leaves
 * three. The tests compare these lists exactly.
 */
const note = (name: string) => (address: string, options?: object) => void calls.push([name, address, ...(options ? [options] : [])])
const window = { openPage: note('openPage'), openPath: note('openPath'), openScreen: note('openScreen') }
// Shares the array itself, not a copy, so emptying it from a test also empties it for the
// handlers.
Object.assign(globalThis, { calls })

const FOLDER = { kind: 'folder', path: '/srv/choir/music' } satisfies TabLocation

/** The address field for a folder, a page and a new tab, and the browser's start page. */
export function AddressFields() {
  // Only the page row follows its navigation. The folder and new tab rows keep their location
  // whatever is opened from them.
  const [url, setUrl] = useState('https://rail.test/times?from=Bern')
  return (
    <QueryClientProvider client={client}>
      <LucideProvider {...ICON_CONTEXT_VALUE}>
        <TooltipProvider>
          <WindowContext value={window}>
            <div className="grid h-screen grid-rows-[auto_auto_auto_1fr] gap-2 bg-background text-sm text-foreground">
              <div className="flex border-b border-border p-1.5" data-tab="folder">
                <Omnibar location={FOLDER} onSite={note('site')} onVisit={note('visit')} root="/srv/choir">
                  <LocationTrail location={FOLDER} onVisit={note('visit')} />
                </Omnibar>
              </div>
              <div className="flex border-b border-border p-1.5" data-tab="page">
                <Omnibar
                  className="bg-secondary"
                  location={{ kind: 'page', url }}
                  onSite={(next) => {
                    // Records the call and then moves the row to the new address, which lets a
                    // test see the search page's address appear in it.
                    note('site')(next)
                    setUrl(next)
                  }}
                  onTypedPath={note('path')}
                >
                  <PageAddress url={url} />
                </Omnibar>
              </div>
              <div className="flex border-b border-border p-1.5" data-tab="new">
                <Omnibar location={{ kind: 'newTab' }} onSite={note('site')} onVisit={note('visit')} />
              </div>
              <WebStart onOpenPage={note('open')} onOpenRecent={note('open')} />
            </div>
            <Toaster />
          </WindowContext>
        </TooltipProvider>
      </LucideProvider>
    </QueryClientProvider>
  )
}
