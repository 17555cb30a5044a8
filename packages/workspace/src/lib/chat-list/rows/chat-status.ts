import type { ChatStatus } from './chat-list-row.ts'

type StatusFacts = {
  /** When the newest open ask was put to the person. */
  askedAt?: number
  /** How the last turn ended, if not well. */
  failed: boolean
  limited: boolean
  stopped: boolean
  /** The chat's own agent is in a turn. */
  ownTurn: boolean
  /** When the person last wrote. */
  spokeAt: number
  tasksAtWork: boolean
  /** The agent is about to go on by itself. */
  wakeOnItsWay: boolean
}

/**
 * How a chat stands. What the agent asks since the person last wrote comes before the tasks that go on meanwhile, and an older ask says
 * less than how the turn since then ended.
 */
export function chatStatusOf(facts: StatusFacts): { status: ChatStatus; working: boolean; ownWorking: boolean } {
  const { ownTurn, tasksAtWork, wakeOnItsWay } = facts
  const working = ownTurn || tasksAtWork || wakeOnItsWay
  return { status: ownTurn || wakeOnItsWay ? 'working' : statusAtRest(facts), working, ownWorking: ownTurn }
}

function statusAtRest({ askedAt, failed, limited, spokeAt, stopped, tasksAtWork }: StatusFacts): ChatStatus {
  if (askedAt !== undefined && askedAt >= spokeAt) return 'waiting'
  if (tasksAtWork) return 'working'
  if (limited) return 'limited'
  if (failed) return 'failed'
  if (askedAt !== undefined) return 'waiting'
  return stopped ? 'stopped' : 'idle'
}
