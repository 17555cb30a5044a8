/*
 * Renders the real `StorageSection` in a page whose RPC calls are answered by handlers in that
 * same page. Scripted procedures log to `calls` and reply from `answers`, both of which the
 * browser tests reach through `globalThis`. Listing, adding and deleting workspaces work on
 * `listed` instead, so a change shows in the next listing.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { z } from 'zod'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

const refusals = { UNAUTHORIZED: {} }
/** The main process's answers, by procedure. A string is an error. */
const answers: Record<string, unknown> = {}
const calls: unknown[] = []
/**
 * The reply is looked up at call time, so it can change between clicks. A name without a reply
 * gives undefined, which for `pick` means that no folder was chosen.
 */
const answering = (name: string) =>
  os
    .errors(refusals)
    .input(z.unknown())
    .handler(({ errors, input }) => {
      // Logged before the reply is examined, so a call that fails is counted too.
      calls.push([name, input])
      const answer = answers[name]
      if (typeof answer === 'string') throw errors.UNAUTHORIZED({ message: answer })
      return answer
    })

/**
 * The defaults describe a workspace that can be switched to; `more` is spread last so that it
 * overrides them.
 */
const workspace = (id: string, more: object) => ({
  id,
  identity: { name: id, color: 'moss' },
  isDefault: false,
  isReachable: true,
  isRegistered: true,
  isResolved: false,
  lastOpenedAt: null,
  openElsewhereBy: null,
  path: `/home/sam/${id}`,
  ...more,
})
/**
 * Replaced by a new array on each change; the `list` handler reads the variable anew at each call.
 */
let listed = [
  workspace('Home', { isResolved: true }),
  workspace('Work', {}),
  workspace('Away', { isReachable: false }),
  workspace('Busy', { openElsewhereBy: 7 }),
  workspace('Stray', { isRegistered: false }),
]
Object.assign(globalThis, { answers, calls })

serveInPage({
  office: { storage: os.handler(() => null) },
  utils: { showFileInFolder: answering('showFileInFolder'), showFolderPicker: answering('pick') },
  workspace: { chats: { unreadable: { list: os.handler(() => []) } } },
  workspaces: {
    checkFolder: answering('checkFolder'),
    checkPick: answering('checkPick'),
    create: answering('create'),
    folder: os.handler(() => ({ path: '/home/sam/Home', isMovedWhole: false, suggested: '/home/sam' })),
    leftBehind: {
      list: os.handler(() => [{ where: '/disk/Old/photo.jpg', reason: 'Your account has no access to it.' }]),
      retry: answering('retry'),
    },
    list: os.handler(() => listed),
    move: answering('move'),
    open: answering('open'),
    register: os.input(z.object({ path: z.string() })).handler(({ input }) => {
      listed = listed.map((each) => (each.path === input.path ? { ...each, isRegistered: true } : each))
    }),
    remove: os
      .errors(refusals)
      .input(z.object({ path: z.string() }))
      .handler(({ errors, input }) => {
        // Refuses before touching the list, so the workspace stays listed.
        if (typeof answers.remove === 'string') throw errors.UNAUTHORIZED({ message: answers.remove })
        listed = listed.filter(({ path }) => path !== input.path)
      }),
    sizes: os.handler(() => [{ id: 'Work', bytes: 3_000_000 }]),
    summary: os.handler(() => ({ chats: 12 })),
    switch: answering('switch'),
  },
})
/**
 * Imported dynamically because static imports would be evaluated before `serveInPage` has run.
 */
const { PreferencesContext } = await import('../../../common/base/use-preferences.ts')
const { Toaster } = await import('../../../kit/ui/toast/index.ts')
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { StorageSection } = await import('./storage-section.tsx')

const client = new QueryClient()
export const Storage = () => (
  <QueryClientProvider client={client}>
    <PreferencesContext value={{ preferences: { developerMode: true }, setTheme() {} }}>
      <TooltipProvider>
        <div className="grid w-150 gap-6 bg-background p-6 text-sm text-foreground">
          <StorageSection />
        </div>
        <Toaster />
      </TooltipProvider>
    </PreferencesContext>
  </QueryClientProvider>
)
