import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import type { ToolResult } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import {
  OfferFeedbackInputSchema,
  OfferFeedbackOutputSchema,
  type OfferFeedbackOutput,
} from '@tesselwick/workspace/lib/agent-tools/tools/offer-feedback.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { readJsonRecord, updateJsonRecord, type JsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { rm } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { chatAsks } from '../asks/chat-asks.ts'
import { callerRole } from '../capabilities/availability.ts'
import { defineCapability } from '../capabilities/capability.ts'
import { modelTool } from './model-tool.ts'

/** The shortest time between two offers on one computer, across all chats. */
export const FEEDBACK_OFFER_GAP_MS = 3 * 24 * 60 * 60_000

type Refusal = Extract<OfferFeedbackOutput, { offered: false }>['reason']

const DESCRIPTION = `Offers the user, on a card, to send the makers of this app a write-up of something that went wrong with the app itself, or that it could not do. Nothing is sent unless they choose to.

- Offer once the work is done or cannot go on, never in the middle of it.
- It is not for mistakes in your own work, nor for faults of other services.`

export const OfferFeedback = modelTool(
  defineCapability({
    name: 'feedback.offer',
    summary: 'Offers the user to send feedback about what happened.',
    input: OfferFeedbackInputSchema,
    surfaces: {
      tool: {
        name: TOOL_NAMES.offerFeedback,
        description: DESCRIPTION,
        readOnly: false,
        output: OfferFeedbackOutputSchema,
        timeoutMs: () => 10_000,
        async execute({ chatId, sessionId }): Promise<ToolResult<OfferFeedbackOutput>> {
          const refused = (reason: Refusal) => ok({ offered: false as const, reason })
          if (callerRole(chatId, sessionId) === 'task') return refused('background')
          if (offeredIn(await chatAsks().history(chatId, sessionId))) return refused('this-chat')
          const refusal = await recordFeedbackOffer(new Date())
          return refusal ? refused(refusal) : ok({ offered: true })
        },
        toModelOutput: ({ output }) => ({ type: 'text', value: output.offered ? OFFERED : REFUSED[output.reason] }),
      },
    },
  }),
)

const OFFERED = 'The offer is on a card in the conversation. It is the user’s to take up: do not mention it again, and go on.'
const REFUSED: Record<Refusal, string> = {
  background: 'No card was shown: you run in the background, where nobody sees one. Go on.',
  'this-chat': 'No card was shown: this conversation had its offer. Do not offer again here.',
  recent: 'No card was shown: the user was asked for feedback not long ago. Do not offer again here.',
  off: 'No card was shown: the user does not want to be asked for feedback. Do not offer again.',
}

/** Adds what the person did with the card to the call that offered it. Returns any other part unchanged. */
export function withOfferOutcome(part: SessionMessagePart, outcome: 'sent' | 'dismissed'): SessionMessagePart {
  return isShownOffer(part) ? { ...part, output: { offered: true, outcome } } : part
}

/** Whether the chat has already shown an offer's card. */
function offeredIn(messages: readonly SessionMessage[]): boolean {
  return messages.some(({ parts }) => parts.some(isShownOffer))
}

function isShownOffer(part: SessionMessagePart): part is ToolPart {
  if (!isToolPart(part) || part.type !== `tool-${TOOL_NAMES.offerFeedback}` || part.state !== 'output-available') return false
  return OfferFeedbackOutputSchema.safeParse(part.output).data?.offered === true
}

/** Returns why an offer would show no card now, if so. */
function feedbackOfferRefusal(last: Date | undefined, mayOffer: boolean, now: Date): Extract<Refusal, 'off' | 'recent'> | undefined {
  if (!mayOffer) return 'off'
  // A time far in the future comes from a clock that was wrong, so it doesn't count.
  return last && Math.abs(now.getTime() - last.getTime()) < FEEDBACK_OFFER_GAP_MS ? 'recent' : undefined
}

const offersFile = () => path.join(getWorkspaceConfig().workspaceMachineDir, WORKSPACE_MACHINE_ENTRIES.feedbackOffers)

function lastOfferIn({ lastOfferedAt }: JsonRecord): Date | undefined {
  const at = typeof lastOfferedAt === 'string' ? new Date(lastOfferedAt) : undefined
  return at && !Number.isNaN(at.getTime()) ? at : undefined
}

/** Records an offer, or returns why none may be made. Checks and writes in one turn, so that only one of two chats can offer. */
export function recordFeedbackOffer(now: Date): Promise<Refusal | undefined> {
  const file = offersFile()
  const mayOffer = getWorkspaceConfig().mayOfferFeedback?.() ?? true
  return inTurn(`feedback offer ${file}`, async () => {
    // A damaged record must not block offers forever.
    if ((await readJsonRecord(file)).kind === 'unreadable') await rm(file, { force: true })
    let refusal: Refusal | undefined
    await updateJsonRecord(file, (record) => {
      refusal = feedbackOfferRefusal(lastOfferIn(record), mayOffer, now)
      return refusal ? undefined : { lastOfferedAt: now.toISOString() }
    })
    return refusal
  })
}
