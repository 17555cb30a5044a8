/*
 * Shows an agent's feedback offer with two buttons until the tool call's output carries an
 * outcome, then one line that tells how it ended. The card keeps no answer of its own: `settle`
 * sends it to the server, and the text changes once `part` arrives with the outcome.
 */
import { useMutation } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { openReportDialog } from '../../../common/problem-reports/open.ts'
import { feedbackReport } from '../../../common/problem-reports/requests.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { toolInputOf, toolOutputOf } from '../tool-cards/cards/call-fields.ts'
import { ToolOfferFeedback } from '../tool-cards/cards/other-cards.tsx'
import type { ToolCardProps } from '../../../common/chats/contexts.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'

type Outcome = 'sent' | 'dismissed'

/** An agent's offer to report to Tesselwick's makers what happened. The person can accept or dismiss it. */
export function FeedbackOfferCard({ chatId, part }: ToolCardProps) {
  const { isPending, mutate } = useMutation(
    rpcClient.workspace.feedbackOffers.settle.mutationOptions({
      onError: (cause) => toast.error('Couldn’t dismiss this', { cause }),
    }),
  )
  const output = toolOutputOf('offer_feedback', part)
  // The defaults let the card and the report work when the input lacks a title or text.
  const { title = 'What happened', writeup = '' } = toolInputOf('offer_feedback', part)
  const { id: partId, messageId, sessionId } = part.metadata
  // Undefined stands for an offer that is still open, which is what brings up the buttons.
  const outcome = output?.offered ? output.outcome : undefined
  const settle = (how: Outcome) => mutate({ id: chatId as ChatId, messageId, outcome: how, partId, sessionId })
  // Opening the dialog settles nothing. Only `onSent` records 'sent', so someone who closes the
  // dialog without sending can still choose either button.
  const review = () =>
    openReportDialog(feedbackReport({ chatId, surface: 'agent-offer', writeup: { title, text: writeup }, onSent: () => settle('sent') }))
  return (
    <ToolOfferFeedback part={part}>
      {outcome === undefined && chatId !== undefined ? (
        <div className="flex flex-wrap items-center gap-2 pt-2.5 select-none">
          <span className="basis-full text-sm text-soft-foreground">Would you like to tell us about it?</span>
          <Button onClick={review} size="sm" type="button">
            Review and send…
          </Button>
          <Button disabled={isPending} onClick={() => settle('dismissed')} size="sm" type="button" variant="ghost">
            Not now
          </Button>
        </div>
      ) : (
        <p className="pt-1 text-xs text-muted-foreground">{outcome === 'sent' ? 'You sent this to us.' : 'You didn’t send this.'}</p>
      )}
    </ToolOfferFeedback>
  )
}
