/*
 * Tries an app and records the outcome as its connection. runAppTest gathers a list of checks: the
 * guide, the credential, a scan for written-down secrets and the canary, which is a real request
 * or a listing of the server's tools. The helpers that reach the service hand back a Reached
 * value, which says what is missing, what to tell the person, and whether the attempt showed
 * anything at all. The connection is written last, after the key and the connection have been read
 * again, so that a slow test can't overwrite a change made meanwhile. Web apps take a separate
 * path that sends no request and relies on what the person said.
 */
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { findSecrets } from '@tesselwick/shared/secrets.ts'
import { stringify } from 'yaml'
import { type AppInfo, type AppManifest, type AppManifestOf, signsInDirectly } from '../../../src/shared/apps/manifest.ts'
import { isExpectedNetworkError } from '../../base/expected-network-error.ts'
import { webAddressOf } from '../connections/app-account.ts'
import { lockedForAgent, lookupAppCredential, requireAppCredential, whyAppIsLocked } from '../connections/credentials.ts'
import { namesKey, redactorFor } from '../connections/redaction.ts'
import {
  isConnected,
  MAX_REFUSAL_LENGTH,
  readConnection,
  recordConnection,
  requireAppsConfig,
  type ConnectionOutcome,
} from '../connections/standing.ts'
import { guidePlaceholdersLeft, isGuideOpen } from '../guides/guides.ts'
import { listMcpTools } from '../mcp/lists.ts'
import { loadApp, readAppGuide, readAppSetup } from '../records/read-apps.ts'
import { type AppCheck, type AppTestReport, appTestReport } from './report.ts'

/** What is missing after a failed test, for the person to provide. */
type Missing = Exclude<ConnectionOutcome['status'], 'connected' | 'declined'>
/**
 * The check's detail is for the agent and `trouble` for the person. `missing` becomes the recorded
 * status, and without it the status is `failed`. `undecided` spares an app that is already
 * connected.
 */
type Reached = { check: AppCheck; missing?: Missing; toolCount?: number; undecided?: string | undefined; trouble?: string }
type TestedApp<Type extends AppManifest['type']> = AppInfo & { manifest: AppManifestOf<Type> }

const ANSWER_LENGTH = 500
const REACH_LIMIT_MS = 60_000
/** A server on this computer may have to be installed first. */
const START_LIMIT_MS = 10 * 60_000

/** The person changed the app during the test. */
const OUTDATED: AppCheck = {
  name: 'canary',
  status: 'fail',
  detail: 'The user disconnected the app, or gave another key, while it was tried.',
}

/** Tests an app in every way that doesn't need the person. An app becomes connected only by passing this test. */
export async function runAppTest(slug: string, signal?: AbortSignal): Promise<AppTestReport> {
  const app = unwrap(await loadApp(slug))
  // Either may be absent. The checks then work on an empty text and an empty object.
  const [guide, setup] = await Promise.all([readAppGuide(slug), readAppSetup(slug)])
  const record = { guide: guide ?? '', setup: setup ?? {} }
  if (isType(app, 'web')) return testWebApp(app, record)

  // Read before the attempt, so that a connection that is gone afterwards can be told from one
  // that never existed.
  const before = readConnection(slug)
  const locked = whyAppIsLocked(app.manifest)
  const { check: credentialCheck, credential, missing, trouble } = findCredential(app)
  const checks = [guideCheck(app, record.guide), credentialCheck, secretCheck({ ...record, credential })]
  // Returns before anything is recorded. The credential check has failed by now, and recording
  // that would take the connection from an app whose key is merely unreadable.
  if (locked) return { ...appTestReport(slug, checks), undecided: locked }
  // An app that takes no key passes this check too, with an undefined credential, and is tried
  // without one.
  const isTried = credentialCheck.status === 'pass'
  const reached: Reached = isTried
    ? await reach(app, credential, signal)
    : { check: { name: 'canary', status: 'skip', detail: 'Not tried without a credential.' } }
  // The caller gave up, so leave the app's state as it is. A time limit, on the other hand, is a test result.
  if (signal?.aborted && !isTimeout(signal.reason)) throw signal.reason
  // The attempt can take minutes. If the connection has disappeared or another key is stored by
  // now, the result belongs to the old state, so it is reported as outdated and not recorded.
  const wasDisconnected = before !== undefined && !readConnection(slug)
  if (wasDisconnected || findCredential(app).credential !== credential) return appTestReport(slug, [...checks, OUTDATED])
  const report = appTestReport(slug, [...checks, reached.check])
  const { undecided } = reached
  // Holds only for an app connected with exactly the tested manifest. A 503 leaves such an app
  // alone, while a new or edited app goes on to be recorded as failed, with this reason as its
  // error.
  if (undecided && isConnected(readConnection(slug), app.manifestHash)) return { ...report, undecided }
  // Takes the first failure in the order of the checks: credential, secret scan, canary. The guide
  // check never fails. Without a stored key, for example, the credential comes first and the
  // status becomes `needs-key`.
  const [failed] = report.checks.filter(({ status }) => status === 'fail')
  if (failed)
    recordConnection(slug, {
      status: missing ?? reached.missing ?? 'failed',
      error: undecided ?? firstLine(failed.detail),
      trouble: undecided ?? trouble ?? reached.trouble ?? (failed.name === SECRET_SCAN ? SECRET_WRITTEN : undefined),
    })
  else {
    // Set only after listing a server's tools, and undefined for an API app.
    const { toolCount } = reached
    // Pass the manifest that was tested: the agent may have written another one meanwhile.
    recordConnection(slug, { status: 'connected', connectedAt: Date.now(), error: undefined, manifestHash: app.manifestHash, toolCount })
  }
  return report
}

/**
 * AbortSignal.timeout aborts with a DOMException of this name, while a plain abort() gives an
 * AbortError.
 */
const isTimeout = (reason: unknown) => reason instanceof DOMException && reason.name === 'TimeoutError'
/**
 * Leaves out the hint for the agent that refusedBy adds on a second line, and limits the length of
 * what is stored.
 */
const firstLine = (detail: string) => detail.split('\n', 1)[0].slice(0, MAX_REFUSAL_LENGTH)

const isType = <Type extends AppManifest['type']>(app: AppInfo, ...types: Type[]): app is TestedApp<Type> =>
  (types as string[]).includes(app.manifest.type)

function guideCheck(app: AppInfo, guide: string): AppCheck {
  const check = (status: AppCheck['status'], detail: string): AppCheck => ({ name: 'guide', status, detail })
  const write = `Write it with \`tesselwick app guide ${app.slug}\`.`
  if (!isGuideOpen(app.manifest, guide))
    return check('pass', guide.trim() ? 'The guide is written.' : 'No guide; the server describes its own tools.')
  // An empty guide holds no placeholders and so gets the second message.
  return guidePlaceholdersLeft(guide).length
    ? check('todo', `The guide still holds a question of its outline. Answer it: ${write}`)
    : check('todo', `An API app needs a guide, since nothing else says what it can do. ${write}`)
}

function findCredential(app: AppInfo): { check: AppCheck; credential?: string | undefined; missing?: Missing; trouble?: string } {
  const check = (status: AppCheck['status'], detail: string): AppCheck => ({ name: 'credential', status, detail })
  const { manifest, slug } = app
  // Has to come first. A key that can't be read would otherwise look like a missing one, and the
  // person would be asked for another.
  if (whyAppIsLocked(manifest)) return { check: check('fail', lockedForAgent(slug)) }
  // An app with a sign-in returns no credential here. Its requests find the tokens by the slug.
  if (signsInDirectly(manifest)) {
    if (requireAppsConfig().oauth?.store.getTokens(slug)) return { check: check('pass', 'The user has signed in.') }
    return { check: check('fail', 'The user has not signed in. Ask them with connect_app.'), missing: 'needs-sign-in' }
  }
  try {
    const credential = requireAppCredential(slug, manifest)
    return { check: check('pass', credential === undefined ? 'The app takes none.' : 'A key is stored.'), credential }
  } catch (error) {
    // The error says that no usable key was found, and this second lookup says why. For `moved`,
    // the key was saved for another address than the setup now sends to, and the person is told
    // both before pasting it again.
    const found = lookupAppCredential(slug, manifest)
    return {
      check: check('fail', messageOf(error)),
      missing: 'needs-key',
      ...(found.kind === 'moved' && { trouble: `Its key was for ${found.savedFor}. Paste it again if it may go to ${found.sendsTo} now.` }),
    }
  }
}

async function reach(app: AppInfo, credential: string | undefined, signal?: AbortSignal): Promise<Reached> {
  const within = AbortSignal.timeout(app.manifest.type === 'mcp-local' ? START_LIMIT_MS : REACH_LIMIT_MS)
  // Ends the attempt as soon as the caller gives up or the time is over: one minute, or ten for a
  // local server.
  const limits = signal ? AbortSignal.any([signal, within]) : within
  // Error messages and answers may repeat the key, so both ways of reaching the app get this
  // function and apply it to the service's text.
  const redact = redactorFor(app.slug, app.manifest, credential)
  try {
    // The `await` is needed: without it, a rejected promise would leave the function without
    // passing through the catch below.
    if (isType(app, 'api')) return await reachApi(app, { credential, redact, signal: limits })
    if (isType(app, 'mcp', 'mcp-local')) return await reachServer(app, { credential, redact, signal: limits })
    throw new Error(`"${app.slug}" is worked on the web.`)
  } catch (error) {
    // If the caller gave up, the reason is thrown on and no check is made of it. If only the limit
    // set here ran out, the caller's signal isn't aborted and the error becomes a failed check.
    signal?.throwIfAborted()
    const { SignInAgainError, SignInNeededError } = await import('../oauth/errors.ts')
    const isSignInLost = error instanceof SignInAgainError || error instanceof SignInNeededError
    const check: AppCheck = { name: 'canary', status: 'fail', detail: redact(messageOf(error)) }
    // A lost sign-in is something the person can mend, so it counts as a result. For other errors
    // whyUndecided says whether they show anything about the app.
    return isSignInLost ? { check, missing: 'needs-sign-in' } : { check, undecided: await whyUndecided(app, error) }
  }
}

/** Why a failed attempt shows nothing about the app or its key, worded for the person. Undefined if the service itself refused. */
async function whyUndecided({ manifest, name }: AppInfo, error: unknown): Promise<string | undefined> {
  // A local server has no address that could be out of reach, so its failures always count. This
  // also leaves only manifests with a `url` for the last line.
  if (manifest.type === 'mcp-local') return undefined
  const { RefreshFailedError } = await import('../oauth/errors.ts')
  // A failed renewal may arrive as the error itself or as the cause of another one.
  const isRefresh = [error, error instanceof Error && error.cause].some((one) => one instanceof RefreshFailedError)
  if (isRefresh) return `Couldn’t renew the sign-in to ${name} just now. Try again in a minute.`
  return isExpectedNetworkError(error) ? `Couldn’t reach ${new URL(manifest.url).host}.` : undefined
}

type Reach = { credential: string | undefined; redact: (text: string) => string; signal: AbortSignal }

async function reachApi(app: TestedApp<'api'>, { credential, redact, signal }: Reach): Promise<Reached> {
  const { manifest, slug } = app
  const { body, method, path } = manifest.test
  const request = { manifest, path, method, body, signal }
  const { performAppRequest } = await import('../connections/perform-app-request.ts')
  // With a sign-in, only the slug is passed on, and the credential is undefined. Otherwise the key
  // found earlier goes along with the request.
  const result = signsInDirectly(manifest)
    ? (await (await import('../oauth/signed-in-request.ts')).performSignedInRequest(slug, request)).result
    : await performAppRequest({ ...request, credential })
  const check = (status: AppCheck['status'], detail: string): AppCheck => ({ name: 'canary', status, detail })
  const sent = `${method} ${path}`
  if (!result.ok) {
    const { error } = result
    return { check: check('fail', `${sent}: ${redact(error.message)}`), undecided: await whyUndecided(app, error) }
  }
  const { bodyText, status } = result.value
  // Anything outside 200 to 299 fails, a redirect that comes back as the result included.
  if (status >= 200 && status < 300) return { check: check('pass', `${sent} answered ${status}.`) }
  // Redacts before cutting. The other way round, a key lying across the cut would be left in part
  // and no longer recognised.
  const answer = redact(bodyText).trim().slice(0, ANSWER_LENGTH)
  const failed = check('fail', `${sent} answered ${status}${answer ? `: ${answer}` : '.'}`)
  // Only a 401 is taken as a refusal of the key. A 403 or 404 fails the app without asking for
  // another key.
  return status === 401 ? refusedBy(app, failed) : { check: failed, ...troubleAt(manifest.url, status) }
}

/** A service that is overloaded or out of order shows nothing about the app or its key. */
function troubleAt(url: string, status: number): Pick<Reached, 'trouble' | 'undecided'> {
  const trouble = `${new URL(url).host} answered with an error (${status}).`
  // A 429 or 503 is undecided and leaves a connected app as it was. A 404 is only `trouble`, so it
  // is recorded as a failure even for a connected app.
  return status === 429 || status >= 500 ? { undecided: trouble } : { trouble }
}

/** Asks the person for what the app's setup says it takes. If it takes nothing, only the agent can help. */
function refusedBy({ manifest, name, slug }: AppInfo, check: AppCheck): Reached {
  if (signsInDirectly(manifest)) return { check, missing: 'needs-sign-in' }
  if (manifest.type === 'web' || manifest.auth.kind !== 'none')
    return { check, missing: 'needs-key', trouble: `${name} didn’t accept the key.` }
  // Goes on a line of its own, so that the agent reads it in the report while the stored error
  // stays with what the service answered.
  const hint = `Its setup says that it takes no sign-in and no key. Write the \`auth\` that it takes with \`tesselwick app setup ${slug}\`, then ask with connect_app.`
  const trouble = `${name} asks for a key or a sign-in, but was set up without one. An agent can change that.`
  return { check: { ...check, detail: `${check.detail}\n${hint}` }, trouble }
}

async function reachServer(app: TestedApp<'mcp' | 'mcp-local'>, { credential, redact, signal }: Reach): Promise<Reached> {
  const { withAppMcpClient } = await import('../mcp/app-client.ts')
  // The signal goes both to the client and to the listing, so the limit covers starting the server
  // as well as waiting for its tools.
  const listed = await withAppMcpClient({ ...app, credential }, (client) => listMcpTools(client, { signal }), signal)
  if (listed.ok) {
    // An empty list passes too: the server has answered, which is all that is tested here.
    const toolCount = listed.value.length
    return { check: { name: 'canary', status: 'pass', detail: `The server lists ${toolCount} tools.` }, toolCount }
  }
  const { message, reason, status } = listed.error
  const check: AppCheck = { name: 'canary', status: 'fail', detail: redact(message) }
  if (reason === 'unapproved') return { check, missing: 'needs-approval' }
  if (reason === 'unauthorized') return refusedBy(app, check)
  // Has to stand before the lines below, which need the `url` that a local server's manifest
  // lacks.
  if (app.manifest.type === 'mcp-local')
    return { check, trouble: `The program for ${app.name} couldn’t be installed or started. An agent can find out why.` }
  // With a status, the server answered and the number decides. Without one, the error itself is
  // examined.
  if (status) return { check, ...troubleAt(app.manifest.url, status) }
  return { check, undecided: await whyUndecided(app, listed.error) }
}

/** A web app has no key to test. Only the person can say whether they are signed in. */
function testWebApp(
  { manifest, manifestHash, name, slug }: TestedApp<'web'>,
  record: { guide: string; setup: Readonly<Record<string, unknown>> },
): AppTestReport {
  const connection = readConnection(slug)
  const credential = (status: AppCheck['status'], detail: string): AppCheck => ({ name: 'credential', status, detail })
  const checks: AppCheck[] = [
    {
      name: 'guide',
      status: 'pass',
      detail: record.guide ? 'The guide is written.' : 'No guide; a web app is worked on its own pages.',
    },
    isConnected(connection, manifestHash)
      ? credential('pass', `The user said they are signed in to ${name} in Tesselwick's browser.`)
      : credential(
          'fail',
          connection?.status === 'connected'
            ? 'The manifest changed since the user said they were signed in, so the sign-in may be for another site. Ask them again with connect_app.'
            : `The user has not said they are signed in to ${name}. Open ${manifest.signIn ?? manifest.url} in a tab first: if it loads signed in, ask them to press Done signing in on a connect_app card; otherwise ask them with connect_app, whose card opens that page in Tesselwick's browser.`,
        ),
    secretCheck(record),
    {
      name: 'canary',
      status: 'skip',
      detail: `This test cannot check the session itself: whether the user is still signed in shows only when a page of the site loads. Work it in the browser: open ${webAddressOf(slug, manifest)} in a tab, where the sign-in holds, or use a tab already open there. \`tesselwick app call\` and \`tesselwick app request\` do not reach a web app.`,
    },
  ]
  const report = appTestReport(slug, checks)
  const failed = checks.find(({ status }) => status === 'fail')
  // Only a failure is written. To pass, the app must already be connected with this manifest, so
  // there is nothing new to record. The credential stands before the secret scan, so a missing
  // sign-in decides the status if both fail.
  if (failed) recordConnection(slug, { status: failed.name === 'credential' ? 'needs-sign-in' : 'failed', error: firstLine(failed.detail) })
  return report
}

/**
 * Also compared with the failed check's name in runAppTest, to pick the sentence for the person.
 */
const SECRET_SCAN = 'secret-scan'
const SECRET_WRITTEN = 'A key or password stands in what agents noted about this app. An agent can take it out.'
type SecretFinding = { file: 'setup' | 'guide'; detail: string }
type Scanned = { credential?: string | undefined; guide: string; setup: Readonly<Record<string, unknown>> }

/** These fields say what the app and its account are called, which may also be the word that the person chose as their key. */
const NAMES: ReadonlySet<string> = new Set(['account', 'id', 'name', 'service'])

/**
 * Collects the strings at any depth of objects and arrays and ignores field names, numbers and
 * null. { args: ['--token', 'x'], port: 1 } gives ['--token', 'x'].
 */
const valuesIn = (setup: unknown): string[] =>
  typeof setup === 'string' ? [setup] : typeof setup === 'object' && setup !== null ? Object.values(setup).flatMap(valuesIn) : []

/**
 * Finds secrets in an app's setup and guide. These belong in the key store only: every later chat reads the setup and guide, on every
 * computer of the workspace.
 */
export function scanAppRecord({ credential, guide, setup }: Scanned): SecretFinding[] {
  // A line width of 0 turns off folding, so a long secret isn't broken over several lines, where
  // its pattern wouldn't match.
  const texts = { setup: stringify(setup, { lineWidth: 0 }), guide }
  const holdsKey = {
    // The setup holds the key if a value names it, or if a whole value equals it. The second rule
    // skips the fields in NAMES, at the top level only. With the key `test`, a `name` of `test` is
    // fine, but `test` as an entry of `args` is found.
    setup: (key: string) =>
      valuesIn(setup).some((value) => namesKey(value, key)) ||
      Object.entries(setup).some(([field, value]) => !NAMES.has(field) && valuesIn(value).includes(key)),
    guide: (key: string) => namesKey(guide, key),
  }
  return (['setup', 'guide'] as const).flatMap((file) => {
    const text = texts[file]
    const labels = Array.from(new Set(findSecrets(text).map(({ label }) => label)))
    // Without a credential only the patterns count. The findings name the kind of secret and never
    // repeat the string, since they end up in the report and the stored error.
    return [
      ...(credential && holdsKey[file](credential)
        ? [
            "Contains the app's stored credential verbatim. Remove it -- credentials are injected at request time and must never be written into an app.",
          ]
        : []),
      ...labels.map((label) => `Contains a string that looks like a secret (${label}). An app's setup and guide must not contain secrets.`),
    ].map((detail) => ({ file, detail }))
  })
}

/**
 * Joins all findings into one check, each with its file in front. Web apps pass no credential, so
 * for them only the patterns are searched.
 */
function secretCheck(record: Scanned): AppCheck {
  const findings = scanAppRecord(record)
  return findings.length
    ? { name: SECRET_SCAN, status: 'fail', detail: findings.map(({ detail, file }) => `${file}: ${detail}`).join(' ') }
    : { name: SECRET_SCAN, status: 'pass', detail: "No secret-shaped strings in the app's setup or guide." }
}
