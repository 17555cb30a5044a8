import { findSecrets } from '@tesselwick/shared/secrets.ts'
import { parse, stringify } from 'yaml'
import { recordAppGuideHandOff } from '../../../agent-tools/bash-call/left-behind.ts'
import { CapabilityFailure } from '../../../agent-tools/capabilities/capability.ts'
import { recordSetupTouch } from '../../../base/turns/setup-changes.ts'
import type { CallContext, SessionRole } from '../../../shell/contracts.ts'
import { requireTurn } from '../../../shell/processes/left/turn-of-call.ts'
import { accountOfConnection, webAddressOf } from '../../connections/app-account.ts'
import { noteAccount } from '../../connections/standing.ts'
import { guidePlaceholdersLeft } from '../../guides/guides.ts'
import { checkAppIcon } from '../../icons/check-app-icon.ts'
import { setAppIcon } from '../../icons/own-icon.ts'
import { appFileOf, manifestHash } from '../../records/app-record.ts'
import { readAppGuide, readAppSetup } from '../../records/read-apps.ts'
import { writeAppGuide, writeAppSetup } from '../../records/write-apps.ts'
import { appChanged } from '../../stores/app-changed.ts'
import { requireApp } from '../calling/require-app.ts'
import { APP_COMMAND, APP_SETUP_IS_THE_CHATS } from '../words.ts'
import { signOutWhereReachChanged } from './sign-out.ts'

const APP_MANIFEST_EXAMPLE = `type: api            # or mcp, mcp-local, web
url: https://api.example.com/v1
auth:
  kind: bearer       # oauth, bearer, basic, header (with header), query (with param), none
test:
  method: GET
  path: /me`

const labelsIn = (text: string) => Array.from(new Set(findSecrets(text).map(({ label }) => label))).join(', ')

export function requireChat(role: SessionRole): void {
  if (role !== 'chat') throw new CapabilityFailure(APP_SETUP_IS_THE_CHATS, { kind: 'refused' })
}

/** Call right before something changes that all chats are told of an app. */
function noteChangeOf(app: string): void {
  requireTurn('setup')
  recordSetupTouch({ kind: 'app', name: app, existedBefore: true })
}

export async function runGuide(slug: string, text: string | undefined, role: SessionRole): Promise<string> {
  const app = await requireApp(slug)
  const guide = text?.trim()
  if (!guide) {
    const stored = (await readAppGuide(slug))?.trimEnd()
    if (!stored) throw new Error(`"${slug}" has no guide. Write one with \`${APP_COMMAND} guide ${slug} <<'EOF'\`.`)
    recordAppGuideHandOff({ app: slug, guide: stored, message: stored })
    return stored
  }
  requireChat(role)
  const secrets = labelsIn(guide)
  if (secrets)
    throw new Error(
      `guide: not written, it has a secret in it (${secrets}). A guide never keeps a key, token or password: write how the service works without it. The app's key is kept apart from its guide and added to each request.`,
    )
  noteChangeOf(app.name)
  await writeAppGuide(slug, guide)
  appChanged(slug)
  const written = (await readAppGuide(slug)) ?? guide
  // The model has just written the guide, so the output needn't repeat it.
  recordAppGuideHandOff({ app: slug, guide: written, message: '' })
  const left = guidePlaceholdersLeft(guide)
  return left.length
    ? `Wrote the guide, but these prompts are still in it: ${left.map((prompt) => `"${prompt}"`).join(' ')} Replace each with its answer and write it again.`
    : `Wrote the guide. Run \`${APP_COMMAND} test ${slug}\`, or ask with connect_app.`
}

export async function runSetup(slug: string, text: string | undefined, role: SessionRole): Promise<string> {
  const app = await requireApp(slug).catch(async (error: unknown) => {
    // A setup that can no longer be read as an app is repaired here.
    if (await readAppSetup(slug)) return undefined
    throw error
  })
  const setup = text?.trim()
  if (!setup) return stringify((await readAppSetup(slug)) ?? {}, { lineWidth: 0 }).trimEnd()
  requireChat(role)
  const fields = readFields(slug, setup)
  const read = appFileOf({ ...fields, id: slug })
  if (read.kind !== 'app')
    throw new Error(
      `setup: not written. ${read.kind === 'invalid' ? read.message : 'It names no app.'}\nExpected shape:\n${APP_MANIFEST_EXAMPLE}`,
    )
  if (app) noteChangeOf(app.name)
  else requireTurn('setup')
  const manifest = await writeAppSetup(slug, fields)
  const signedOut = app ? signOutWhereReachChanged(slug, app.manifest, manifest) : ''
  appChanged(slug)
  const isTested = app?.manifestHash === manifestHash(manifest)
  const again = `has to pass \`${APP_COMMAND} test ${slug}\` again before it connects.`
  return `Wrote ${slug}'s setup.${signedOut}${isTested ? '' : signedOut ? ` Once the user is signed in, it ${again}` : ` It ${again}`}`
}

function readFields(slug: string, setup: string): Record<string, unknown> {
  let fields: unknown
  try {
    fields = parse(setup, { maxAliasCount: 0 })
  } catch (error) {
    throw new Error(`setup: not written, it is not YAML: ${String(error).split('\n', 1)[0]}`, { cause: error })
  }
  if (typeof fields !== 'object' || fields === null || Array.isArray(fields))
    throw new Error(`setup: not written, it is not a set of fields. \`${APP_COMMAND} setup ${slug}\` prints the one it has.`)
  const secrets = labelsIn(setup)
  if (secrets)
    throw new Error(
      `setup: not written, it has a secret in it (${secrets}). A key is never part of an app's setup: connect_app asks the user for it, and it is added to each request.`,
    )
  return fields as Record<string, unknown>
}

export async function runIcon(
  slug: string,
  file: string | undefined,
  { readShellFile, role }: Pick<CallContext, 'readShellFile' | 'role'>,
): Promise<string> {
  await requireApp(slug)
  requireChat(role)
  if (!file) throw new Error(`icon takes the app and a file: ${APP_COMMAND} icon <slug> <path to a .svg or .png>.`)
  if (!readShellFile) throw new Error('an icon is set from the shell, which reads its file.')
  const bytes = await readShellFile(file).catch((error: unknown) => {
    throw new Error(`cannot read ${file}.`, { cause: error })
  })
  const checked = checkAppIcon(bytes)
  if ('error' in checked) throw new Error(`${file} cannot be ${slug}'s icon: ${checked.error}`)
  await setAppIcon(slug, { bytes, fileName: checked.fileName })
  appChanged(slug)
  return `${slug} is drawn with ${file} now, everywhere it appears.`
}

export async function runAccount(
  { account: given = '', app: slug, clear = false }: { app: string; account?: string | undefined; clear?: boolean | undefined },
  role: SessionRole,
): Promise<string> {
  const { manifest, name } = await requireApp(slug)
  const account = given.trim()
  const own = manifest.account ? ` The user calls its account "${manifest.account}".` : ''
  if (!clear && !account) {
    const known = accountOfConnection(slug)
    return known
      ? `${slug} is signed in as ${known}.${own}`
      : `${slug} names no account yet.${own} Name it with \`${APP_COMMAND} account ${slug} '<account>'\` once you have seen which one it is.`
  }
  requireChat(role)
  if (clear) {
    noteChangeOf(name)
    noteAccount(slug)
    return `${slug} no longer names an account.${own}`
  }
  await requireApp(slug, { connected: true, role })
  const address = () => (manifest.type === 'web' ? webAddressOf(slug, manifest) : undefined)
  const before = address()
  noteChangeOf(name)
  noteAccount(slug, account)
  const after = address()
  return `${slug} is signed in to ${name} as ${account}, until the user signs in again.${own}${after === before ? '' : ` It opens at ${after}, that account's own address.`}`
}
