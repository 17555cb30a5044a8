/*
 * Renders the permissions page against scripted RPC answers, so it runs without a main process.
 * Handlers either log their input in `calls` or serve fixed data, and most changes are only
 * logged: the page keeps showing the same folders after a level is set. The exceptions are
 * `damage()` and `reset`, which replace `shown` and then wake the live queries to send it again.
 * The global `calls` and `damage` are how a test reaches in from outside.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

const HOME = '/Users/sam'
const calls: unknown[] = []
/** The folders that the person chooses, in order. */
const picks = ['Documents', 'Songs']
/**
 * `void` drops the number that `push` returns, so the caller gets undefined as the answer.
 */
const answering = (name: string) => os.handler(({ input }) => void calls.push([name, input]))
const readers = new Set<() => void>()
/**
 * Sends the current value at once, then again each time the functions in `readers` are called.
 * Those calls wake every live query made here, preferences included. Used functions stay in the
 * set, where calling them again does nothing.
 */
const live = <Value,>(read: () => Value) =>
  os.handler(async function* () {
    for (;;) {
      yield read()
      await new Promise<void>((resolve) => readers.add(resolve))
    }
  })

/**
 * An empty name stands for the home folder itself: `folder('', 'readOnly')` has the path
 * `/Users/sam`, without a slash at the end.
 */
const folder = (name: string, level: string) => ({ addedAt: new Date(0), level, path: name ? `${HOME}/${name}` : HOME })
const place = (id: string, ...names: string[]) => ({ id, level: 'ask', paths: names.map((name) => `${HOME}/${name}`) })
const view = {
  alwaysOpen: { caches: [], chats: `${HOME}/Tesselwick/.tesselwick/chats`, programs: [], workFolders: `${HOME}/.tesselwick/work` },
  apps: [{ addedAt: new Date(0), level: 'never', name: 'Mail' }],
  dangerouslyAllowEveryFolder: false,
  folders: [folder('Documents/Tour', 'allow'), folder('Projects', 'never'), folder('', 'readOnly')],
  given: [
    { chatId: '2026-03-01-tour-a1b2c3', isFile: false, path: `${HOME}/Documents/Choir` },
    { chatId: 'gone', isFile: true, path: `${HOME}/.editorrc` },
  ],
  home: HOME,
  places: [place('output', 'Tesselwick'), place('documents', 'Documents'), place('passwords', '.ssh', '.gnupg')],
  sandboxOff: 'user-namespaces-closed',
  sandboxOpenedBy: 'sudo sysctl -w kernel.unprivileged_userns_clone=1',
  untouched: false,
}
/**
 * Null makes the page report that the permissions can't be read.
 */
let shown: typeof view | null = view
Object.assign(globalThis, {
  calls,
  damage() {
    shown = null
    readers.forEach((go) => go())
  },
})

serveInPage({
  features: { openPrivacySettings: answering('openPrivacySettings') },
  permissions: {
    blockedByMacos: os.handler(() => [`${HOME}/Documents/Tour`, HOME]),
    live: { get: live(() => shown) },
    missingFolders: os.handler(() => ({ lost: [`${HOME}/Documents`], missing: [`${HOME}/Projects`], silent: [] })),
    removeApp: answering('removeApp'),
    removeFolder: answering('removeFolder'),
    reset: os.handler(() => {
      // Built as a new object, so `view` stays as it was. Places are kept, which is why Documents
      // still has a row after a reset.
      shown = { ...view, apps: [], folders: [], untouched: true }
      readers.forEach((go) => go())
    }),
    setAppLevel: answering('setAppLevel'),
    setFolderLevel: answering('setFolderLevel'),
    setPlaceLevel: os.handler(({ input }) => {
      calls.push(['setPlaceLevel', input])
      // The page names the `ended` folders in its message and sends `id` back with `undoClosing`.
      return { ended: ['Taxes', 'Lease'].map((name) => `${HOME}/Documents/${name}`), id: 'one' }
    }),
    takeBack: answering('takeBack'),
    undoClosing: answering('undoClosing'),
  },
  workspace: {
    chats: {
      live: {
        rows: os.handler(async function* () {
          // Only one of the two chats in `given` has a row here, so `gone` has no title. The
          // promise below never settles, which keeps the stream open as a live one would be.
          yield { kind: 'snapshot', epoch: 'one', rev: 0, rows: [{ id: '2026-03-01-tour-a1b2c3', title: 'Plan the choir’s tour' }] }
          await new Promise(() => {})
        }),
      },
    },
  },
  utils: { showFolderPicker: os.handler(() => ({ path: `${HOME}/${picks.shift()}` })) },
  preferences: { live: { get: live(() => ({ runProgramsWithoutSandbox: false })) }, setRunProgramsWithoutSandbox: answering('sandbox') },
})
/**
 * Imported dynamically because static imports would run before `serveInPage` has set up the
 * answers.
 */
const { Toaster } = await import('../../../kit/ui/toast/index.ts')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { PermissionsSection } = await import('./permissions-section.tsx')

const client = new QueryClient()
export const Permissions = () => (
  <QueryClientProvider client={client}>
    <TooltipProvider>
      <div className="grid w-150 gap-6 bg-background p-6 text-sm text-foreground">
        <PermissionsSection />
      </div>
      <Toaster />
    </TooltipProvider>
  </QueryClientProvider>
)
