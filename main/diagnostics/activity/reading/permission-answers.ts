/*
 * Turns the grants and denials kept in the permission settings into entries of the person's
 * activity. The answers of all chats are put into one list, cut to the asked span and sorted
 * before any title is looked up, so the lookups can stop once `limit` entries are found.
 */
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import type { ChatPermissions } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { chatTitle } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { onceEach } from '@tesselwick/shared/once-each.ts'
import { hasWorkspaceConfig } from '../../../base/workspace-config.ts'
import { readPermissionSettings, UnreadablePermissionsError } from '../../../permissions/settings.ts'

type PermissionAnswer = Extract<PersonAction, { kind: 'permission' }>
type Answer = Pick<PermissionAnswer, 'app' | 'did' | 'path'> & { at: Date }
type Span = { since: number; until: number; limit?: number }

/**
 * The person's answers on chats' cards from `since` to `until`, newest first. Answers that they took back since are gone, as are those of
 * chats without a title.
 */
export async function permissions({ limit = Infinity, since, until }: Span): Promise<PermissionAnswer[]> {
  // Both ends of the span are inclusive. Sorting has to come before the loop, since the limit
  // keeps the newest.
  const given = Object.entries(answeredChats())
    .filter(([id]) => ChatIdSchema.safeParse(id).success)
    .flatMap(([id, held]) => answersIn(held).map((answer) => ({ id, ...answer })))
    .filter(({ at }) => at.getTime() >= since && at.getTime() <= until)
    .toSorted((one, other) => other.at.getTime() - one.at.getTime())
  // A chat with several answers has its title looked up once.
  const titleOf = onceEach(chatTitle)
  const answers: PermissionAnswer[] = []
  for (const { at, id, ...answer } of given) {
    // Counts only answers that got a title. With a limit of 2 and an untitled chat behind the
    // newest of three answers, the other two are still returned.
    if (answers.length >= limit) break
    // A failed lookup drops that chat's answers and not the whole reading.
    const title = await titleOf(id).catch(() => undefined)
    if (title) answers.push({ kind: 'permission', id, title, ...answer, at: at.toISOString() })
  }
  return answers
}

function answeredChats(): Record<string, ChatPermissions> {
  if (!hasWorkspaceConfig()) return {}
  try {
    return readPermissionSettings().chats
  } catch (error) {
    // Unreadable settings count as no answers, so that the other sources of activity can still be
    // shown.
    if (error instanceof UnreadablePermissionsError) return {}
    throw error
  }
}

/** Files sent with a message are granted too, but aren't answers. */
const answersIn = ({ appGrants, denials, grants }: ChatPermissions): Answer[] => [
  ...grants.filter(({ source }) => source === 'card').map(({ grantedAt: at, path }) => ({ did: 'allowed' as const, path, at })),
  ...appGrants.map(({ app, grantedAt: at }) => ({ did: 'allowed' as const, app, at })),
  ...denials.map(({ deniedAt: at, kind, target }) => ({
    did: 'refused' as const,
    ...(kind === 'folder' ? { path: target } : { app: target }),
    at,
  })),
]
