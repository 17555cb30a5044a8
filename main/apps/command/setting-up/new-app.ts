import { AppManifestSchema, AppSlugSchema, isPackageOf, notAnAppId, type AppManifest } from '../../../../src/shared/apps/manifest.ts'
import { recordSetupTouch } from '../../../base/turns/setup-changes.ts'
import { requireTurn } from '../../../shell/processes/left/turn-of-call.ts'
import type { SessionRole } from '../../../shell/contracts.ts'
import { withoutVersion } from '../../connections/credentials.ts'
import { parseAuth } from '../../connections/parse-auth.ts'
import type { AppCatalogEntry } from '../../directory/entry.ts'
import { manifestOfService } from '../../directory/service-manifest.ts'
import { isOnServiceHost } from '../../directory/lookup.ts'
import { guidePlaceholdersLeft, guideSkeleton, isGuideWritten } from '../../guides/guides.ts'
import { checkAppUrl } from '../../../files/sites/check-app-url.ts'
import { loadApp, loadSharedApp, readAppGuide } from '../../records/read-apps.ts'
import { writeApp } from '../../records/write-apps.ts'
import { appChanged } from '../../stores/app-changed.ts'
import { APP_COMMAND } from '../words.ts'
import { newAppEntry } from './new-app-entry.ts'
import { mcpSignInSupport, packageExists } from './outside-checks.ts'
import { signOutWhereReachChanged } from './sign-out.ts'
import { requireChat } from './write-app.ts'

type NewApp = {
  app: string
  name?: string | undefined
  service?: string | undefined
  mcp?: string | undefined
  api?: string | undefined
  test?: string | undefined
  web?: string | undefined
  npm?: string | undefined
  pypi?: string | undefined
  args?: string[] | undefined
  auth?: string | undefined
  force?: boolean | undefined
}
type Checks = { packageExists: typeof packageExists; mcpSignInSupport: typeof mcpSignInSupport }

/** Sets an app up, from the directory if it lists the service, or else by the one way in that the agent names. */
export async function setUpNewApp(given: NewApp, role: SessionRole, checks: Checks = { packageExists, mcpSignInSupport }): Promise<string> {
  requireChat(role)
  const { app: slug, force = false, name } = given
  if (!AppSlugSchema.safeParse(slug).success) throw new Error(notAnAppId(slug))
  const before = await loadApp(slug)
  const isThere = before.ok || before.error.reason === 'invalid-manifest'
  if (isThere && !force)
    throw new Error(`"${slug}" is set up already. \`${APP_COMMAND} setup ${slug}\` prints its setup; --force sets it up anew.`)
  const ways = [given.mcp, given.api, given.web, given.npm, given.pypi].filter((way) => way !== undefined)
  if (ways.length > 1) throw new Error('new takes one way in: --mcp, --api, --web, --npm or --pypi.')

  const entry = newAppEntry({ slug, endpoint: given.mcp ?? given.api, service: given.service, web: given.web })
  const manifest = ways.length ? await manifestOf(given, entry, checks) : entry && manifestOfService(entry)
  if (!manifest)
    throw new Error(
      entry
        ? `The directory knows ${entry.name}, but not enough to set it up by itself. Name the way in: --mcp <url>, --api <url> with --test <path>, or --web <url>.`
        : `The directory does not know "${slug}". Name the way in: --mcp <url>, --api <url> with --test <path>, --npm or --pypi <package>, or --web <url>. \`${APP_COMMAND} catalog <words>\` searches the directory.`,
    )
  const [shared, stored] = await Promise.all([loadSharedApp(slug), isThere ? readAppGuide(slug) : undefined])
  const kept = stored && (!shared.ok || (await isGuideWritten(shared.value, stored))) ? stored : undefined
  const guide = kept ?? (await guideSkeleton(manifest, entry, slug))
  const proposed = name?.trim() || entry?.name || slug
  requireTurn('setup')
  recordSetupTouch({ kind: 'app', name: before.ok ? before.value.name : proposed, existedBefore: isThere })
  const named = await writeApp({ slug, manifest, guide, name: proposed, replacesGuide: !kept })
  const signedOut = before.ok ? signOutWhereReachChanged(slug, before.value.manifest, manifest) : ''
  appChanged(slug)
  const keptGuide = kept ? ` Its guide is kept as it was: check with \`${APP_COMMAND} guide ${slug}\` that it still fits.` : ''
  return `Set up ${named} as "${slug}".${signedOut}${keptGuide} ${nextStep(slug, manifest, guide)}`
}

function nextStep(slug: string, manifest: AppManifest, guide: string): string {
  if (guidePlaceholdersLeft(guide).length)
    return `Its guide still has questions for you to answer: \`${APP_COMMAND} guide ${slug}\` prints it, and takes the finished one on stdin. Then ask with connect_app.`
  return manifest.type !== 'web' && manifest.auth.kind === 'none' && manifest.type !== 'mcp-local'
    ? `It takes no sign-in: \`${APP_COMMAND} test ${slug}\` connects it.`
    : 'Ask with connect_app: the user connects it on the card.'
}

async function manifestOf(given: NewApp, entry: AppCatalogEntry | undefined, checks: Checks): Promise<AppManifest> {
  const service = entry?.slug
  const { api, args, auth, mcp, npm, pypi, test, web } = given
  const local = npm ?? pypi
  if (local !== undefined) {
    const runtime = npm === undefined ? 'python' : 'node'
    if (!isPackageOf(runtime, local)) throw new Error(`"${local}" is not the name of a package, with or without a version.`)
    if ((await checks.packageExists(withoutVersion(local), runtime)) === 'missing')
      throw new Error(
        `${runtime === 'node' ? 'npm' : 'PyPI'} has no package "${withoutVersion(local)}". Look its name up before setting it up.`,
      )
    return read({ type: 'mcp-local', runtime, package: local, ...(args?.length && { args }), auth: parseAuth(auth, 'mcp-local'), service })
  }
  const address = web ?? mcp ?? api ?? ''
  const refusal = checkAppUrl(address)
  if (refusal) throw new Error(refusal)
  if (web !== undefined) {
    const signIn = entry && isOnServiceHost(entry, web) ? entry.signIn : undefined
    return read({ type: 'web', url: web, signIn, service })
  }
  if (mcp !== undefined) {
    const binding = parseAuth(auth, 'mcp')
    const support = binding.kind === 'oauth' && auth === undefined ? await checks.mcpSignInSupport(mcp) : 'unknown'
    if (support === 'needs-client')
      throw new Error(
        `${mcp} signs in only clients that its maker gave out beforehand. Pass --auth with a key placement if it takes a key, or set it up on the web with --web <url>.`,
      )
    return read({ type: 'mcp', url: mcp, auth: support === 'open' ? { kind: 'none' } : binding, service })
  }
  if (test === undefined) throw new Error('An API app needs --test: the path of one cheap GET that proves its key, such as /me.')
  return read({ type: 'api', url: api, auth: parseAuth(auth, 'api'), test: { path: test }, service })
}

function read(fields: object): AppManifest {
  const { data, error } = AppManifestSchema.safeParse(fields)
  if (data) return data
  throw new Error(`new: not set up. ${error.issues.map(({ message, path }) => `${path.join('.')}: ${message}`).join('; ')}`)
}
