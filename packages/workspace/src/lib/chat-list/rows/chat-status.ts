import type { ChatStatus } from './chat-list-row.ts'

/** Labels for a chat's state. Without one, the latest text alone could look as if everything had gone well. */
export const STANDING = {
  waiting: 'Needs you',
  failed: 'Couldn’t finish',
  limited: 'Stopped at a usage limit',
  stopped: 'Stopped by you',
  'cut-off': 'Interrupted when Tesselwick closed',
} satisfies Partial<Record<ChatStatus, string>>

type StatusFacts = {
  /** When the newest open ask was raised. */
  askedAt?: number
  /** The app ended during the last turn. */
  cutOff: boolean
  /** `failed`, `limited` and `stopped` say how the last turn ended, if not well. */
  failed: boolean
  limited: boolean
  stopped: boolean
  /** The chat's own agent is in a turn. */
  ownTurn: boolean
  /** When the person last wrote. */
  spokeAt: number
  tasksAtWork: boolean
  /** The agent is about to continue on its own. */
  wakeOnItsWay: boolean
}

/**
 * Works out a chat's status. An open ask matters more than any work or words since: what asked, such as a task, stands still until it is
 * answered. Only a turn that the person began later, and that failed, matters more.
 */
export function chatStatusOf(facts: StatusFacts): { status: ChatStatus; working: boolean; ownWorking: boolean } {
  const { ownTurn, tasksAtWork, wakeOnItsWay } = facts
  const working = ownTurn || tasksAtWork || wakeOnItsWay
  return { status: statusFrom(facts, working), working, ownWorking: ownTurn }
}

function statusFrom({ askedAt, cutOff, failed, limited, spokeAt, stopped }: StatusFacts, working: boolean): ChatStatus {
  const hasFailed = !working && (limited || failed)
  if (askedAt !== undefined && !(hasFailed && askedAt < spokeAt)) return 'waiting'
  if (working) return 'working'
  if (limited) return 'limited'
  if (failed) return 'failed'
  if (stopped) return 'stopped'
  return cutOff ? 'cut-off' : 'idle'
}
