import type { Room } from '../room.ts'
import { actionLog } from './activity/action-log.ts'

export const diagnosticsRoom = {
  procedures: {},
  leaving: () => [{ name: 'action log', withinMs: 500, run: () => actionLog().close() }],
} satisfies Room
