/*
 * Draws the real files page in a browser, with a scripted RPC server in the same page. Most
 * handlers pass their call to `window.callMain`, which the test answers, while preferences and the
 * paste command are answered here. The server and `api` are set up first and the app's modules are
 * imported after them, so modules that read either while loading find it. A test then calls
 * `filesPage.begin`, which gives `Page` a router and so draws the screen, and reads from `told`
 * what the page asked of the window.
 */
import { ORPCError, os } from '@orpc/server'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

/** The test itself acts as the main process of these scenes, with real files. */
type Answer = { value: unknown } | { error: { code: string; data: unknown; defined: boolean; message: string } }
declare global {
  interface Window {
    /**
     * A failure arrives as an `error` value, not as a rejection, and `inMain` turns it back into a
     * thrown error.
     */
    callMain: (name: string, input: unknown) => Promise<Answer>
    filesPage: {
      /** Draws the page for the home folder that the test has created. */
      begin: (home: string, address?: string) => void
      /**
       * Goes back in the history of the latest `begin`. Does nothing before the first one.
       */
      back: () => void
      /** What the page asked the window to do. */
      told: string[]
    }
  }
}

const inMain = async (name: string, input: unknown) => {
  const answer = await window.callMain(name, input)
  // This looks for the key, not its content, so a call that answers null or undefined still counts
  // as a success.
  if ('value' in answer) return answer.value
  const { code, ...error } = answer.error
  throw new ORPCError(code, error)
}
/** The window only shows the main process's own message for errors that are declared here. */
const main = os.errors({ CANNOT_PLACE: {}, CANNOT_UNDO: {}, FILE_SYSTEM_ERROR: {}, NOT_FOUND: {}, NOTHING_TO_UNDO: {}, PROTECTED: {} })
/**
 * For calls with one answer. The name sent to the test is given in full, since it needn't match
 * the handler's place in the router.
 */
const asks = (name: string) => main.handler(({ input }) => inMain(name, input))
/**
 * Turns a stream of the test into a generator by asking for one event at a time. The next event is
 * requested only once the reader wants it, so a slow reader holds the stream back.
 */
const follows = (name: string) =>
  main.handler(async function* ({ input, signal }) {
    // What `open` returns identifies the stream in the later `next` and `close` calls.
    const stream = await inMain('open', { input, name })
    // An abort can come while `next` is still waiting, so the close is sent from here and not from
    // the loop.
    signal?.addEventListener('abort', () => void inMain('close', stream))
    for (;;) {
      const event = (await inMain('next', stream)) as { done: boolean; value: unknown }
      // Checked after the wait, so an event that arrives after an abort is dropped.
      if (event.done || signal?.aborted) return
      yield event.value
    }
  })
/**
 * Each name serves twice: `trash` becomes the handler `files.trash` and is sent to the test as
 * `files.trash`.
 */
const FILES = [
  'clashes',
  'copyInto',
  'copyToClipboard',
  'duplicate',
  'moveInto',
  'newFolder',
  'placesNow',
  'rename',
  'trash',
  'undo',
  'undoProgress',
]
// Exists before `Page` renders. `Page` and `createTab` change this same object, so `told` keeps
// its entries across scenes.
window.filesPage = { back() {}, begin() {}, told: [] }
serveInPage({
  files: Object.fromEntries(FILES.map((name) => [name, asks(`files.${name}`)])),
  history: { live: { files: follows('history.live.files') } },
  preferences: {
    live: {
      get: os.handler(async function* () {
        // Yields once and ends, so preferences don't change during a scene.
        yield { sidebarPlaces: { order: [], pinned: [], unpinned: [] } }
      }),
    },
  },
  window: {
    edit: os.handler(() => {
      window.filesPage.told.push('paste')
    }),
  },
  workspace: {
    computer: {
      drives: asks('workspace.computer.drives'),
      list: asks('workspace.computer.list'),
      live: {
        disks: follows('workspace.computer.live.disks'),
        find: follows('workspace.computer.live.find'),
        list: follows('workspace.computer.live.list'),
      },
      places: asks('workspace.computer.places'),
    },
  },
  workspaces: { folder: asks('workspaces.folder') },
})

const api = {
  // The test puts the encoded path into the file's name: `%2Ftmp%2Fa.txt` gives `/tmp/a.txt`.
  getFilePath: async ({ name }: File) => decodeURIComponent(name),
  homeDir: '',
  onLeaving: () => () => {},
  platform: 'linux',
  // The paths are ignored; the drag just carries a fixed text.
  startFileDrag: (_files: string[], carrier: Pick<DataTransfer, 'setData'>) => carrier.setData('text/plain', 'files'),
}
// Shares the object itself, so the `homeDir` that `createTab` sets later is seen through the
// global too.
Object.assign(globalThis, { api })

const { createMemoryHistory, createRootRoute, createRoute, createRouter, RouterProvider, useSearch } =
  await import('@tanstack/react-router')
const { QueryClientProvider } = await import('@tanstack/react-query')
const { useMemo, useState } = await import('react')
const { sharedQueryClient } = await import('../../../common/base/rpc/query-client.ts')
const { filesStepIn, settleArrival } = await import('../screen/steps.ts')
const { useFilesStep } = await import('../screen/use-files-step.ts')
const { FileSystemIconSpriteSheet } = await import('../../../common/file-visuals/sprite-sheet.tsx')
const { useWatchedPlaces } = await import('../../../common/files/folders/computer-places.ts')
const { ThemeProvider } = await import('../../../common/base/theme-provider.tsx')
const { ContextMenuContent, ContextMenuItem } = await import('../../../kit/ui/context-menu.tsx')
const { Toaster } = await import('../../../kit/ui/toast/index.ts')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { WindowContext } = await import('../../../common/tabs/context.ts')
const { ChangedEndingDialog } = await import('../../../common/files/changed-ending/changed-ending-dialog.tsx')
const { OpenManyDialog } = await import('../../../common/files/open-many/open-many-dialog.tsx')
const { ComputerPage } = await import('./computer-page.tsx')
const { arrivalViewOf } = await import('./looks.ts')
type FilesMenus = import('./contracts.ts').FilesMenus
type FilesPage = import('./contracts.ts').FilesPage

/**
 * A small set of menus in place of the app's own. Without an entry the menu offers just Paste, and
 * Move to Trash takes the whole selection, not only the entry that was clicked.
 */
const useMenus = ({ actions, selectedItems }: FilesPage): FilesMenus => ({
  ask: null,
  contextMenu: (entry) => (
    <ContextMenuContent onCloseAutoFocus={(event) => event.preventDefault()}>
      <ContextMenuItem onClick={() => actions.paste?.(entry)}>Paste</ContextMenuItem>
      {entry && actions.showInFolder && <ContextMenuItem onClick={() => actions.showInFolder?.(entry)}>Show in folder</ContextMenuItem>}
      {entry && <ContextMenuItem onClick={() => actions.trash(selectedItems)}>Move to Trash</ContextMenuItem>}
    </ContextMenuContent>
  ),
  onAuxClick() {},
  overflow: null,
  placeMenu: () => null,
  stageOf: () => null,
})
/**
 * Joins its words with spaces, so `tell('open', '/tmp/a.txt')` records `open /tmp/a.txt`.
 */
const tell = (...words: unknown[]) => void window.filesPage.told.push(words.join(' '))
const openings = { openPage: tell, openPath: tell, openScreen: (href: string) => tell('screen', href) }

function Screen() {
  useWatchedPlaces()
  const search = useSearch({ strict: false })
  // The step is worked out again only when the search part of the address changes, not on each
  // render.
  const way = useFilesStep(useMemo(() => settleArrival(filesStepIn(search), arrivalViewOf), [search]))
  return <ComputerPage onOpenFile={(_entry, hostPath) => tell('open', hostPath)} useMenus={useMenus} way={way} />
}

const root = createRootRoute()
const routeTree = root.addChildren([createRoute({ component: Screen, getParentRoute: () => root, path: '/files' })])

function createTab(home: string, address: string) {
  // Set before the router exists, so that the first render already sees this home folder.
  api.homeDir = home
  const history = createMemoryHistory({ initialEntries: [address] })
  window.filesPage.back = history.back
  return createRouter({ history, routeTree })
}

export function Page() {
  const [router, setRouter] = useState<ReturnType<typeof createTab>>()
  // Replaces the empty `begin` on the first render; an earlier call has no effect. Calling it
  // again starts a new history, but the query cache is shared and stays.
  Object.assign(window.filesPage, { begin: (home: string, address = '/files?root=~') => setRouter(createTab(home, address)) })
  // Once this text is visible, `begin` is ready to be called.
  if (!router) return <p>Nothing yet</p>
  return (
    <QueryClientProvider client={sharedQueryClient}>
      <ThemeProvider>
        <TooltipProvider>
          <WindowContext value={openings}>
            <FileSystemIconSpriteSheet />
            <div className="h-dvh">
              <RouterProvider router={router} />
            </div>
            <Toaster />
            <ChangedEndingDialog />
            <OpenManyDialog />
          </WindowContext>
        </TooltipProvider>
      </ThemeProvider>
    </QueryClientProvider>
  )
}
