/*
 * Merges the person's actions and the requests to models into one timeline of sentences for an
 * agent. Both are sorted newest first, gathered into turns, and then turned around, so that the
 * rows come out oldest first. Each row keeps the action or turn that its text was made from.
 */
import { onceEach } from '@tesselwick/shared/once-each.ts'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { listActivity } from '@tesselwick/workspace/lib/activity/requests/read-activity.ts'
import { gatherTurns } from '@tesselwick/workspace/lib/activity/turns/gather-turns.ts'
import { requestTurn, type RequestTurn } from '@tesselwick/workspace/lib/activity/turns/request-turn.ts'
import { chatTitle } from '@tesselwick/workspace/lib/chats/chat-info.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { withoutShownByAgents } from '../shown-by-agents.ts'
import { readActions } from './read-actions.ts'
import { actionSentence, turnSentence } from './sentences.ts'

/** A busy month of a chat at work. */
const REQUESTS_MAX = 20_000

export type AgentRow = { text: string } & ({ action: PersonAction } | { requests: RequestTurn })

/** What the person did and what their chats asked of models, the oldest first. `chatId` asks: that it is being read is no news to it. */
export async function rowsOf({ chatId, since, until }: { chatId: string; since: number; until: number }): Promise<AgentRow[]> {
  const [actions, requests] = await Promise.all([
    readActions({ since, until }),
    listActivity({ filter: { since, until }, limit: REQUESTS_MAX }),
  ])
  // `withoutShownByAgents` needs the oldest first, as `readActions` returns them, so the reversal
  // has to come after it. The sort is stable: actions of the same moment stay reversed here, and
  // the last reversal puts them back in order.
  const entries = [
    ...withoutShownByAgents(actions)
      .toReversed()
      .filter((action) => action.kind !== 'chat' || action.id !== chatId)
      .map((action) => ({ kind: 'action' as const, at: Date.parse(action.at), action })),
    ...requests.map((request) => ({ kind: 'request' as const, at: request.startedAt, request })),
  ].toSorted((one, other) => other.at - one.at)
  // An invalid id or a failed lookup gives no title instead of an error, so the turn still gets
  // its row.
  const titleOf = onceEach(async (id) => (ChatIdSchema.safeParse(id).success ? chatTitle(id).catch(() => undefined) : undefined))
  const rows: AgentRow[] = []
  for (const entry of gatherTurns(entries).toReversed()) {
    if (entry.kind === 'action') rows.push({ action: entry.action, text: actionSentence(entry.action) })
    else {
      // Awaited one at a time, which keeps the rows in the order of the entries.
      const turn = await requestTurn(entry.requests, titleOf)
      rows.push({ requests: turn, text: turnSentence(turn) })
    }
  }
  return rows
}
