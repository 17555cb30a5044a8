import path from 'node:path'
import type { ChatPermissions } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { chatPermissionsIn, readPermissionSettings, updateChatPermissions } from '../settings.ts'

export type Grant = ChatPermissions['grants'][number]

/** The folders and files that the person gave to one chat. */
export const chatGrants = (chatId: string): Grant[] => chatPermissionsIn(readPermissionSettings(), chatId).grants

type NewGrant = Pick<Grant, 'kind' | 'path' | 'source'>

/** Gives a chat access to a folder or a single file. An existing grant keeps its date. */
export async function addGrant(chatId: string, given: NewGrant): Promise<Grant> {
  const grant = (await addGrants(chatId, [given])).find((each) => isGrantOf(each, given))
  if (!grant) throw new Error(`${given.path} was not granted`)
  return grant
}

/** Adds several grants at once. Returns all grants that the chat has. */
export async function addGrants(chatId: string, given: readonly NewGrant[]): Promise<readonly Grant[]> {
  for (const { path: granted } of given) if (!path.isAbsolute(granted)) throw new Error(`${granted} is no absolute path`)
  const { grants } = await updateChatPermissions(chatId, (held) => {
    const added = given.filter((each) => !held.grants.some((grant) => isGrantOf(grant, each)))
    return { ...held, grants: [...held.grants, ...added.map((each) => ({ ...each, grantedAt: new Date() }))] }
  })
  return grants
}

/** A grant for a folder also covers a file at the same path. A grant for a file never covers a folder. */
const isGrantOf = (grant: Grant, given: NewGrant) =>
  path.resolve(grant.path) === path.resolve(given.path) && (grant.kind === undefined || grant.kind === given.kind)

/** Revokes a chat's access to a path. The agent has to ask for it again. */
export async function removeGrant(chatId: string, granted: string): Promise<void> {
  await updateChatPermissions(chatId, (held) => ({ ...held, grants: held.grants.filter((grant) => grant.path !== granted) }))
}

/** Lets the agent ask again for what the person said "Not now" to, because they have written a message since. */
export async function letAskAgain(chatId: string): Promise<void> {
  if (!chatPermissionsIn(readPermissionSettings(), chatId).denials.some(({ asksAgain }) => !asksAgain)) return
  await updateChatPermissions(chatId, (held) => ({ ...held, denials: held.denials.map((denial) => ({ ...denial, asksAgain: true })) }))
}

/** Records that the person said "Not now" to something in a chat, or removes that answer. */
export async function setDenied(chatId: string, kind: 'folder' | 'app', target: string, isDenied: boolean): Promise<void> {
  await updateChatPermissions(chatId, (held) => {
    const others = held.denials.filter((denial) => denial.kind !== kind || denial.target !== target)
    return { ...held, denials: isDenied ? [...others, { kind, target, deniedAt: new Date() }] : others }
  })
}
