/*
 * Small stand-alone scenes for browser tests of tabs, each drawing just enough to run the real
 * hooks and stores. The module first serves a scripted list of other windows, then loads the app's
 * code, provides the routes and fills the strip's atom, so all of this is done before a scene
 * renders. Scenes assign functions to `window` while they render, and tests call them from
 * outside.
 */
import { os } from '@orpc/server'
import { RouterProvider } from '@tanstack/react-router'
import { getDefaultStore, useAtomValue } from 'jotai'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'

/**
 * `tell` does nothing until the stream waits for the first time. From then on it ends the current
 * wait.
 */
const others = { list: [] as { id: string }[], tell: () => {} }
serveInPage({
  window: {
    live: {
      others: os.handler(async function* () {
        // Each pass sends the whole list, then sleeps until `tell` is called.
        for (;;) {
          yield others.list
          await new Promise<void>((resolve) => (others.tell = resolve))
        }
      }),
    },
  },
})
/**
 * Imported dynamically from here on, because static imports would be evaluated before
 * `serveInPage` is called.
 */
const { sharedQueryClient } = await import('../../common/base/rpc/query-client.ts')
const { QueryClientProvider, useQuery } = await import('@tanstack/react-query')
const { DrawnByWindowProvider } = await import('../../common/tabs/drawn-by-window.ts')
const { appTabsAtom } = await import('../../common/tabs/app-tabs/app-tabs-atom.ts')
const { getTabRouter, getTabRouters } = await import('../../common/tabs/app-tabs/strip-routers.ts')
const { useStripActions } = await import('../../common/tabs/app-tabs/use-app-tabs.ts')
const { windowTabsAtom } = await import('../../common/tabs/window-tabs/window-tabs-atom.ts')
const { useWindowTabActions } = await import('../../common/tabs/window-tabs/use-window-tabs.ts')
const { followMoved } = await import('../../common/files/moved/follow-moved.ts')
const { getGroupTabRouter, groupTabRouterIds } = await import('../../common/tabs/routers/group-routers.ts')
const { TabScreens } = await import('./tab-screens.tsx')
const { captureTabView, restoreTabView } = await import('../../common/tabs/places/tab-view.ts')
const { useWindowGroupRouters } = await import('./use-group-tab-routers.ts')
const { useRefetchOnWindowSwitch } = await import('./use-refetch-on-window-switch.ts')
const { useTabRouters } = await import('./use-tab-routers.ts')

const { provideRoutes } = await import('../../common/tabs/routers/create-router.ts')
provideRoutes((await import('../../screens/route-tree.tsx')).routeTree)

/**
 * The hooks use this same store, since no scene has a jotai provider. What is set here is what
 * they read.
 */
const store = getDefaultStore()

/** A strip restored at launch. The first tab is at the beginning of its history. */
store.set(appTabsAtom, {
  tabs: [
    { id: 'a', pathname: '/apps', history: { entries: ['/apps', '/activity', '/files'], index: 0 } },
    { id: 'b', pathname: '/activity' },
    { id: 'c', pathname: '/chats/2026-10-14-plans-x1' },
  ],
  selectedId: 'a',
  recentlyClosed: [],
})

/** Replaces the screens themselves, which would need a whole window. */
const Nothing = () => null
const drawn = { Tab: Nothing, NewTab: Nothing }

export function Strip() {
  const { selectedId, tabs } = useAtomValue(appTabsAtom)
  const routers = useTabRouters(tabs)
  const actions = useStripActions()
  // `model` and `ids` read the current state when called, so a test doesn't depend on when this
  // last rendered.
  Object.assign(window, { actions, getTabRouter, ids: () => Array.from(getTabRouters().keys()), model: () => store.get(appTabsAtom) })
  return (
    <QueryClientProvider client={sharedQueryClient}>
      {tabs.map(({ id }) => (
        <button key={id} onClick={() => actions.select(id)} type="button">
          {id}
        </button>
      ))}
      <div style={{ height: 400 }}>
        <TabScreens routers={routers} selectedId={selectedId} tabs={tabs}>
          {(router) => (
            <div className="size-full overflow-auto" data-list>
              <input aria-label="Words" />
              <DrawnByWindowProvider value={drawn}>
                <RouterProvider router={router} />
              </DrawnByWindowProvider>
              <div style={{ height: 3000 }} />
            </div>
          )}
        </TabScreens>
      </div>
    </QueryClientProvider>
  )
}

/**
 * The same id as in the address of strip tab `c`, which makes this chat's group one that gets
 * routers.
 */
const CHAT = '2026-10-14-plans-x1'

export function Groups() {
  useWindowGroupRouters()
  const windowTabs = useWindowTabActions()
  const { tabs } = useAtomValue(windowTabsAtom)
  Object.assign(window, { CHAT, followMoved, getGroupTabRouter, ids: groupTabRouterIds, windowTabs })
  // With a single tab the output is exactly its address, and with none it is empty.
  return <output>{tabs.map((tab) => (tab.kind === 'screen' ? tab.href : tab.url)).join(' ')}</output>
}

function openOthers(list: { id: string }[]) {
  // Set before `tell`, because the woken stream sends whatever the list holds then.
  others.list = list
  others.tell()
}

/**
 * Counts runs of the query: 1 after the first load, and more only after a reload.
 */
let reads = 0
function Reads() {
  useRefetchOnWindowSwitch()
  const { data } = useQuery({ queryKey: ['reads'], queryFn: () => ++reads })
  Object.assign(window, { openOthers })
  return <output>{data}</output>
}
export const Switching = () => (
  <QueryClientProvider client={sharedQueryClient}>
    <Reads />
  </QueryClientProvider>
)

/** The same tab in two windows. The second window's list fills late. */
export function Views() {
  // Both sections have the same structure, so a path of child indexes from one also fits the
  // other: the field is at 0, 0 in each. With 100 rows the list can scroll to 900, with one it
  // can't.
  const list = (rows: number) => (
    <div className="h-40 overflow-auto">
      <input />
      {Array.from({ length: rows }, (_, row) => (
        <p key={row}>{row}</p>
      ))}
    </div>
  )
  Object.assign(window, { captureTabView, restoreTabView })
  return (
    <>
      <section id="from">{list(100)}</section>
      <section id="to">{list(1)}</section>
    </>
  )
}
