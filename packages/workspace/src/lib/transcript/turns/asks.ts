import { ChooseOutputSchema } from '../../agent-tools/tools/choose.ts'
import { askedOnCard } from '../../agent-tools/tools/connect-app.ts'
import { OfferFeedbackOutputSchema } from '../../agent-tools/tools/offer-feedback.ts'
import type { ToolPart } from '../../session-message/part.ts'
import type { TranscriptPart } from '../transcript-message.ts'

/**
 * Whether a card is still waiting for the person's answer. `later` is what the turn recorded after the card. `writtenPast`: the person has
 * started another turn since.
 */
export function stillAsks(part: ToolPart, later: readonly TranscriptPart[], writtenPast: boolean): boolean {
  const isAnswerable = part.state === 'output-available'
  if (part.type === 'tool-choose') {
    if (writtenPast) return false
    const output = isAnswerable ? ChooseOutputSchema.safeParse(part.output).data : undefined
    return !output?.answer && !output?.inReply
  }
  if (part.type !== 'tool-connect_app') return false
  if (!isAnswerable) return true
  const asked = askedOnCard(part.output)
  if (!asked.length) return false
  // After a failed sign-in, the card still offers another try or the service's website, until the person writes on.
  const settles = writtenPast ? [...SETTLED, 'failed'] : SETTLED
  const settled = new Set(later.flatMap((news) => appsThatAre(settles, news)))
  return asked.some(({ slug }) => !settled.has(slug))
}

const SETTLED = ['connected', 'declined', 'removed']

/** The apps for which a note reports one of these events. */
function appsThatAre(wanted: readonly string[], part: TranscriptPart): string[] {
  if (part.type !== 'data-appEvent') return []
  const { events, signIns = [] } = part.data
  return [
    ...events.flatMap(({ event, slug }) => (wanted.includes(event) ? [slug] : [])),
    ...signIns.flatMap(({ slug, standing }) => (wanted.includes(standing) ? [slug] : [])),
  ]
}

/** Whether an offer to send feedback is still open. It stays visible until the person accepts it, dismisses it or writes on. */
export function isOpenOffer(part: ToolPart, writtenPast: boolean): boolean {
  if (part.type !== 'tool-offer_feedback' || writtenPast) return false
  const output = OfferFeedbackOutputSchema.safeParse(part.output).data
  return output?.offered === true && output.outcome === undefined
}
