import type { Room } from '../room.ts'
import { actionLog } from './activity/action-log.ts'
import { pendingProblems } from './pending-problems/procedures.ts'

export const diagnosticsRoom = {
  procedures: { problems: { ...pendingProblems } },
  leaving: () => [{ name: 'action log', withinMs: 500, run: () => actionLog().close() }],
} satisfies Room
