import type { LoggedAction, PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { MAX_ACTION_ROWS } from '@tesselwick/workspace/lib/session-message/data-parts/context-notes.ts'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import { isTypedByUser } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { sharedActions } from '../../diagnostics/activity/reading/shared-activity.ts'
import { mayShareActions } from '../../diagnostics/activity/sharing.ts'
import type { ContextPartMaker } from '../contracts.ts'

/** Older actions say nothing about what the person means now. */
const NOTE_WINDOW_MS = 60 * 60_000

type Row = DataParts['actions']['rows'][number]

/**
 * Tells what the person did in the app since their last message here, if they share this with chats. A task that gets another message is
 * told the rest.
 */
export const createActionsPart: ContextPartMaker = async ({ chatId, createdAt, history }) => {
  if (!mayShareActions()) return []
  const sentAt = createdAt.getTime()
  const before = history.findLast(
    (message) => message.role === 'user' && (isTypedByUser(message) || message.parts.some(({ type }) => type === 'data-actions')),
  )
  const since = Math.max(sentAt - NOTE_WINDOW_MS, (before?.metadata.createdAt.getTime() ?? -Infinity) + 1)
  const rows = actionsNoteRows(await sharedActions({ since, until: sentAt }), { chatId, sentAt })
  return rows.length ? [{ type: 'data-actions', data: { rows } }] : []
}

/**
 * Returns actions without names, oldest first, with repeated ones merged. Names would draw the agent's attention to things that the person
 * merely looked at.
 */
export function actionsNoteRows(
  actions: readonly (LoggedAction | PersonAction)[],
  { chatId, sentAt }: { chatId: string; sentAt: number },
): Row[] {
  const rows: Row[] = []
  for (const action of actions) {
    const kind = noteKindOf(action)
    // The chat's own agent already got the answers to its cards.
    if (!kind || ((action.kind === 'chat' || action.kind === 'permission') && action.id === chatId)) continue
    const minutes = Math.max(0, Math.floor((sentAt - Date.parse(action.at)) / 60_000))
    const last = rows.at(-1)
    if (last?.kind === kind) Object.assign(last, { count: last.count + countOf(action), minutes })
    else rows.push({ count: countOf(action), kind, minutes })
  }
  return rows.slice(-MAX_ACTION_ROWS)
}

function noteKindOf(action: LoggedAction | PersonAction): Row['kind'] | undefined {
  switch (action.kind) {
    case 'app':
      return action.did === 'signed in' ? 'app-signed-in' : action.did === 'disconnected' ? 'app-disconnected' : 'app-sign-in-failed'
    case 'capped':
    case 'screen':
      return undefined
    case 'permission':
      return `permission-${action.did}-${action.path === undefined ? 'app' : 'folder'}`
    default:
      return action.kind
  }
}

function countOf(action: LoggedAction | PersonAction): number {
  if (action.kind === 'copy' || action.kind === 'move') return action.names.length + (action.more ?? 0)
  return action.kind === 'trash' ? action.paths.length + (action.more ?? 0) : 1
}
