import { LoggedActionSchema, type ActionToLog } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'

/** What of the person's doing only a window can see. */
const WINDOW_ACTION_KINDS = ['folder', 'chat', 'screen', 'error'] as const
type WindowActionKind = (typeof WINDOW_ACTION_KINDS)[number]
export type WindowAction = Extract<ActionToLog, { kind: WindowActionKind }>

const AT_ANY_TIME = { at: new Date(0).toISOString() }

/** A window's report as the action log takes it, or nothing. A window does not say when: the log stamps it. */
export function windowActionOf(sent: unknown): WindowAction | undefined {
  const read = LoggedActionSchema.safeParse({ ...(sent as object), ...AT_ANY_TIME }).data
  if (!read || !isSeenByWindow(read)) return undefined
  const { at: _, ...action } = read
  return action
}

const isSeenByWindow = <Action extends { kind: string }>(action: Action): action is Extract<Action, { kind: WindowActionKind }> =>
  WINDOW_ACTION_KINDS.some((kind) => kind === action.kind)
