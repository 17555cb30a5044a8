/*
 * Sets up the extension components with a scripted main process inside the page. Most handlers
 * only record their name and input in calls, while the list, the window focus and the install
 * questions are streams built by told. The functions put on globalThis change the data behind a
 * stream and then wake it, so a test can play events. The handlers are served first, and the
 * components are imported after that.
 */
import { os } from '@orpc/server'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import type { ExtensionQuestionNews, ListedExtension } from '../../../../shared/browser/extensions.ts'
import { browserTargetOf } from '../../../../shared/browser/targets.ts'
import { ICON_CONTEXT_VALUE } from '../../../kit/tools/icon-context.ts'
import { serveInPage } from '../../../common/base/rpc/scripted-rpc.fixture.ts'

const one = (letter: string, name: string, more: Partial<ListedExtension> = {}): ListedExtension => ({
  id: letter.repeat(32),
  name,
  description: `What ${name} does for you`,
  icon: null,
  enabled: true,
  version: '1.2',
  pinned: true,
  update: null,
  refusal: null,
  connection: null,
  desktopApp: null,
  ...more,
})
/**
 * Covers the different states: refused by its app, waiting for an update, turned off and unpinned.
 * Five are both running and pinned, one more than the row has buttons for.
 */
let extensions = [
  one('a', 'Passwords', { connection: 'refused', desktopApp: { name: 'Vault' } }),
  one('b', 'Notes', { update: { version: '2.0', lines: ['See which pages you visit'] } }),
  one('c', 'Reader', { enabled: false }),
  one('d', 'Weather', { pinned: false }),
  ...['Maps', 'Words', 'Clock'].map((name, index) => one('efg'[index] ?? '', name)),
]
const calls: unknown[] = []
/**
 * The handlers return nothing and leave the list alone, so a recorded change never shows on the
 * screen.
 */
const noted = (name: string) => os.handler(({ input }) => void calls.push([name, input]))

/** Yields what `read` returns, now and after each call of `changed`. */
function told<Value>(read: () => Value) {
  const waiting = new Set<() => void>()
  const changed = () => waiting.forEach((wake) => wake())
  const stream = os.handler(async function* () {
    for (;;) {
      // Registered before the value is read and yielded, so a change that comes while the reader
      // is busy with the value still wakes the loop. Several changes before the loop resumes give
      // one value, the latest.
      const next = new Promise<void>((resolve) => waiting.add(resolve))
      const value = read()
      // The stream of questions has nothing to tell until the first call of tell.
      if (value !== undefined) yield value
      await next
    }
  })
  return { changed, stream }
}
const list = told(() => extensions)
let changes = 0
/**
 * The count makes each value differ from the last. React Query keeps the old object when new data
 * is deeply equal, and then the effect that sends the recheck wouldn't run again.
 */
const focus = told(() => ({ changes }))
let news: ExtensionQuestionNews | undefined
const asks = told(() => news)
const tell = (next: ExtensionQuestionNews) => {
  // Has to be set before the stream is woken, because the loop reads this variable when it
  // resumes.
  news = next
  asks.changed()
}
const comeBack = () => {
  changes++
  focus.changed()
}
const removeAll = () => {
  extensions = []
  list.changed()
}
Object.assign(globalThis, { calls, comeBack, removeAll, tell })

serveInPage({
  browserExtensions: {
    acceptUpdate: noted('update'),
    add: os.errors({ UNKNOWN: {} }).handler(({ errors }) => {
      // Lets the form show its error, with this message in it.
      throw errors.UNKNOWN({ message: 'the store has no package for it' })
    }),
    answerInstall: noted('answer'),
    openDesktopApp: noted('open app'),
    press: noted('press'),
    recheck: noted('recheck'),
    remove: noted('remove'),
    setEnabled: noted('enabled'),
    setPinned: noted('pinned'),
    events: { installAsks: asks.stream },
    live: { list: list.stream },
  },
  utils: { events: { windowFocusChanged: focus.stream } },
})

/**
 * Static imports would be evaluated before the code above. Loaded here, these modules and the RPC
 * client they use come after serveInPage.
 */
const { TooltipProvider } = await import('../../../kit/ui/tooltip.tsx')
const { WindowContext } = await import('../../../common/tabs/context.ts')
const { ExtensionsPage } = await import('../extensions-page/extensions-page.tsx')
const { BrowserExtensionButtons } = await import('./browser-extension-buttons.tsx')
const { ExtensionInstallModal } = await import('./extension-install-modal.tsx')

/**
 * Serves as all three ways of opening something in the window. It records only the first argument,
 * so options such as newTab don't show up in calls.
 */
const open = (what: string) => void calls.push(['open', what])

/** The buttons at the end of a page's row, the Extensions screen, and the question before an extension is added. */
export const Extensions = () => (
  <QueryClientProvider client={new QueryClient({ defaultOptions: { mutations: { retry: false } } })}>
    <LucideProvider {...ICON_CONTEXT_VALUE}>
      <TooltipProvider>
        <WindowContext value={{ openPage: open, openPath: open, openScreen: open }}>
          <div className="flex h-screen flex-col bg-background text-sm text-foreground">
            <div className="flex justify-end border-b border-border p-1.5">
              <BrowserExtensionButtons targetId={browserTargetOf('page')} />
            </div>
            <div className="min-h-0 flex-1">
              <ExtensionsPage />
            </div>
          </div>
          <ExtensionInstallModal />
        </WindowContext>
      </TooltipProvider>
    </LucideProvider>
  </QueryClientProvider>
)
