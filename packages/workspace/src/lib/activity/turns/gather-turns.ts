import type { ActivityRow } from '../requests/activity-row.ts'

/** The longest pause between two requests of one turn. */
export const TURN_GAP_MS = 5 * 60_000

/** The fields that decide which turn a request belongs to. */
export type TurnRequest = Pick<ActivityRow, 'chatId' | 'purpose' | 'sessionId' | 'startedAt' | 'surface'>

/** An action of the person. Callers may add fields of their own. */
type OwnEntry = { kind: 'action'; at: number }
type RequestEntry<Request> = { kind: 'request'; at: number; request: Request }
/** The requests of one turn, newest first. `at` is the time of the newest. */
type Turn<Request> = { kind: 'turn'; at: number; requests: Request[] }

/**
 * Groups requests to models into turns. `entries` must be sorted newest first. A turn ends where the person did something, and where its
 * requests paused. Appending older entries can only add requests to a turn, never split one.
 */
export function gatherTurns<Own extends OwnEntry, Request extends TurnRequest>(
  entries: readonly (Own | RequestEntry<Request>)[],
): (Own | Turn<Request>)[] {
  const gathered: (Own | Turn<Request>)[] = []
  let open: { turn: Turn<Request>; oldestAt: number }[] = []
  for (const entry of entries) {
    if (entry.kind === 'action') {
      open = []
      gathered.push(entry)
      continue
    }
    const { at, request } = entry
    open = open.filter(({ oldestAt }) => oldestAt - at < TURN_GAP_MS)
    const continued = open.find(({ turn }) => continues(turn.requests[0], request))
    if (continued) {
      continued.turn.requests.push(request)
      continued.oldestAt = at
    } else {
      const turn: Turn<Request> = { kind: 'turn', at, requests: [request] }
      open.push({ turn, oldestAt: at })
      gathered.push(turn)
    }
  }
  return gathered
}

/**
 * Whether a request belongs to the turn whose newest request is `first`. Requests that a chat makes on the side, such as for its title,
 * join the turn.
 */
function continues(first: TurnRequest, request: TurnRequest): boolean {
  if (first.chatId === null && request.chatId === null) return first.surface === request.surface && first.purpose === request.purpose
  if (first.chatId !== request.chatId) return false
  return first.sessionId === null || request.sessionId === null || first.sessionId === request.sessionId
}
