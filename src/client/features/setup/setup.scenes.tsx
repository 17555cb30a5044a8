/*
 * Plays the main process inside the page and exports scenes that run the setup UI against it. The
 * handlers read and replace a few module variables, above all facts and record, from which state()
 * works out the step to show. After a change, changed() wakes the live streams, which send their
 * values again, so the UI moves on. The global script object gives access to the log in asked and
 * releases sign-ins that are waiting. The UI modules load last, after the globals and handlers are
 * in place.
 */
import { os } from '@orpc/server'
import type { ConnectOutcome } from '@tesselwick/ai-gateway/lib/accounts.ts'
import {
  currentSetupStep,
  stepBefore,
  type SetupFacts,
  type SetupRecord,
  type SetupState,
  type SetupStep,
} from '@tesselwick/shared/setup.ts'
import { useEffect } from 'react'
import { z } from 'zod'
import type { Destination } from './folder-flow.ts'
import { serveInPage } from '../../common/base/rpc/scripted-rpc.fixture.ts'

let facts: SetupFacts = {
  hasTesselwickAccount: false,
  hasOwnAI: false,
  hasUsableAI: false,
  hasPlatform: true,
  notificationsAskable: false,
  hasWorkspace: true,
  folderSettled: true,
  hasChats: false,
  lostFolder: null,
  testedBefore: false,
}
let record: SetupRecord = { answered: {} }
/** The window's requests to the main process, in order. */
const asked: string[] = []

const readers = new Set<() => void>()
/**
 * Makes a stream that sends the current value, then waits in readers and sends again after each
 * wake-up. The value is read after waking, so two changes in the same tick reach the UI as one
 * message with the latest state.
 */
const live = <Value,>(read: () => Value) =>
  os.handler(async function* () {
    for (;;) {
      yield read()
      await new Promise<void>((resolve) => readers.add(resolve))
    }
  })
function changed() {
  // Copied before the clear, which would otherwise leave nothing to wake. Streams add themselves
  // again when they next wait.
  const waiting = [...readers]
  readers.clear()
  for (const go of waiting) go()
}

/**
 * Without a current step, back is null too. isNewStepOnly needs both a finished record and an open
 * step, as when facts change after finish and call for one more answer.
 */
const state = (): SetupState => {
  const step = currentSetupStep(facts, record)
  return { step, back: step && stepBefore(facts, record, step), isNewStepOnly: step !== null && record.finishedAt !== undefined, facts }
}
const setFacts = (next: Partial<SetupFacts>) => {
  facts = { ...facts, ...next }
  changed()
}
const ofStep = os.input(z.object({ step: z.string() }))
const ofPath = os.input(z.object({ path: z.string() }))

/**
 * Maps a picked folder to where the workspace would go, so /home/maren gives
 * /home/maren/Tesselwick, while /disk/Tesselwick already is a workspace and keeps its path. A path
 * without an entry makes checkPick answer with no folder.
 */
const places: Record<string, Destination> = {
  '/home/maren/Documents': { contents: 'new', path: '/home/maren/Documents/Tesselwick', verdict: { kind: 'movable' } },
  '/home/maren': { contents: 'new', path: '/home/maren/Tesselwick', verdict: { kind: 'movable' } },
  '/home/maren/Choir': { contents: 'new', path: '/home/maren/Choir/Tesselwick', verdict: { kind: 'movable' } },
  '/disk/Tesselwick': { contents: 'empty', path: '/disk/Tesselwick', verdict: { kind: 'workspace', mayBeMoved: true, name: 'Choir' } },
}
let picked = '/home/maren/Choir'
let placeAnswer: unknown = { kind: 'on-next-launch' }
const signIn = Promise.withResolvers<void>()
let browser = Promise.withResolvers<void>()
let outcome: ConnectOutcome = { kind: 'no-plan' }
let theme = document.documentElement.classList.contains('dark') ? 'dark' : 'light'

const script = {
  asked,
  signedIn: () => signIn.resolve(),
  /** The browser returns, and the plan has this state. */
  comeBack(next: ConnectOutcome) {
    outcome = next
    browser.resolve()
  },
  setFacts,
  places,
  setPicked: (path: string) => (picked = path),
  setPlaceAnswer: (answer: unknown) => (placeAnswer = answer),
}
export type SetupScript = typeof script
Object.assign(globalThis, { api: { homeDir: '/home/maren', platform: 'linux', keptState: undefined }, script })

serveInPage({
  setup: {
    live: { state: live(state) },
    answer: ofStep.handler(({ input }) => {
      asked.push(`answer ${input.step}`)
      // backTo survives unless the answered step is the one the person went back to. With backTo
      // 'ai', answering 'ai' drops it and sets answered.ai to 1, while answering 'look' keeps it.
      const { backTo, ...kept } = record
      record = {
        ...kept,
        ...(backTo !== input.step && { backTo }),
        answered: { ...record.answered, [input.step]: 1 },
      }
      changed()
    }),
    back: ofStep.handler(({ input }) => {
      asked.push(`back ${input.step}`)
      record = { ...record, backTo: stepBefore(facts, record, input.step as SetupStep) ?? undefined }
      changed()
    }),
    finish: os.handler(() => {
      asked.push('finish')
      // Sets finishedAt along with the answers, so a step that opens later counts as a new one in
      // state().
      record = { answered: { 'welcome-back': 1, folder: 1, ai: 1, model: 1, notifications: 1, account: 1, look: 1 }, finishedAt: 1 }
      changed()
    }),
  },
  workspaces: {
    offered: os.handler(() => ({ inDocuments: '/home/maren/Documents/Tesselwick', inHome: '/home/maren/Tesselwick' })),
    checkPick: ofPath.handler(({ input }) => {
      const folder = places[input.path]
      // Choir is the one pick that can be used in two ways: as it is, or through the Tesselwick
      // folder inside it. For other paths this is false and the key is left out of the answer.
      const itself = input.path === '/home/maren/Choir' && { contents: 'files', path: input.path, verdict: { kind: 'movable' } }
      return { folder, ...(itself && { itself }) }
    }),
    lost: os.handler(() => null),
    nearLost: os.handler(() => null),
    place: os.input(z.object({ create: z.boolean(), isMoved: z.boolean().optional(), path: z.string() })).handler(({ input }) => {
      asked.push(`place ${input.path}${input.create ? ' new' : ''}${input.isMoved ? ' moved' : ''}`)
      return placeAnswer
    }),
    summary: os.handler(() => ({ chats: 12 })),
  },
  utils: { showFolderPicker: os.handler(() => ({ path: picked })), openFolder: os.handler(() => {}) },
  workspace: { computer: { places: os.handler(() => ({ pinned: [], volumes: [] })) } },
  auth: {
    platform: os.handler(() => ({ hasAccounts: true, website: 'https://tesselwick.example' })),
    signInSocial: os.handler(async () => {
      asked.push('sign in')
      await signIn.promise
      return 'signed-in'
    }),
  },
  preferences: {
    live: { defaultModelURI: live(() => null), get: live(() => ({ theme })) },
    setTheme: os.input(z.object({ theme: z.string() })).handler(({ input }) => {
      asked.push(`theme ${input.theme}`)
      theme = input.theme
      changed()
    }),
  },
  providerConfig: {
    live: { list: live(() => []) },
    runningServers: os.handler(() => [{ type: 'lmstudio', models: 4 }]),
    whyKeysAreNotSaved: os.handler(() => null),
  },
  gateway: { models: { live: { list: live(() => ({ connections: [], errors: [], models: [], waiting: [] })) } } },
  notifications: {
    hasSettings: os.handler(() => true),
    openSettings: os.handler(() => true),
    request: os.handler(() => ({ granted: true })),
    status: os.handler(() => 'allowed'),
    testInSetup: os.handler(() => ({ answer: 'clicked' })),
  },
  chatgptAccount: {
    cancelSignIn: os.handler(() => {
      asked.push('cancel ChatGPT')
      browser.resolve()
    }),
    signIn: os.handler(async () => {
      asked.push('sign in to ChatGPT')
      // A fresh promise makes each attempt wait for its own comeBack or cancel. The old one would
      // already be resolved on a second try.
      browser = Promise.withResolvers<void>()
      await browser.promise
      return { outcome: 'signed-in', account: { id: 'one' } }
    }),
  },
  accountCheck: {
    connect: os.input(z.object({ provider: z.string() })).handler(({ input }) => {
      // The facts change before the outcome is returned, so the new state can reach the UI while
      // the sign-in is still being checked. ChooseAI holds its step for this case.
      if (outcome.kind === 'ready') setFacts({ hasOwnAI: true, hasUsableAI: true })
      asked.push(`check ${input.provider}`)
      return { outcome }
    }),
  },
  claudeAccount: { live: { status: live(() => ({ kind: 'signed-out' })) } },
})
/**
 * These are awaited imports because static ones would run before serveInPage and the globals
 * above.
 */
const { LucideProvider } = await import('lucide-react')
const { ICON_CONTEXT_VALUE } = await import('../../kit/tools/icon-context.ts')
const { WindowProviders } = await import('../../window/window-providers.tsx')
const { ZoomRoot } = await import('../../common/base/zoom-root.tsx')
const { Toaster } = await import('../../kit/ui/toast/index.ts')
const { zoomAtom } = await import('../../common/base/window-layout.ts')
const { getDefaultStore } = await import('jotai')
const { SetupHost } = await import('./frame/setup-host.tsx')

/**
 * Builds a component that starts from the default facts with start laid over them. The state
 * belongs to the module, so one page load can play one scene; a second would keep the first one's
 * facts.
 */
const scene = (start: Partial<SetupFacts>, answered: SetupStep[] = [], zoom = 1, arrange = () => {}) =>
  function Scene() {
    useEffect(() => {
      getDefaultStore().set(zoomAtom, zoom)
    }, [])
    // Runs in the first render, before SetupHost below is drawn. Logging 'start' makes asked
    // non-empty, so later renders don't reset what the person has done.
    if (!asked.length) {
      facts = { ...facts, ...start }
      record = { answered: Object.fromEntries(answered.map((step) => [step, 1])) }
      asked.push('start')
      arrange()
    }
    return (
      <WindowProviders>
        <LucideProvider {...ICON_CONTEXT_VALUE}>
          <ZoomRoot>
            <button type="button">The app</button>
            <SetupHost />
          </ZoomRoot>
          <Toaster />
        </LucideProvider>
      </WindowProviders>
    )
  }

const UNPLACED = { hasWorkspace: false, folderSettled: false }
export const FirstLaunch = scene(UNPLACED)
export const ZoomedFirstLaunch = scene(UNPLACED, [], 1.5)
/**
 * Replaces the Documents entry before SetupHost renders, so checkPick answers that this folder is
 * refused as unwritable.
 */
export const LockedDocuments = scene(UNPLACED, [], 1, () => {
  places['/home/maren/Documents'] = { contents: 'empty', path: '/home/maren/Documents', verdict: { kind: 'refused', reason: 'unwritable' } }
})
export const LostFolder = scene({ ...UNPLACED, lostFolder: { path: '/home/maren/Disk/Choir', reason: 'missing' } })
export const TestedBefore = scene({ testedBefore: true })
export const WithoutAI = scene({})
export const Notifications = scene({ hasUsableAI: true, notificationsAskable: true })
const { NotificationPreview } = await import('./steps/notifications/notification-preview.tsx')
export const NotificationLooks = () => (
  <div className="flex flex-col gap-6 bg-shell p-6">
    {(['mac', 'windows', 'gnome'] as const).map((look) => (
      <NotificationPreview key={look} look={look} />
    ))}
  </div>
)
export const Account = scene({ hasOwnAI: true, hasUsableAI: true }, ['ai', 'model'])
export const Look = scene({ hasOwnAI: true, hasUsableAI: true, hasPlatform: false }, ['ai', 'model'])
