import type { ActivityRow } from '../requests/activity-row.ts'

/** The longest pause between two requests of one turn. */
export const TURN_GAP_MS = 5 * 60_000

/** What of a request tells which turn it belongs to. */
export type TurnRequest = Pick<ActivityRow, 'chatId' | 'purpose' | 'sessionId' | 'startedAt' | 'surface'>

/** Something that the person did, with whatever else its reader keeps beside it. */
type OwnEntry = { kind: 'action'; at: number }
type RequestEntry<Request> = { kind: 'request'; at: number; request: Request }
/** The requests that one piece of work made, the newest first. It stands where its newest request does. */
type Turn<Request> = { kind: 'turn'; at: number; requests: Request[] }

/**
 * What happened, the newest first, with the requests to models gathered into turns. A turn ends where the person did something, and
 * where its work paused. More entries at the end change no turn but by adding to it.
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

/** Whether a request belongs to the turn whose newest one is `first`. What a chat asks beside its work, such as its name, joins that work. */
function continues(first: TurnRequest, request: TurnRequest): boolean {
  if (first.chatId === null && request.chatId === null) return first.surface === request.surface && first.purpose === request.purpose
  if (first.chatId !== request.chatId) return false
  return first.sessionId === null || request.sessionId === null || first.sessionId === request.sessionId
}
