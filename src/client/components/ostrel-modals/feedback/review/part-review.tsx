/*
 * Picks the view for one part of feedback by the kind of its item. Chat, actions and diagnostics
 * have views of their own, and a write-up is shown as the plain text of its files.
 */
import { useQuery } from '@tanstack/react-query'
import type { FeedbackItem } from '../../../../../shared/problem-reports/reports.ts'
import type { capturesOf } from '../../../../lib/problem-reports/send-feedback.ts'
import { rpcClient } from '../../../../rpc/client.ts'
import { Spinner } from '../../../ui/spinner.tsx'
import { ActionsReview } from './actions-review.tsx'
import { ChatReview } from './chat-review.tsx'
import { DiagnosticsReview } from './diagnostics-review.tsx'
import { FieldList } from './field-list.tsx'
import { flatten } from './fields.ts'

type Captures = ReturnType<typeof capturesOf>
type PartReviewProps = { captures: Captures; item: FeedbackItem | undefined; readAt: number }

/** A part of feedback exactly as it goes; without an item, what is told of the captures among its pictures. */
export function PartReview({ captures, item, readAt }: PartReviewProps) {
  // Without an item the kind is undefined, which leads to the captures. There is no default, so a
  // new kind needs its own case.
  switch (item?.kind) {
    case undefined:
      return <CapturesReview captures={captures} />
    case 'chat':
      return <ChatReview item={item} />
    case 'actions':
      return <ActionsReview item={item} readAt={readAt} />
    case 'diagnostics':
      return <DiagnosticsReview item={item} />
    case 'writeup':
      return (
        <div className="whitespace-pre-wrap wrap-anywhere text-base select-text">{item.files.map(({ content }) => content).join('\n')}</div>
      )
  }
}

function CapturesReview({ captures }: { captures: Captures }) {
  // The captures are the query's input and so part of its key: another set is described anew.
  const { data, isError } = useQuery(rpcClient.problems.describeCaptures.queryOptions({ input: { captures } }))
  // Tested before `data`, which is undefined after a failure too and would leave the spinner
  // turning.
  if (isError) return <p className="text-destructive-ink">Couldn’t read what is told of them.</p>
  return data ? <FieldList fields={flatten(JSON.parse(data.content))} /> : <Spinner />
}
