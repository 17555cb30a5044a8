import type { DeviceId } from '../ids/device-id.ts'
import { OfferFeedbackOutputSchema } from '../agent-tools/tools/offer-feedback.ts'
import { connectAppResults } from '../agent-tools/tools/connect-app.ts'
import { answersAgain } from '../session-message/asked-again.ts'
import type { DataPartName } from '../session-message/data-parts/catalogue.ts'
import { CORRECTION_KIND } from '../session-message/data-parts/request-notes.ts'
import { goesOn } from '../session-message/broken-off.ts'
import type { SessionMessage } from '../session-message/message.ts'
import type { DataPart, SessionMessagePart, SourceDocumentPart, SourceUrlPart, TextPart, ToolPart } from '../session-message/part.ts'
import { dataPartVisibility, isDataPart, isToolPart } from '../session-message/predicates.ts'
import { thoughtStep, toolStep, type StepPart } from './step-part.ts'
import { isUnderWay } from './under-way.ts'

/** The computer that a message was written on; `here` for this one. */
export type WrittenOn = { device: DeviceId; here: boolean; name: string }

export type TranscriptPart = DataPart | SourceDocumentPart | SourceUrlPart | StepPart | TextPart | ToolPart

/** A message in the form that readers of the conversation get: text, cards and notes are complete, all other work consists of steps. */
export type TranscriptMessage = Omit<SessionMessage, 'parts' | 'role'> & {
  role: 'user' | 'assistant'
  parts: TranscriptPart[]
  /** Only on messages from the person, if known. */
  writtenOn?: WrittenOn
  /** Set on a reply that goes on where the last one broke off. */
  goesOn?: true
  /** Set on a reply that only follows up on the last one, because that had links that opened nothing. */
  corrects?: true
  /** Set on a reply to a question that was asked again, although other replies have followed the failed one. */
  answersAgain?: true
}

/**
 * Notes that aren't shown but that readers still need, in order to divide messages into turns, count work and draw it. All other hidden
 * notes stay in the main process. `dataPartVisibility` says which notes are shown.
 */
const READ_THOUGH_HIDDEN: ReadonlySet<string> = new Set<`data-${DataPartName}`>([
  'data-attachments',
  'data-fileVersions',
  'data-pageTakeover',
  'data-project',
  'data-questionAnswer',
  'data-ratingCard',
  'data-signedIn',
  'data-stepFacts',
  'data-viewContext',
  'data-workspaceInstructions',
  'data-workSummary',
])

/** Converts a message for readers. Undefined if it isn't part of the conversation. */
export function transcriptMessage(message: SessionMessage, writtenOn?: WrittenOn): TranscriptMessage | undefined {
  const { id, metadata, parts, role } = message
  if (role !== 'user' && role !== 'assistant') return undefined
  // Only unfinished calls matter for which one runs next.
  const underWay = parts.filter(isUnderWay)
  return {
    id,
    role,
    metadata,
    parts: parts.flatMap((part) => transcriptParts(part, underWay)),
    ...(role === 'user' && writtenOn ? { writtenOn } : {}),
    ...(goesOn(message) && { goesOn: true }),
    ...(corrects(message) && { corrects: true }),
    ...(answersAgain(message) && { answersAgain: true }),
  }
}

const corrects = ({ parts }: Pick<SessionMessage, 'parts'>) =>
  parts.some((part) => part.type === 'data-requestNote' && part.data.kind === CORRECTION_KIND)

/** Converts one stored part. `siblings` are the parts of its message. */
function transcriptParts(part: SessionMessagePart, siblings: readonly { type: string }[]): TranscriptPart[] {
  if (isToolPart(part)) return callParts(part, siblings)
  if (isDataPart(part)) return READ_THOUGH_HIDDEN.has(part.type) || dataPartVisibility(part) === 'always' ? [part] : []
  switch (part.type) {
    case 'reasoning': {
      const step = thoughtStep(part)
      return step ? [step] : []
    }
    case 'file':
    case 'step-start':
      return []
    default:
      return [part]
  }
}

/** Finished calls never change, and a reply may have hundreds, so each is only converted once. */
const readCalls = new WeakMap<ToolPart, TranscriptPart[]>()

function callParts(call: ToolPart, siblings: readonly { type: string }[]): TranscriptPart[] {
  const known = readCalls.get(call)
  if (known) return known
  const parts = [answeredByAPerson(call) ? call : toolStep(call, siblings)]
  if (!isUnderWay(call)) readCalls.set(call, parts)
  return parts
}

/** Whether a call is a card for the person to answer. Readers get such calls unchanged. */
function answeredByAPerson(call: ToolPart): boolean {
  switch (call.type) {
    case 'tool-choose':
      return call.state !== 'input-streaming' && call.state !== 'output-error'
    case 'tool-connect_app':
      return call.state === 'output-available' && connectAppResults(call.output).some(({ state }) => state !== 'failure')
    case 'tool-offer_feedback':
      return call.state === 'output-available' && OfferFeedbackOutputSchema.safeParse(call.output).data?.offered === true
    default:
      return false
  }
}
