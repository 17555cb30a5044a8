import { foldCase } from '@tesselwick/shared/folder-names.ts'
import type { RuleAsker } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { ASK_AGAIN, askFirstNote } from '../rules/folder-refusals.ts'
import { chatPermissionsIn, readPermissionSettings, updateChatPermissions } from '../settings.ts'
import { appBundleId } from './app-bundle-id.ts'

// Which of the Mac's apps the agent may use, under the same settings as folders. A decision applies to an app whether it was made about its
// name or about its bundle identifier.

type AppNamed = { name: string; bundleId?: string | undefined }
type FindBundleId = (name: string) => Promise<string | undefined>

/** Whether the agent may use an app in a chat. */
export async function appLevel(chatId: string, app: AppNamed, find?: FindBundleId): Promise<'allow' | 'ask' | 'never'> {
  return (await decisionOn(chatId, app, find)).level
}

/** Whether the person said "Not now" to an app in this chat. */
export async function appDenied(chatId: string, app: AppNamed, find?: FindBundleId): Promise<boolean> {
  return (await decisionOn(chatId, app, find)).isDenied
}

/** Why the agent may not use an app, and what it can do about that; undefined if it may. */
export async function appRefusal(
  chatId: string,
  app: AppNamed,
  asker?: Pick<RuleAsker, 'chatId' | 'sessionId'>,
  find?: FindBundleId,
): Promise<string | undefined> {
  const { name } = app
  const { isDenied, level, wasDenied } = await decisionOn(chatId, app, find)
  if (level === 'allow') return undefined
  if (isDenied)
    return `the person said not now to ${name} in this chat. Don't look for another way to use it; say what you skipped without it. ${ASK_AGAIN}`
  if (level === 'never')
    return `${name} is marked Not allowed in Settings › Permissions, so Tesselwick won't use it. Tell the person what you skipped.`
  return asker ? askFirstNote(`using ${name}`, name, wasDenied) : `using ${name} needs the person's yes first.`
}

/**
 * Gives a chat access to an app. An existing grant keeps its date. Removes a "Not now" to the same app, under whatever name it was given.
 */
export async function grantApp(chatId: string, given: string, find: FindBundleId = appBundleId): Promise<void> {
  const name = given.trim()
  const bundleId = await find(name)
  const { appGrants, denials } = chatPermissionsIn(readPermissionSettings(), chatId)
  const isIt = await matcher({ name, bundleId }, [...appGrants.map(({ app }) => app), ...denials.map(({ target }) => target)], find)
  await updateChatPermissions(chatId, (held) => {
    const isHeld = held.appGrants.some((grant) => isIt({ name: grant.app, bundleId: grant.bundleId }))
    const granted = { app: name, ...(bundleId && { bundleId }), grantedAt: new Date() }
    return {
      ...held,
      appGrants: isHeld ? held.appGrants : [...held.appGrants, granted],
      denials: held.denials.filter(({ kind, target }) => kind !== 'app' || !isIt({ name: target })),
    }
  })
}

async function decisionOn(chatId: string, app: AppNamed, find: FindBundleId = appBundleId) {
  const settings = readPermissionSettings()
  const { appGrants, denials } = chatPermissionsIn(settings, chatId)
  const denied = denials.flatMap(({ asksAgain = false, kind, target }) =>
    kind === 'app' ? [{ asksAgain, bundleId: undefined, name: target }] : [],
  )
  const granted = appGrants.map(({ app: name, bundleId }): AppNamed => ({ name, bundleId }))
  const byNameAlone = [...denied, ...granted, ...settings.apps].filter(({ bundleId }) => !bundleId)
  const isIt = await matcher(
    app,
    byNameAlone.map(({ name }) => name),
    find,
  )
  const levels = settings.apps.filter(isIt).map(({ level }) => level)
  const answers = denied.filter(isIt)
  const isDenied = answers.some(({ asksAgain }) => !asksAgain)
  const isClosed = isDenied || levels.some((level) => level === 'never' || level === 'readOnly')
  const isOpen = !answers.length && (granted.some(isIt) || levels.includes('allow'))
  const level = isClosed ? 'never' : isOpen ? 'allow' : 'ask'
  return { isDenied, level, wasDenied: answers.length > 0 } as const
}

/** Returns a check for whether a decision is about an app. Names without an identifier are looked up first. */
async function matcher(app: AppNamed, names: readonly string[], find: FindBundleId): Promise<(other: AppNamed) => boolean> {
  const found = new Map(await Promise.all([app.name, ...names].map(async (name) => [foldCase(name.trim()), await find(name)] as const)))
  const idOf = ({ bundleId, name }: AppNamed) => (bundleId ?? found.get(foldCase(name.trim())))?.toLowerCase()
  const [wanted, id] = [foldCase(app.name.trim()), idOf(app)]
  return (other) => foldCase(other.name.trim()) === wanted || (id !== undefined && idOf(other) === id)
}
