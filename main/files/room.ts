import type { Room } from '../room.ts'
import { createComputerProcedures } from './procedures.ts'
import type { ViewRule } from './view-rule.ts'

/** `viewRule` says which files the app shows, for the workspace that is open. */
export const filesRoom = (viewRule: () => ViewRule) =>
  ({ procedures: { workspace: { computer: createComputerProcedures(viewRule) } } }) satisfies Room
