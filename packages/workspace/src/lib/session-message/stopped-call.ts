import type { Stopper } from '../topics.ts'
import type { ToolPart } from './part.ts'

export type StopReason = Stopper | 'message' | 'question' | 'timeout' | 'unknown'

/** The text that replaces the result of a stopped call. */
export const STOPPED_CALL_TEXTS: Readonly<Record<StopReason, string>> = {
  // The same text as for `person`. The note for the model says who stopped the call.
  agent: 'This action was stopped by you.',
  person: 'This action was stopped by you.',
  app: 'This action was stopped because the app closed.',
  message: 'This action was stopped because a new message came in.',
  question: 'This action was not done, because the person has to answer the question on the card first.',
  timeout: 'This action was stopped because it took too long.',
  unknown: 'This action was stopped before it finished.',
}

const REASONS = (Object.keys(STOPPED_CALL_TEXTS) as StopReason[]).filter((reason) => reason !== 'agent')

/** Who or what cut a call off; nothing for one that ended by itself. */
export function stopOf({ errorText, metadata, state }: Pick<ToolPart, 'errorText' | 'metadata' | 'state'>): StopReason | undefined {
  if (state !== 'output-error') return undefined
  return metadata.stoppedBy ?? REASONS.find((reason) => STOPPED_CALL_TEXTS[reason] === errorText)
}
