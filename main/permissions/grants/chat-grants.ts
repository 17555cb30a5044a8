import path from 'node:path'
import type { ChatPermissions } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { standingGrants } from '../rules/folder-rules.ts'
import { readPermissionSettings, updateChatPermissions } from '../settings.ts'

export type Grant = ChatPermissions['grants'][number]

/** The folders and files that the person gave to one chat, and did not close since. */
export const chatGrants = (chatId: string): Grant[] => standingGrants(readPermissionSettings(), chatId)

/** Gives a chat a folder, or one file. What it holds already keeps its moment. */
export async function addGrant(chatId: string, { kind, path: granted, source }: Pick<Grant, 'kind' | 'path' | 'source'>): Promise<Grant> {
  if (!path.isAbsolute(granted)) throw new Error(`${granted} is no absolute path`)
  const { grants } = await updateChatPermissions(chatId, (held) => {
    if (held.grants.some((grant) => isGrantOf(grant, granted, kind))) return held
    return { ...held, grants: [...held.grants, { path: granted, grantedAt: new Date(), ...(kind && { kind }), source }] }
  })
  const grant = grants.find((each) => isGrantOf(each, granted, kind))
  if (!grant) throw new Error(`${granted} was not granted`)
  return grant
}

/** A grant of a folder holds a file of the same path; one file's grant is no grant of a folder. */
const isGrantOf = (grant: Grant, granted: string, kind: Grant['kind']) =>
  path.resolve(grant.path) === path.resolve(granted) && (grant.kind === undefined || grant.kind === kind)

/** Records the person's "Not now" in a chat, or takes it back. */
export async function setDenied(chatId: string, kind: 'folder' | 'app', target: string, isDenied: boolean): Promise<void> {
  await updateChatPermissions(chatId, (held) => {
    const others = held.denials.filter((denial) => denial.kind !== kind || denial.target !== target)
    return { ...held, denials: isDenied ? [...others, { kind, target, deniedAt: new Date() }] : others }
  })
}
