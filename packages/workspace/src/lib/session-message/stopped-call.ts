import type { Stopper } from '../topics.ts'
import type { ToolPart } from './part.ts'

/** Who or what cut a call off. */
export type StopReason = Stopper | 'message' | 'timeout' | 'unknown'

/** What a stop writes on the calls that it cuts off, in place of a result. */
export const STOPPED_CALL_TEXTS: Readonly<Record<StopReason, string>> = {
  // The note for the model tells a chat's stop of its task from the person's.
  agent: 'This action was stopped by you.',
  person: 'This action was stopped by you.',
  app: 'This action was stopped because the app closed.',
  message: 'This action was stopped because a new message came in.',
  timeout: 'This action was stopped because it took too long.',
  unknown: 'This action was stopped before it finished.',
}

const { timeout: _, ...CUT_OFF } = STOPPED_CALL_TEXTS
const CUT_OFF_TEXTS: ReadonlySet<string | undefined> = new Set(Object.values(CUT_OFF))

/** Whether a call was cut off without a fault of its own. One that took too long has failed. */
export const wasCutOff = ({ errorText, state }: Pick<ToolPart, 'errorText' | 'state'>): boolean =>
  state === 'output-error' && CUT_OFF_TEXTS.has(errorText)
