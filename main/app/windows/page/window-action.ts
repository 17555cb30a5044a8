import { LoggedActionSchema, type ActionToLog } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'

/** Actions of the person that only a window can see. */
const WINDOW_ACTION_KINDS = ['folder', 'chat', 'screen', 'error'] as const
type WindowActionKind = (typeof WINDOW_ACTION_KINDS)[number]
export type WindowAction = Extract<ActionToLog, { kind: WindowActionKind }>

const AT_ANY_TIME = { at: new Date(0).toISOString() }

/** Converts a window's report for the action log, or returns nothing if it is invalid. The log adds the time. */
export function windowActionOf(sent: unknown): WindowAction | undefined {
  const read = LoggedActionSchema.safeParse({ ...(sent as object), ...AT_ANY_TIME }).data
  if (!read || !isSeenByWindow(read)) return undefined
  const { at: _, ...action } = read
  return action
}

const isSeenByWindow = <Action extends { kind: string }>(action: Action): action is Extract<Action, { kind: WindowActionKind }> =>
  WINDOW_ACTION_KINDS.some((kind) => kind === action.kind)
