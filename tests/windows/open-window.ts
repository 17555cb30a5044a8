/**
 * Windows without a browser, for tests of the main process together with its windows: the page's real `api` and stores, with desktop
 * windows in memory.
 *
 *     const windows = createTestWindows()
 *     const bridge = createWindowBridge({ appWindowIdOf: windows.appWindowIdOf, … })
 *     bridge.attach(windows.desktop)
 *     const one = await windows.open(bridge, 'app')
 */
import { createMemoryDesktop, type MemoryWindow } from '@tesselwick/desktop/memory/memory-desktop.ts'
import { createStore } from 'jotai'
import { createApi, type PageServices } from '../../bridge/create-api.ts'
import type { LinkPort } from '../../bridge/main-link.ts'
import type { WindowBridge } from '../../main/app/window-bridge/window-bridge.ts'
import { createKeptState } from '../../src/client/common/base/kept-state.ts'
import { createOpMirror } from '../../src/client/common/base/op-mirror.ts'
import { applyBookmarkOps, type BookmarkOp, type BookmarksSnapshot } from '../../src/shared/bookmarks.ts'
import type { Api } from '../../src/shared/bridge.ts'
import { applyDraftOps, type DraftOp, type DraftsSnapshot } from '../../src/shared/drafts.ts'

export type TestWindow = Awaited<ReturnType<ReturnType<typeof createTestWindows>['open']>>

export function createTestWindows() {
  const desktop = createMemoryDesktop()
  const ids = new Map<string, string>()
  return {
    desktop,
    appWindowIdOf: ({ id }: { id: string }) => ids.get(id),
    /** Opens a window with the id under which its state is kept. An older `state` simulates a page that was slow to load. */
    async open(bridge: WindowBridge, id: string, state = bridge.stateFor(id)) {
      const bootValues = { windowType: 'app', homeDir: '/home/me', windowState: state }
      const window = await desktop.windows.open({ bootValues })
      ids.set(window.id, id)
      const load = async (isReload: boolean) => startPage(await startApi(window, { isReload }))
      return {
        ...(await load(false)),
        window,
        async reload() {
          await window.reload()
          return load(true)
        },
      }
    },
  }
}

/** Creates the page's `api` in a window that is already open. */
export async function startApi(window: MemoryWindow, { isReload = false, keys }: Partial<PageServices> = {}): Promise<Api> {
  return createApi({
    boot: await window.page.boot(),
    isReload,
    openPort: (name) => (window.isOpen() ? window.page.openPort(name) : CLOSED),
    askSync: (name, value) => window.page.askSync(name, value),
    pathOfFile: async () => undefined,
    keys,
  })
}

let lastClient = 0

function startPage(api: Api) {
  const client = `client-${++lastClient}`
  const store = createStore()
  const drafts = createOpMirror(
    api.drafts,
    (snapshot: DraftsSnapshot, ops: readonly DraftOp[]) => applyDraftOps(snapshot.drafts, ops),
    client,
  )
  const bookmarks = createOpMirror(
    api.bookmarks,
    (snapshot: BookmarksSnapshot, ops: readonly BookmarkOp[]) => applyBookmarkOps(snapshot.bookmarks, ops),
    client,
  )
  // Subscribes like the window's interface, which shows both.
  for (const { shownAtom } of [drafts, bookmarks]) store.sub(shownAtom as typeof drafts.shownAtom, () => {})
  return {
    api,
    store,
    kept: createKeptState(api.keptState),
    drafts: () => store.get(drafts.shownAtom),
    changeDrafts: (...ops: DraftOp[]) => store.set(drafts.applyOpsAtom, ops),
    bookmarks: () => store.get(bookmarks.shownAtom),
    changeBookmarks: (...ops: BookmarkOp[]) => store.set(bookmarks.applyOpsAtom, ops),
  }
}

const CLOSED: LinkPort = { readyState: 3, send() {}, close() {}, addEventListener() {} }

/** Waits until everything sent between the windows and the main process has arrived. */
export const settled = () => new Promise((resolve) => setTimeout(resolve, 20))
