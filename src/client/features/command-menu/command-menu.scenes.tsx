/*
 * Builds a whole window around the command menu, with a server that runs in the page and answers
 * from made-up data. The chats come as one snapshot whose size the scene sets, while the search
 * through the disks waits for `findFiles`. Whatever the menu opens ends up in `say`, which appends
 * it to the `output` that the tests read. The server is set up before the query client and the
 * menu are imported, so it is in place when their modules run.
 */
import { os } from '@orpc/server'
import type { ChatListEvent, ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import type { FoundNames } from '../../../../main/files/folders/find-names.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { getDefaultStore } from 'jotai'
import { LucideProvider } from 'lucide-react'
import { useEffect, useState } from 'react'
import { setupUpAtom } from '../../common/base/setup-up.ts'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'

/**
 * Longer lists repeat these titles with a number. Chat 9876 takes title 9876 % 5 = 1 and becomes
 * “Choir tour budget, number 9876”, which is what the benchmark types for.
 */
const TITLES = ['Letter to the landlord', 'Choir tour budget', 'Soup for eleven people', 'What a boiler costs', 'Train to Gothenburg']
const now = Date.now()

/**
 * The first four chats each show one state: 0 is unread, 1 is working, 2 is starred and 3 is
 * archived. Each is a millisecond older than the one before, so chat 0 is the newest.
 */
const chatOf = (number: number): ChatListRow => ({
  id: `2026-10-14-chat-${number}` as ChatId,
  sessionId: `session-${number}` as SessionId,
  title: number < TITLES.length ? TITLES[number] : `${TITLES[number % TITLES.length]}, number ${number}`,
  titled: true,
  titleByApp: true,
  archived: number === 3,
  starred: number === 2,
  unread: number === 0,
  unreadByUser: false,
  createdAt: now - number,
  updatedAt: now - number,
  lastUserMessageAt: now - number,
  firstAsk: '',
  status: number === 1 ? 'working' : 'idle',
  working: number === 1,
  ownWorking: number === 1,
  runningTasks: [],
  holds: { apps: [], files: [], sites: [] },
})

/**
 * Set by the scene as it renders and read once the chat list is asked for, so it must be set
 * before that.
 */
let count = 0
/** What the search through the disks sends. Each test decides when. */
const finds: ((found: FoundNames) => void)[] = []
const home = { kind: 'home' as const, name: 'ada', path: '/home/ada' }
serveInPage({
  preferences: {
    live: {
      get: os.handler(async function* () {
        yield { sidebarPlaces: { order: [], pinned: [], unpinned: [] } }
      }),
    },
  },
  workspaces: { folder: os.handler(() => ({ path: '/home/ada', suggested: '/home/ada' })) },
  workspace: {
    computer: {
      live: {
        find: os.handler(async function* () {
          // Each turn leaves its `resolve` in `finds` and waits, so a search stays unfinished
          // until a test answers it.
          for (;;) yield await new Promise<FoundNames>((resolve) => finds.push(resolve))
        }),
      },
      places: os.handler(() => ({ chatFolders: [], knownFolders: [], mounts: [], onlyHere: [], pinned: [home], volumes: [] })),
    },
    chats: {
      live: {
        rows: os.handler(async function* () {
          const rows = Array.from({ length: count }, (_, number) => chatOf(number))
          yield { kind: 'snapshot', epoch: 'one', rev: 0, rows } satisfies ChatListEvent
          // This promise never settles, which keeps the stream open after its snapshot, as a live
          // one would be.
          await new Promise(() => {})
        }),
      },
    },
  },
})

const { QueryClientProvider, useQuery } = await import('@tanstack/react-query')
const { sharedQueryClient } = await import('../../common/base/rpc/query-client.ts')
const { chatListOptions } = await import('../../common/chats/chat-list-options.ts')
const { Dialog, DialogContent, DialogTitle } = await import('../../kit/ui/dialog.tsx')
const { TooltipProvider } = await import('../../kit/ui/tooltip.tsx')
const { useWindowCommands } = await import('../../window/commands/use-window-commands.ts')
const { WindowContext } = await import('../../common/tabs/context.ts')
const { installKeyboardHome } = await import('../../kit/keyboard-focus/install-keyboard-home.ts')
const { ShellContext } = await import('../../common/tabs/shell-context.ts')
const { BarRow } = await import('../../common/base/bar-row.tsx')
const { CommandMenu } = await import('./command-menu.tsx')
const { CommandMenuButton } = await import('./command-menu-button.tsx')
const { CommandMenuServicesContext } = await import('./services.ts')
const { markIconlessThisSession } = await import('../../common/links/iconless-sites.ts')

Object.assign(globalThis, {
  // Taking everything out of `finds` answers each waiting search once. A call while none is
  // waiting is lost. Without paths, `isWhole` is true and the search counts as complete; with
  // paths, more may follow.
  findFiles: (...paths: string[]) => finds.splice(0).forEach((send) => send({ hasMore: false, isWhole: !paths.length, paths })),
  setSetupUp: (isUp: boolean) => getDefaultStore().set(setupUpAtom, isUp),
})

const pages = [{ url: 'https://www.rail.example/times', title: 'Train times' }, { url: 'https://ghent.example/' }]
// No icons are served here.
for (const { url } of pages) markIconlessThisSession(new URL(url).hostname)
const services = {
  usePages: () => pages,
  // The ending of the path decides: “/home/gone” gives the notice, and “/home/notes” is a folder.
  locatePath: async ({ written }: { written: string }) =>
    written.endsWith('gone')
      ? { kind: 'missing' as const, notice: `There’s nothing at “${written}”.` }
      : { kind: 'folder' as const, path: written },
}

/** A window with its chats and a text field, and a dialog that can open above them. */
function Desk() {
  const [said, setSaid] = useState<string[]>([])
  const [isAsking, setAsking] = useState(false)
  const { data: chats } = useQuery(chatListOptions)
  // Builds on the state before rather than on `said`, so that a call from an earlier render
  // doesn't drop words.
  const say = (words: string) => setSaid((before) => [...before, words])
  // Passed as the effect itself, so whatever it returns serves as the cleanup. The message box
  // below is marked as the place where the keyboard goes home.
  useEffect(installKeyboardHome, [])
  // The window's shortcuts write to the same output, so a test can tell whether one got through
  // while a dialog or the menu was open.
  useWindowCommands({
    back: () => say('back'),
    forward: () => say('forward'),
    search: () => say('search'),
    toggleColumn: () => undefined,
    openScreen: say,
  })
  return (
    <WindowContext value={{ openPage: say, openPath: say, openScreen: say }}>
      <ShellContext value={{ goToPlace: say }}>
        <div className="h-full bg-shell text-sm text-foreground">
          <BarRow menu={<CommandMenuButton />} />
          <main className="h-100 border-t border-border bg-background p-4" data-app-tab-active>
            <button onClick={() => setAsking(true)} type="button">
              Ask
            </button>
            <output>{said.join(' ')}</output>
            <p>{chats?.length} chats</p>
            <div
              aria-label="Message"
              className="outline-none"
              contentEditable
              data-keyboard-home
              role="textbox"
              suppressContentEditableWarning
            />
          </main>
        </div>
        <Dialog onOpenChange={setAsking} open={isAsking}>
          <DialogContent>
            <DialogTitle>Rename the chat</DialogTitle>
            <input aria-label="Name" />
          </DialogContent>
        </Dialog>
        <CommandMenu />
      </ShellContext>
    </WindowContext>
  )
}

/**
 * Returns a component for a given number of chats, so that both scenes share everything else.
 */
const scene = (chats: number) =>
  function Scene() {
    // Set while rendering, before `Desk` mounts and its query asks for the rows. In an effect it
    // would come too late, as effects of children run first.
    count = chats
    return (
      <QueryClientProvider client={sharedQueryClient}>
        <LucideProvider {...ICON_CONTEXT_VALUE}>
          <TooltipProvider>
            <CommandMenuServicesContext value={services}>
              <Desk />
            </CommandMenuServicesContext>
          </TooltipProvider>
        </LucideProvider>
      </QueryClientProvider>
    )
  }
/**
 * Five plain titles and one with a number, “Letter to the landlord, number 5”.
 */
export const FewChats = scene(6)
export const ManyChats = scene(10_000)
