import path from 'node:path'
import { onceEach } from '@tesselwick/shared/once-each.ts'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import type { ActivityRow } from '@tesselwick/workspace/lib/activity/requests/activity-row.ts'
import { listActivity } from '@tesselwick/workspace/lib/activity/requests/read-activity.ts'
import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { markOfWorkspace, wasSharedAt } from '../sharing.ts'
import { withoutShownByAgents } from '../shown-by-agents.ts'
import { readActions } from './read-actions.ts'

// What agents may read of the person's activity: what was done in the open workspace while the person shared it. What belongs to a chat is
// gone with that chat. The person's own Activity screen shows everything.

type Span = { since: number; until: number }

/** About a month of a busy chat. */
const REQUESTS_MAX = 20_000

/** What the person did from `since` to `until`, oldest first. */
export async function sharedActions(span: Span): Promise<PersonAction[]> {
  const workspace = markOfWorkspace()
  if (workspace === undefined) return []
  const isThere = chatLookup()
  return withoutShownByAgents(await readActions({ ...span, workspace })).filter(
    (action) => wasSharedAt(Date.parse(action.at)) && chatsOf(action).every(isThere),
  )
}

/** What this computer asked of models, newest first. Whether the person shared what they did on another computer isn't known here. */
export async function sharedRequests(span: Span): Promise<ActivityRow[]> {
  const requests = await listActivity({ filter: { ...span, device: [getWorkspaceConfig().deviceId] }, limit: REQUESTS_MAX })
  const isThere = chatLookup()
  return requests.filter(({ chatId, startedAt }) => wasSharedAt(startedAt) && (chatId === null || isThere(chatId)))
}

/** Finds each chat only once. */
const chatLookup = () => onceEach((id) => ChatIdSchema.safeParse(id).success && resolveChat(id) !== undefined)

/** The chats that an action names, or in whose folders it happened. */
function chatsOf(action: PersonAction): string[] {
  const { chatsDir, workFoldersDir } = getWorkspaceConfig()
  const { from, path: only, paths = [], to } = action as { from?: string; path?: string; paths?: string[]; to?: string }
  const owners = [from, to, only, ...paths].flatMap((place = '') =>
    [chatsDir, workFoldersDir].flatMap((folder) => ChatIdSchema.safeParse(path.relative(folder, place).split(path.sep)[0]).data ?? []),
  )
  return action.kind === 'chat' || action.kind === 'permission' ? [action.id, ...owners] : owners
}
