import { messageOf } from '@tesselwick/shared/message-of.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { sayAppStoreChanges } from '@tesselwick/workspace/lib/chat-list/live/app-store-changes.ts'
import { z } from 'zod'
import type { SignInStart } from '../../../src/shared/apps/listed-app.ts'
import { AppSlugSchema } from '../../../src/shared/apps/manifest.ts'
import { chatAsks } from '../../agent-tools/asks/chat-asks.ts'
import { distinct, liveRead, type Subscribe } from '../../base/live-read.ts'
import { isExpectedNetworkError } from '../../base/expected-network-error.ts'
import { publisher } from '../../base/publisher.ts'
import { canSaveKeys, keyProtector, KeysNotSavableError } from '../../base/keys/key-protector.ts'
import { unsendableCredential } from '../connections/credentials.ts'
import { noteAccount, readConnection, recordConnection, requireAppsConfig, settleConnection } from '../connections/standing.ts'
import { catalogMarks, catalogMarksOf } from '../directory/catalog-marks.ts'
import { findServicesByMeaning } from '../directory/search-by-meaning.ts'
import { appEventOf } from '../guides/app-event.ts'
import { setAppAccount } from '../records/write-apps.ts'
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
/** Where the person answers a card or page. `origin` is the place that it named as the app's, and `chatId` the chat whose card it is. */
const answering = ofApp.extend({ origin: z.string(), chatId: ChatIdSchema.optional() })

const searching = z.object({ typed: z.string().max(200) })

const KEY_TEST_TIMEOUT_MS = 60_000

const onAppChange: Subscribe = (told) => {
  const stops = [publisher.subscribe('app.updated', told), publisher.subscribe('app.catalogChanged', told), sayAppStoreChanges()]
  return () => stops.forEach((stop) => stop())
}
const onCatalogChange: Subscribe = (told) => publisher.subscribe('app.catalogChanged', told)

/** A chat that has stopped waiting for the app still gets the outcome of its card. */
const waitAgain = async (slug: string, chatId: ChatId | undefined) => chatId && chatAsks().waitInChat(slug, chatId)

/** Tells windows and chats the result of a test that the person started. Call it after the connection has been recorded. */
async function tellOfTest({ checks, passed, slug }: AppTestReport, detail?: string): Promise<void> {
  const status = readConnection(slug)?.status
  // Meanwhile the person removed the app, or provided a key that works.
  if (!passed && (!status || status === 'connected')) return
  // The card next asks the person for what is still missing, so the chat keeps waiting.
  if (!passed && (status === 'needs-approval' || (status === 'needs-key' && !requireAppsConfig().getCredential(slug)))) return
  const failed = checks.find(({ status }) => status === 'fail')?.detail.split('\n', 1)[0]
  const open = checks.find(({ status }) => status === 'todo')?.detail
  const happening = passed
    ? { event: 'connected' as const, detail: [detail, open].filter(Boolean).join('. ') || undefined }
    : { event: 'failed' as const, detail: failed }
  appChanged(slug, await appEventOf(slug, happening))
}

async function requireKeys(errors: AppErrors) {
  await keyProtector().answered?.()
  if (canSaveKeys()) return
  const cause = new KeysNotSavableError()
  throw errors.BAD_REQUEST({ message: cause.message, cause })
}

/** The procedures by which windows use the workspace's apps. */
export const appProcedures = {
  live: {
    list: ofApps.handler(({ signal }) => distinct(liveRead({ changes: [onAppChange], read: listedApps, ...(signal && { signal }) }))),
    /** The directory, most used services first. */
    catalogMarks: ofApps.handler(({ signal }) =>
      distinct(liveRead({ changes: [onCatalogChange], read: () => catalogMarks(), ...(signal && { signal }) })),
    ),
  },
  /** The services that match the typed words, best first. */
  searchCatalog: ofApps.input(searching).handler(({ input }) => catalogMarks(input.typed)),
  /** Services that the words may mean although nothing matches. Takes a moment, since a model is asked. */
  searchCatalogByMeaning: ofApps
    .input(searching)
    .handler(async ({ input, signal }) => catalogMarksOf(await findServicesByMeaning(input.typed, { surface: 'apps', signal }))),

  /** Sets up an app for a service in the directory. */
  setUp: ofApps.input(ofApp).handler(({ input }) => setUpService(input.slug)),
  test: ofApps.input(ofApp).handler(async ({ errors, input: { slug } }) => {
    await requireApp(errors, slug)
    const report = await runAppTest(slug)
    // The page shows a failure itself, so chats needn't be told.
    if (report.passed) await tellOfTest(report)
    return report
  }),
  rename: ofApps.input(ofApp.extend({ name: z.string().trim().min(1).max(120) })).handler(async ({ errors, input: { name, slug } }) => {
    if (!(await renameApp(slug, name))) throw errors.NOT_FOUND({ message: `No app is "${slug}".`, cause: undefined })
  }),
  /** Sets the person's own name for the app's account. An empty one clears it. */
  nameAccount: ofApps
    .input(ofApp.extend({ account: z.string().trim().max(120) }))
    .handler(async ({ errors, input: { account, slug } }): Promise<void> => {
      await requireApp(errors, slug)
      await setAppAccount(slug, account || undefined)
      appChanged(slug)
    }),
  /** Signs the app out on this computer. */
  disconnect: ofApps.input(ofApp).handler(({ input }) => disconnectApp(input.slug)),
  remove: ofApps.input(ofApp).handler(({ input }) => removeApp(input.slug)),

  /** Saves the person's key for the place that they saw, and tests it at once. The list of apps shows the result. */
  saveKey: ofApps
    .input(answering.extend({ value: z.string().min(1).max(100_000) }))
    .handler(async ({ errors, input: { chatId, origin, slug, value } }): Promise<void> => {
      const { manifest } = await requireShownOrigin(errors, origin, slug)
      const unsendable = unsendableCredential(manifest, value)
      if (unsendable) throw errors.BAD_REQUEST({ message: unsendable, cause: undefined })
      await requireKeys(errors)
      await waitAgain(slug, chatId)
      const { getCredential, setCredential } = requireAppsConfig()
      if (getCredential(slug)?.value !== value) noteAccount(slug)
      setCredential(slug, { origin, value })
      // The test continues if the window closes, because the chat waits for the answer.
      await tellOfTest(await runAppTest(slug, AbortSignal.timeout(KEY_TEST_TIMEOUT_MS)), 'the key was tested and works')
    }),
  /** Starts the app's own sign-in. The caller opens the page. */
  signIn: ofApps
    .input(answering.extend({ opensIn: z.enum(['external', 'tab']) }))
    .handler(async ({ errors, input: { chatId, opensIn, origin, slug } }): Promise<SignInStart> => {
      const app = await requireShownOrigin(errors, origin, slug)
      await requireKeys(errors)
      await waitAgain(slug, chatId)
      const { beginSignIn, SupersededSignInError } = await import('../sign-in/begin-sign-in.ts')
      const begun = await beginSignIn(app, opensIn)
      if (!begun.ok) {
        if (!(begun.error instanceof SupersededSignInError))
          await settleConnection(slug, {
            status: 'failed',
            error: begun.error.message,
            trouble: isExpectedNetworkError(begun.error.cause) ? `Couldn’t reach ${new URL(origin).host}.` : undefined,
          })
        return { kind: 'failed', message: begun.error.message }
      }
      if (!begun.value.alreadyConnected) {
        const { authorizationUrl: url, state } = begun.value
        return { kind: 'started', state, turn: signInTurn(slug), url }
      }
      appChanged(slug, await appEventOf(slug, { event: 'connected' }))
      return { kind: 'connected' }
    }),
  /** Cancels a sign-in whose page is open. The app's state doesn't change. */
  cancelSignIn: ofApps.input(z.object({ state: z.string() })).handler(({ input }) => cancelFlow(input.state)),
  /** Switches an app whose own sign-in failed to the service's website, and returns the page to open. */
  signInOnWeb: ofApps.input(ofApp).handler(async ({ errors, input: { slug } }) => {
    try {
      return await moveAppToWeb(slug)
    } catch (cause) {
      throw errors.API_ERROR({ message: messageOf(cause), cause })
    }
  }),
  /** The person confirms that they are signed in on an app's website. */
  confirmWebSignIn: ofApps.input(answering).handler(async ({ errors, input: { chatId, origin, slug } }) => {
    const { manifest, manifestHash } = await requireShownOrigin(errors, origin, slug)
    if (manifest.type !== 'web') throw errors.BAD_REQUEST({ message: 'This app doesn’t sign in on its website.', cause: undefined })
    await waitAgain(slug, chatId)
    noteAccount(slug)
    await settleConnection(slug, { status: 'connected', manifestHash })
  }),
  /**
   * Allows an app's server to run on this computer, as `runs` described it to the person, and starts it. The first start can take minutes.
   */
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
  /** The person answered "Not now". This ends any sign-in or server start in progress. */
  decline: ofApps.input(ofApp).handler(async ({ errors, input: { slug } }) => {
    await requireApp(errors, slug)
    await declineApp(slug)
  }),

  /** Lists an MCP app's tools and runs those that only read. */
  inspector: {
    tools: ofApps.input(ofApp).handler(({ errors, input: { slug }, signal }) => inspectTools({ errors, signal, slug })),
    read: ofApps
      .input(ofApp.extend({ tool: z.string(), args: z.record(z.string(), z.json()).default({}) }))
      .handler(({ errors, input: { args, slug, tool }, signal }) => inspectRead({ errors, signal, slug }, { tool, args })),
  },
}
