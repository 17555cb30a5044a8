/*
 * Draws one row for each pending problem, in the same layout as the notices, with a button to
 * report it and one to dismiss it. Neither button removes a row here: the rows follow the problems
 * passed in, so a row stays until its problem has left that list.
 */
import { useMutation } from '@tanstack/react-query'
import { TriangleAlert } from 'lucide-react'
import type { PendingProblem } from '../../../shared/problem-reports/reports.ts'
import { openReportDialog } from '../../common/problem-reports/open.ts'
import { pendingProblemReport } from '../../common/problem-reports/requests.ts'
import { rpcClient } from '../../common/base/rpc/client.ts'
import { toast } from '../../kit/ui/toast/index.ts'
import { BellRow, formatWhen, handKeyboardOn } from './notice-row.tsx'

/**
 * Looked up by the problem's kind, so another kind needs an entry here before its row can be
 * drawn.
 */
const TEXTS = {
  crash: { title: 'Tesselwick quit unexpectedly', body: 'Sending a report helps us fix what went wrong.' },
  hang: {
    title: 'Tesselwick didn’t close properly',
    body: 'It may have stopped responding before it was quit. A report helps us find out why.',
  },
}

/** Lists earlier runs that crashed or hung, until the person reports or dismisses them. */
export function ProblemItems({ onReport, problems }: { onReport: () => void; problems: readonly PendingProblem[] }) {
  const report = (problem: PendingProblem) => {
    // Lets the list close before the report dialog opens.
    onReport()
    openReportDialog(pendingProblemReport(problem))
  }
  return problems.map((problem) => <ProblemItem key={problem.fingerprint} onReport={() => report(problem)} problem={problem} />)
}

type ProblemItemProps = { problem: Pick<PendingProblem, 'fingerprint' | 'kind' | 'lastAt'>; onReport: () => void }

function ProblemItem({ onReport, problem: { fingerprint, kind, lastAt } }: ProblemItemProps) {
  const { body, title } = TEXTS[kind]
  // While a dismissal is pending the row is dimmed and its close button does nothing, so a second
  // click sends no second call. After a failure the button works again.
  const dismissing = useMutation(
    rpcClient.problems.dismiss.mutationOptions({ onError: (cause) => toast.error('Couldn’t dismiss the problem', { cause }) }),
  )
  return (
    <div ref={handKeyboardOn}>
      <BellRow
        action={{ label: 'Send a report', run: onReport }}
        body={body}
        close={{ isBusy: dismissing.isPending, label: `Dismiss “${title}”`, run: () => dismissing.mutate({ fingerprint }) }}
        icon={TriangleAlert}
        title={title}
        tone="danger"
        when={formatWhen(lastAt)}
      />
    </div>
  )
}
