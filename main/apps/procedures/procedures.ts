import { messageOf } from '@tesselwick/shared/message-of.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { sayAppStoreChanges } from '@tesselwick/workspace/lib/chat-list/live/app-store-changes.ts'
import { z } from 'zod'
import type { SignInStart } from '../../../src/shared/apps/listed-app.ts'
import { AppSlugSchema } from '../../../src/shared/apps/manifest.ts'
import { chatAsks } from '../../agent-tools/asks/chat-asks.ts'
import { distinct, liveRead, type Subscribe } from '../../base/live-read.ts'
import { publisher } from '../../base/publisher.ts'
import { canSaveKeys, KeysNotSavableError } from '../../base/keys/key-protector.ts'
import { unsendableCredential } from '../connections/credentials.ts'
import { nameAppAccount, readConnection, recordConnection, requireAppsConfig, settleConnection } from '../connections/standing.ts'
import { catalogMarks, marksOf } from '../directory/catalog-marks.ts'
import { servicesMeant } from '../directory/search-by-meaning.ts'
import { appEventOf } from '../guides/app-event.ts'
import { moveAppToWeb } from '../sign-in/move-app-to-web.ts'
import { cancelFlow, signInTurn } from '../sign-in/pending-flows.ts'
import { appChanged } from '../stores/app-changed.ts'
import type { AppTestReport } from '../checks/report.ts'
import { runAppTest } from '../checks/run-app-test.ts'
import { declineApp, disconnectApp, removeApp, renameApp, serverStart, setUpService } from './change-apps.ts'
import { ofApps, type AppErrors } from './errors.ts'
import { inspectRead, inspectTools } from './inspector.ts'
import { listedApps } from './listed-apps.ts'
import { requireApp, requireShownOrigin } from './shown-origin.ts'

const ofApp = z.object({ slug: AppSlugSchema })
/** What the person answers on a card or a page that showed where the app sends to. `chatId` is the chat whose card it is. */
const answering = ofApp.extend({ origin: z.string(), chatId: ChatIdSchema.optional() })

const searching = z.object({ typed: z.string().max(200) })

const KEY_TEST_TIMEOUT_MS = 60_000

const onAppChange: Subscribe = (told) => {
  const stops = [publisher.subscribe('app.updated', told), publisher.subscribe('app.catalogChanged', told), sayAppStoreChanges()]
  return () => stops.forEach((stop) => stop())
}
const onCatalogChange: Subscribe = (told) => publisher.subscribe('app.catalogChanged', told)

/** A chat that stopped waiting for the app hears all the same what comes of its card. */
const waitAgain = async (slug: string, chatId: ChatId | undefined) => chatId && chatAsks().waitInChat(slug, chatId)

/** Tells the windows and the chats how a test came out that the person set going. The connection is recorded by then. */
async function tellOfTest({ checks, passed, slug }: AppTestReport, detail?: string): Promise<void> {
  const status = readConnection(slug)?.status
  // The person let go of the app meanwhile, or gave a key that works.
  if (!passed && (!status || status === 'connected')) return
  // The person has yet to do the other half, for which the card asks next: the chat goes on waiting.
  if (!passed && (status === 'needs-approval' || (status === 'needs-key' && !requireAppsConfig().getCredential(slug)))) return
  const failed = checks.find(({ status }) => status === 'fail')?.detail.split('\n', 1)[0]
  const happening = passed ? { event: 'connected' as const, detail } : { event: 'failed' as const, detail: failed }
  appChanged(slug, await appEventOf(slug, happening))
}

function requireKeys(errors: AppErrors) {
  if (canSaveKeys()) return
  const cause = new KeysNotSavableError()
  throw errors.BAD_REQUEST({ message: cause.message, cause })
}

/** Takes keys away, as far as the keyring lets it. */
async function letGo(errors: AppErrors, run: () => Promise<void> | void): Promise<void> {
  try {
    await run()
  } catch (cause) {
    throw cause instanceof KeysNotSavableError ? errors.BAD_REQUEST({ message: cause.message, cause }) : cause
  }
}

/** What windows ask of the workspace's apps. */
export const appProcedures = {
  live: {
    list: ofApps.handler(({ signal }) => distinct(liveRead({ changes: [onAppChange], read: listedApps, ...(signal && { signal }) }))),
    /** The directory, the most used services first. */
    catalogMarks: ofApps.handler(({ signal }) =>
      distinct(liveRead({ changes: [onCatalogChange], read: () => catalogMarks(), ...(signal && { signal }) })),
    ),
  },
  /** The services that the typed words fit, the best first. */
  searchCatalog: ofApps.input(searching).handler(({ input }) => catalogMarks(input.typed)),
  /** Those that may be meant by words that fit none. A model is asked, so it takes a moment. */
  searchCatalogByMeaning: ofApps
    .input(searching)
    .handler(async ({ input, signal }) => marksOf(await servicesMeant(input.typed, { surface: 'apps', signal }))),

  /** Sets a service of the directory up. */
  setUp: ofApps.input(ofApp).handler(({ input }) => setUpService(input.slug)),
  test: ofApps.input(ofApp).handler(async ({ errors, input: { slug } }) => {
    await requireApp(errors, slug)
    const report = await runAppTest(slug)
    // A failure that the page shows is no news for a chat.
    if (report.passed) await tellOfTest(report)
    return report
  }),
  rename: ofApps.input(ofApp.extend({ name: z.string().trim().min(1).max(120) })).handler(async ({ errors, input: { name, slug } }) => {
    if (!(await renameApp(slug, name))) throw errors.NOT_FOUND({ message: `No app is "${slug}".`, cause: undefined })
  }),
  /** Names the account that the app is signed in as; an empty name takes it back. */
  nameAccount: ofApps
    .input(ofApp.extend({ account: z.string().trim().max(120) }))
    .handler(async ({ errors, input: { account, slug } }): Promise<void> => {
      await requireApp(errors, slug)
      await nameAppAccount(slug, account || undefined)
      appChanged(slug)
    }),
  /** Signs out on this computer. */
  disconnect: ofApps.input(ofApp).handler(({ errors, input: { slug } }) => letGo(errors, () => disconnectApp(slug))),
  remove: ofApps.input(ofApp).handler(({ errors, input: { slug } }) => letGo(errors, () => removeApp(slug))),

  /** Takes the person's key for the place that they saw, and tries it at once. How that went, the list tells. */
  saveKey: ofApps
    .input(answering.extend({ value: z.string().min(1).max(100_000) }))
    .handler(async ({ errors, input: { chatId, origin, slug, value } }): Promise<void> => {
      const { manifest } = await requireShownOrigin(errors, origin, slug)
      const unsendable = unsendableCredential(manifest, value)
      if (unsendable) throw errors.BAD_REQUEST({ message: unsendable, cause: undefined })
      requireKeys(errors)
      await waitAgain(slug, chatId)
      requireAppsConfig().setCredential(slug, { origin, value })
      // It goes on when the window closes: the chat waits for the answer.
      await tellOfTest(await runAppTest(slug, AbortSignal.timeout(KEY_TEST_TIMEOUT_MS)), 'the key was tested and works')
    }),
  /** Begins the app's own sign-in. The caller opens the page. */
  signIn: ofApps
    .input(answering.extend({ opensIn: z.enum(['external', 'tab']) }))
    .handler(async ({ errors, input: { chatId, opensIn, origin, slug } }): Promise<SignInStart> => {
      const app = await requireShownOrigin(errors, origin, slug)
      requireKeys(errors)
      await waitAgain(slug, chatId)
      const { beginSignIn, SupersededSignInError } = await import('../sign-in/begin-sign-in.ts')
      const begun = await beginSignIn(app, opensIn)
      if (!begun.ok) {
        if (!(begun.error instanceof SupersededSignInError)) await settleConnection(slug, { status: 'failed', error: begun.error.message })
        return { kind: 'failed', message: begun.error.message }
      }
      if (!begun.value.alreadyConnected) {
        const { authorizationUrl: url, state } = begun.value
        return { kind: 'started', state, turn: signInTurn(slug), url }
      }
      appChanged(slug, await appEventOf(slug, { event: 'connected' }))
      return { kind: 'connected' }
    }),
  /** Lets go of a sign-in whose page is open. The app stands as before. */
  cancelSignIn: ofApps.input(z.object({ state: z.string() })).handler(({ input }) => cancelFlow(input.state)),
  /** Moves an app whose own sign-in failed to the service's website, and answers the page to open. */
  signInOnWeb: ofApps.input(ofApp).handler(async ({ errors, input: { slug } }) => {
    try {
      return await moveAppToWeb(slug)
    } catch (cause) {
      throw errors.API_ERROR({ message: messageOf(cause), cause })
    }
  }),
  /** The person says that they are signed in on an app's website. */
  confirmWebSignIn: ofApps.input(answering).handler(async ({ errors, input: { chatId, origin, slug } }) => {
    const { manifest, manifestHash } = await requireShownOrigin(errors, origin, slug)
    if (manifest.type !== 'web') throw errors.BAD_REQUEST({ message: 'This app doesn’t sign in on its website.', cause: undefined })
    await waitAgain(slug, chatId)
    await settleConnection(slug, { status: 'connected', manifestHash })
  }),
  /** Lets an app's server run on this computer, as `runs` described it to the person, and starts it. The first start can take minutes. */
  allowServer: ofApps
    .input(answering.extend({ runs: z.string() }))
    .handler(async ({ errors, input: { chatId, origin, runs, slug } }): Promise<void> => {
      const { manifest, manifestHash } = await requireShownOrigin(errors, origin, slug)
      if (manifest.type !== 'mcp-local') throw errors.BAD_REQUEST({ message: 'This app runs no server here.', cause: undefined })
      const { describeLocalLaunch } = await import('../local-servers/prepare.ts')
      const current = describeLocalLaunch(manifest)
      if (current !== runs) {
        appChanged(slug)
        throw errors.API_ERROR({
          message: `The app would now run ${current} instead of ${runs}. Check it before going on.`,
          cause: undefined,
        })
      }
      await waitAgain(slug, chatId)
      recordConnection(slug, { status: 'needs-approval', approvedManifestHash: manifestHash })
      const ended = serverStart(slug)
      const report = await runAppTest(slug, ended).catch((error: unknown) => {
        if (!ended.aborted) throw error
      })
      if (report && !ended.aborted) await tellOfTest(report)
    }),
  /** "Not now". A sign-in or a server's start under way ends with it. */
  decline: ofApps.input(ofApp).handler(async ({ errors, input: { slug } }) => {
    await requireApp(errors, slug)
    await declineApp(slug)
  }),

  /** An MCP app's tools, and those of them that only read. */
  inspector: {
    tools: ofApps.input(ofApp).handler(({ errors, input: { slug }, signal }) => inspectTools({ errors, signal, slug })),
    read: ofApps
      .input(ofApp.extend({ tool: z.string(), args: z.record(z.string(), z.json()).default({}) }))
      .handler(({ errors, input: { args, slug, tool }, signal }) => inspectRead({ errors, signal, slug }, { tool, args })),
  },
}
