/*
 * Runs the Apps screens against a made-up workspace whose server side is answered inside the page.
 * Requests reach the handlers given to `serveInPage`; those made with `noted`, and the window's
 * functions, record themselves in one shared `calls` list. The workspace lives in `apps`, and
 * `change` replaces it and wakes the `live` streams that read it. The handlers must be in place
 * before the screens are imported, which is why those imports come late and are dynamic. Each
 * exported scene picks an address and a workspace for `At`, which wraps the screen in the
 * providers it needs.
 */
import { os } from '@orpc/server'
import { createMemoryHistory, createRootRoute, createRouter, RouterProvider, useLocation } from '@tanstack/react-router'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { LucideProvider } from 'lucide-react'
import { useLayoutEffect, useState, type ReactNode } from 'react'
import type { CatalogMark } from '../../../shared/apps/categories.ts'
import type { AppAnswer, AppTool, ListedApp } from '../../../shared/apps/listed-app.ts'
import { ICON_CONTEXT_VALUE } from '../../kit/tools/icon-context.ts'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'
import { WindowContext } from '../../common/tabs/context.ts'

/**
 * Taken once, so the visits below keep the same times however often the history is read.
 */
const now = Date.now()
const HOUR_MS = 60 * 60_000
const icon = (slug: string) => `tesselwick://directory-icon/${slug}.svg`

/**
 * The last service has a category that doesn't exist, to cover a directory that is newer than the
 * app. Some taglines end with a full stop and others don't.
 */
const SERVICES: readonly [slug: string, name: string, category: string, tagline: string][] = [
  ['merelbank', 'Merelbank', 'money', 'Accounts, payments, statements'],
  ['splitpenny', 'Splitpenny', 'money', 'Who owes whom in a group'],
  ['ferrygram', 'Ferrygram', 'messages', 'Messages and group chats.'],
  ['stoelkring', 'Stoelkring', 'messages', 'Video meetings and their notes'],
  ['quillshelf', 'Quillshelf', 'documents', 'Notes, lists and shared pages'],
  ['lichtbak', 'Lichtbak', 'documents', 'Photo albums'],
  ['dayloom', 'Dayloom', 'mail', 'Calendars that a choir can share'],
  ['postwren', 'Postwren', 'mail', 'Mail'],
  ['hollow', 'Hollow', 'no-such-category', 'Is in no category that this build knows'],
]
/**
 * A service's domain follows from its slug: dayloom gets dayloom.test, which is also the host that
 * `appOf` gives to the app.
 */
const directory: CatalogMark[] = SERVICES.map(([slug, name, category, tagline]) => ({
  slug,
  name,
  category,
  tagline,
  domain: `${slug}.test`,
  icon: icon(slug),
}))

type Given = Partial<ListedApp> & Pick<ListedApp, 'name' | 'slug'>
/**
 * `given` is spread last, so it overrides each default, even with `undefined`: `icon: undefined`
 * leaves an app without an icon instead of with the default one.
 */
const appOf = ({ name, slug, ...given }: Given): ListedApp =>
  ({
    authKind: 'oauth',
    credentialOrigin: `https://mcp.${slug}.test`,
    endpoint: `https://mcp.${slug}.test/mcp`,
    hasCredential: false,
    home: `https://${slug}.test`,
    icon: icon(slug),
    name,
    site: `https://${slug}.test`,
    slug,
    status: 'connected',
    type: 'mcp',
    ...given,
  }) as ListedApp

/**
 * Covers the kinds and states that the pages tell apart: connected, signed out, failed with a
 * saved key, and a local program awaiting approval. The two Dayloom apps share a service, so their
 * accounts must tell them apart; the second also borrows the first one's icon, as the default
 * would point to dayloom-2.svg.
 */
const eight: readonly ListedApp[] = [
  appOf({ slug: 'postwren', name: 'Postwren', service: 'postwren' }),
  appOf({ slug: 'dayloom', name: 'Dayloom', account: 'maren@lindqvist.example', service: 'dayloom' }),
  appOf({ slug: 'dayloom-2', name: 'Dayloom', account: 'board@choir.example', icon: icon('dayloom'), service: 'dayloom' }),
  appOf({ slug: 'kitecrate', name: 'Kitecrate', authKind: 'bearer', type: 'api' }),
  appOf({
    slug: 'altolist',
    name: 'Altolist',
    type: 'web',
    endpoint: 'https://altolist.test',
    signIn: 'https://altolist.test/login',
    signInSites: ['altolist.test'],
  } as Given),
  appOf({ slug: 'tallyfold', name: 'Tallyfold', status: 'needs-sign-in' }),
  appOf({
    slug: 'ledger',
    name: 'Ledger of the parish council',
    authKind: 'header',
    icon: undefined,
    hasCredential: true,
    keyPage: 'https://ledger.test/keys',
    status: 'failed',
  }),
  appOf({
    slug: 'notebox',
    name: 'Notebox',
    authKind: 'none',
    icon: undefined,
    runs: 'npx -y @notebox/mcp@2.1.0 --folder ~/Notes',
    status: 'needs-approval',
    type: 'mcp-local',
  } as Given),
]
/**
 * Every app carries the reason, since one keyring holds back them all. `change` takes the field
 * off again once the keyring opens.
 */
const locked = eight.map((app) => ({
  ...app,
  locked: 'Your saved keys can’t be read right now. This computer’s keyring isn’t responding. Unlock it, then try again.',
}))
const unguided = eight.map((app) => ({ ...app, needsGuide: true }))
/**
 * Index 0 is the connected account, with its address. Index 1 still has to sign in and has no
 * account: there the condition is `false`, and spreading `false` adds nothing.
 */
const twoOfSite = ['postwren', 'postwren-2'].map((slug, index) =>
  appOf({
    slug,
    name: 'Postwren',
    service: 'postwren',
    type: 'web',
    opensByAccount: true,
    signIn: 'https://postwren.test',
    status: index ? 'needs-sign-in' : 'connected',
    ...(index === 0 && { account: 'anna@post.test' }),
  } as Given),
)
/**
 * Slugs count from 0 and names from 1, so app-0 is “Choir app number 1”.
 */
const hundred = Array.from({ length: 100 }, (_, index) =>
  appOf({ slug: `app-${index}`, name: `Choir app number ${index + 1}`, icon: undefined }),
)

/**
 * `as const` keeps the type as the literal 'string' when this is spread into a parameter.
 */
const text = { type: 'string' } as const
/**
 * Reads with and without required parameters stand beside two tools that change things. A page can
 * run `list_events` by itself, but needs a record's id for `get_event`. Some descriptions contain
 * Markdown, so that showing them as plain text is covered too.
 */
const tools: AppTool[] = [
  {
    name: 'search_events',
    description: 'Finds events by their words.',
    isRead: true,
    params: [{ ...text, name: 'query', required: true }],
  },
  { name: 'list_events', description: 'Lists what is planned between two dates. The dates are optional.', isRead: true, params: [] },
  { name: 'list_calendars', description: '**Lists** the calendars you can see.', isRead: true, params: [] },
  {
    name: 'get_event',
    description: 'Reads one event.',
    isRead: true,
    params: [{ ...text, name: 'event_id', required: true, description: 'The event’s id.' }],
  },
  {
    name: 'create_event',
    description: '# Puts a new event into a calendar.\n\nEveryone invited hears of it by `e-mail`.',
    isRead: false,
    params: [
      { ...text, name: 'title', required: true, description: 'What it is called.' },
      { ...text, name: 'repeats', required: false, description: 'How often it comes back.', enum: ['never', 'weekly', 'monthly'] },
    ],
  },
  { name: 'delete_event', description: 'Takes it out for everyone invited.', isRead: false, params: [] },
]
const events = [
  ['e1', 'Rehearsal, all voices'],
  ['e2', 'Parents’ evening about the tour'],
  ['e3', 'Deadline: hostel price'],
  ['e4', 'Rehearsal, basses and tenors'],
].map(([id, title]) => ({ id, title }))
/**
 * Mixes the shapes that a record's page has to show: nested records, a list of texts, a long text,
 * a link and an empty field. Its id is that of the second listed event.
 */
const event = {
  id: 'e2',
  title: 'Parents’ evening about the tour',
  starts_at: 1_799_953_200,
  place: 'School library, first floor',
  guests: ['Jonas Peeters', 'Pia Hendrickx', 'Bart Claes', 'Lies Maes'].map((name) => ({ name, answer: 'yes' })),
  labels: ['tour', 'parents'],
  notes:
    'Bring the coach offer and the list of who still owes. Jonas opens the library at 19:30 and locks up afterwards. Tea is with the parents of the altos. '.repeat(
      4,
    ),
  page: 'https://dayloom.test/e/parents-evening',
  room: null,
}
/**
 * The value travels as JSON inside `text`, as in an app's answer, so the screen has to parse it
 * before it can show records.
 */
const answerOf = (value: unknown): AppAnswer => ({ images: [], isError: false, ms: 80, text: JSON.stringify(value) })
/**
 * Keyed by tool name. The calendars come as a Markdown list, which covers an answer that isn't
 * JSON.
 */
const ANSWERS: Record<string, AppAnswer> = {
  list_events: answerOf({ next_page: null, events }),
  get_event: answerOf(event),
  list_calendars: { images: [], isError: false, ms: 40, text: '- Youth choir\n- Board' },
}

const calls: unknown[] = []
/**
 * Makes a handler that records its name and input before it answers. Without an answer, or with
 * one that is `undefined`, it returns null: `nameAccount` changes the workspace and gives null,
 * and so does `read` for a tool that has no entry in `ANSWERS`.
 */
const noted = (name: string, answer?: (input: never) => unknown) =>
  os.handler(({ input }) => {
    calls.push([name, input])
    return answer?.(input as never) ?? null
  })
/**
 * One promise shared by all streams. It stands for the next change and is replaced as soon as that
 * has happened.
 */
let changed = Promise.withResolvers<void>()
/**
 * Streams the present value at once and reads again after a change. It takes a function, not a
 * value, because `apps` is reassigned. `changed` is also looked up in each round, so the stream
 * waits for the newest promise.
 */
const live = (read: () => unknown) =>
  os.handler(async function* () {
    for (;;) {
      yield read()
      await changed.promise
    }
  })

let apps: readonly ListedApp[] = eight
/** Changes an app's status. */
const stand = (slug: string, status: ListedApp['status']) => change((app) => (app.slug === slug ? ({ ...app, status } as ListedApp) : app))
/**
 * The order matters. The new list is stored first, so that woken streams read it. Then the old
 * promise is resolved, and a fresh one takes its place; without that, streams would find a settled
 * promise in every round and never stop yielding.
 */
function change(to: (app: ListedApp) => ListedApp) {
  apps = apps.map(to)
  changed.resolve()
  changed = Promise.withResolvers()
}
let keyringAsked = 0
// Some answers depend on the input. `setUp` returns `needs-agent` for ferrygram and otherwise the
// slug with “-2” added, so merelbank becomes merelbank-2. `nameAccount` also updates the
// workspace, while `rename`, `saveKey`, `disconnect` and `remove` are just recorded and leave the
// list as it is.
serveInPage({
  providerConfig: {
    /** The keyring opens at the second try. */
    whyKeysAreNotSaved: os.handler(() => {
      // The counter is compared before it is raised: the first call sees 0 and reports the lock,
      // and later calls see 1 or more and go on.
      if (!keyringAsked++) return 'The keyring is locked.'
      // Taking `locked` out by destructuring leaves each app's other fields as they were, and
      // sends the new list to the streams.
      change(({ locked: _locked, ...app }) => app)
      return null
    }),
  },
  browsingData: { amounts: os.handler(() => ({ cookieSites: ['altolist.test', 'news.test'] })), signOut: noted('signOut') },
  apps: {
    live: { catalogMarks: live(() => directory), list: live(() => ({ apps, invalid: [] })) },
    inspector: { read: noted('read', ({ tool }: { tool: string }) => ANSWERS[tool]), tools: os.handler(() => tools) },
    disconnect: noted('disconnect'),
    nameAccount: noted('nameAccount', ({ account, slug }: { account: string; slug: string }) =>
      change((app) => (app.slug === slug ? { ...app, account } : app)),
    ),
    remove: noted('remove', () => ({})),
    rename: noted('rename'),
    saveKey: noted('saveKey'),
    searchCatalog: os.handler(({ input }) =>
      directory.filter(({ name }) => name.toLowerCase().includes((input as { typed: string }).typed.toLowerCase())),
    ),
    searchCatalogByMeaning: os.handler(({ input }) =>
      directory.filter(({ slug }) => slug === 'merelbank' && (input as { typed: string }).typed.includes('savings')),
    ),
    setUp: noted('setUp', ({ slug }: { slug: string }) =>
      slug === 'ferrygram' ? { kind: 'needs-agent' } : { kind: 'set-up', slug: `${slug}-2` },
    ),
    test: noted('test', () => ({ checks: [{ detail: 'It answered 500.', name: 'canary', status: 'fail' }], passed: false, slug: 'x' })),
  },
  history: {
    live: {
      recent: live(() => [
        { url: 'https://dayloom.test/week', title: 'Rehearsals, January to April', visitedAt: now - HOUR_MS },
        { url: 'https://news.test/', title: 'No app’s page', visitedAt: now - 2 * HOUR_MS },
        {
          url: 'https://www.altolist.test/members?photo=no',
          title: 'Members who haven’t signed the photo form',
          visitedAt: now - 30 * HOUR_MS,
        },
        { url: 'https://files.kitecrate.test/scans', title: 'Scans from the archive', visitedAt: now - 80 * HOUR_MS },
      ]),
    },
  },
})
/**
 * Static imports run before the code of the module that contains them, so they would load the
 * screens before `serveInPage` has been called.
 */
const { Toaster } = await import('../../kit/ui/toast/index.ts')
const { TooltipProvider } = await import('../../kit/ui/tooltip.tsx')
const { AppsRoute } = await import('./home/apps-route.tsx')
const { AppRoute } = await import('./page/app-route.tsx')

/**
 * Options are added only if given, so a plain call is recorded with two entries and not with a
 * trailing `undefined`. `void` drops the length that `push` returns.
 */
const note = (name: string) => (address: string, options?: object) => void calls.push([name, address, ...(options ? [options] : [])])
const window = { ask: note('ask'), openPage: note('openPage'), openPath: note('openPath'), openScreen: note('openScreen') }
// The page and the tests share this very array, so it may be emptied but not replaced.
Object.assign(globalThis, { calls, stand })

/**
 * Only the exact path /apps shows the home screen; any other is treated as the page of one app.
 */
const Screen = () => (useLocation({ select: ({ pathname }) => pathname }) === '/apps' ? <AppsRoute /> : <AppRoute />)

function At({ href, workspace = eight }: { href: string; workspace?: readonly ListedApp[] }): ReactNode {
  // Set these before any child requests them.
  useLayoutEffect(() => {
    // Set directly and not through `change`, so no stream is woken. Layout effects run before the
    // ordinary effects of the same commit, so requests started there already find this workspace.
    apps = workspace
  }, [workspace])
  // The initialiser runs once per mount. Creating these during each render would throw away the
  // cached answers and the current address. The root is the only route, so `Screen` is also given
  // for addresses that count as not found, such as /apps/dayloom.
  const [{ client, router }] = useState(() => ({
    client: new QueryClient(),
    router: createRouter({
      history: createMemoryHistory({ initialEntries: [href] }),
      routeTree: createRootRoute({ component: Screen, notFoundComponent: Screen }),
    }),
  }))
  return (
    <QueryClientProvider client={client}>
      <LucideProvider {...ICON_CONTEXT_VALUE}>
        <TooltipProvider>
          <WindowContext value={window}>
            <div className="h-screen bg-background text-sm text-foreground">
              <RouterProvider router={router as never} />
            </div>
            <Toaster />
          </WindowContext>
        </TooltipProvider>
      </LucideProvider>
    </QueryClientProvider>
  )
}

/**
 * Tests open these scenes by their export names, so renaming one means changing its test as well.
 */
export const Place = () => <At href="/apps" />
export const PlaceWithoutApps = () => <At href="/apps" workspace={[]} />
export const PlaceWithMany = () => <At href="/apps" workspace={hundred} />
export const Page = () => <At href="/apps/dayloom" />
/**
 * Merelbank is in the directory but not in the workspace, so this is the page of a service that
 * isn't set up.
 */
export const PageOfService = () => <At href="/apps/merelbank" />
/**
 * The ledger app has a saved key and the status `failed`.
 */
export const PageAfterWrongKey = () => <At href="/apps/ledger" />
export const PageWithoutGuide = () => <At href="/apps/kitecrate" workspace={unguided} />
export const PageWithLockedKeyring = () => <At href="/apps/kitecrate" workspace={locked} />
/**
 * Opens the second account, the one that has no address yet, beside the connected first one.
 */
export const PageOfOtherAccount = () => <At href="/apps/postwren-2" workspace={twoOfSite} />
export const PageNeedingSignIn = () => <At href="/apps/tallyfold" />
export const PageNeedingApproval = () => <At href="/apps/notebox" />
export const PageOfSite = () => <At href="/apps/altolist" />
