import type { ChatStatus } from './chat-list-row.ts'

export type StatusFacts = {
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

/** How a chat stands. An ask from before the person's last words says less than how the turn since then ended. */
export function chatStatusOf(facts: StatusFacts): { status: ChatStatus; working: boolean; ownWorking: boolean } {
  const working = facts.ownTurn || facts.tasksAtWork || facts.wakeOnItsWay
  return { status: working ? 'working' : statusAtRest(facts), working, ownWorking: facts.ownTurn }
}

function statusAtRest({ askedAt, failed, limited, spokeAt, stopped }: StatusFacts): ChatStatus {
  if (askedAt !== undefined && askedAt >= spokeAt) return 'waiting'
  if (limited) return 'limited'
  if (failed) return 'failed'
  if (askedAt !== undefined) return 'waiting'
  return stopped ? 'stopped' : 'idle'
}
