import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { gatherTurns } from '@tesselwick/workspace/lib/activity/turns/gather-turns.ts'
import type { ListedRequest } from '../../../../../main/diagnostics/activity/procedures.ts'

export type { ListedRequest }

/** The requests of one piece of work, newest first. `id` is the id of that work. */
export type Turn = { id: string; requests: readonly ListedRequest[] }
export type ActionEntry = { kind: 'action'; id: string; at: number; action: PersonAction }
export type TurnEntry = { kind: 'turn'; id: string; at: number; turn: Turn }
export type Entry = ActionEntry | TurnEntry
/** A row of the list. `repeats` are the entries right before it that read the same and share its row. */
export type ListedEntry = Entry & { repeats?: readonly Entry[] }

/** What has been read of a log so far, newest first. `complete` means that there is nothing older. */
export type LoadedLog<Item> = { items: readonly Item[]; complete: boolean }
const NOTHING: LoadedLog<never> = { items: [], complete: true }

export type LogName = 'actions' | 'requests'
/** Which logs are read: requests to models, the person's actions, or both when undefined. */
export type TimelineView = 'ai' | 'yours' | undefined
type Timeline = {
  entries: Entry[]
  /** The logs that must be read further before anything older can be listed. */
  waitingOn: LogName[]
}

type Logs = { actions: LoadedLog<PersonAction>; requests: LoadedLog<ListedRequest>; view?: TimelineView }

const timeOfAction = ({ at }: PersonAction) => Date.parse(at)
const timeOfRequest = ({ startedAt }: ListedRequest) => startedAt

/**
 * Merges both logs, newest first, only as far back as both have been read. A later page therefore never inserts a row above one that is
 * already shown.
 */
export function timelineOf({ actions: own, requests: asked, view }: Logs): Timeline {
  const actions = view === 'ai' ? NOTHING : own
  const requests = view === 'yours' ? NOTHING : asked
  const reaches = { actions: reachOf(actions, timeOfAction), requests: reachOf(requests, timeOfRequest) }
  const cutOff = Math.max(reaches.actions, reaches.requests)
  // Actions come before requests of the same moment, and the next page may hold more actions of that moment.
  const isKnown = ({ startedAt }: ListedRequest) => startedAt >= cutOff && startedAt > reaches.actions
  const listed = [
    ...identified(actions.items).filter(({ action, at }) => at >= cutOff && action.kind !== 'capped'),
    ...requests.items.filter(isKnown).map((request) => ({ kind: 'request' as const, at: request.startedAt, request })),
  ]
  return {
    entries: gatherTurns(listed.toSorted((one, other) => other.at - one.at)).map((entry) => {
      if (entry.kind === 'action') return entry
      const { id } = entry.requests[0]
      return { kind: 'turn', id, at: entry.at, turn: { id, requests: entry.requests } }
    }),
    waitingOn: (['actions', 'requests'] as const).filter((log) => cutOff !== -Infinity && reaches[log] === cutOff),
  }
}

/** The time back to which a log has been read. */
function reachOf<Item>({ complete, items }: LoadedLog<Item>, timeOf: (item: Item) => number): number {
  if (complete) return -Infinity
  const oldest = items.at(-1)
  return oldest === undefined ? Infinity : timeOf(oldest)
}

/** Actions have no ids. Those of the same moment are numbered from the newest, so that reading an older page changes no id. */
function identified(actions: readonly PersonAction[]): ActionEntry[] {
  let moment: string | undefined
  let count = 0
  return actions.map((action) => {
    count = action.at === moment ? count + 1 : 0
    moment = action.at
    return { kind: 'action', id: `${action.at}#${count}`, at: timeOfAction(action), action }
  })
}

/** The model that answered, or else the one that was asked. */
export const modelOf = ({ modelRequested, modelServed }: Pick<ListedRequest, 'modelRequested' | 'modelServed'>): string | null =>
  modelServed || modelRequested
