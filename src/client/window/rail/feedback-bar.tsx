import { feedbackLabel, type FeedbackDraft } from '../../common/problem-reports/draft.ts'
import { openReportDialog } from '../../common/problem-reports/open.ts'
import { discardFeedback } from '../../common/problem-reports/send-feedback.ts'
import { RailMegaphoneIcon } from '../../kit/ui/rail-megaphone-icon.tsx'
import { FootBar, type FootBarPlacement } from '../frame/foot-bar.tsx'

/** Minimised feedback. */
export const FeedbackBar = ({ draft, placement }: { draft: FeedbackDraft; placement: FootBarPlacement }) => (
  <FootBar
    closeLabel="Discard feedback"
    icon={<RailMegaphoneIcon className="size-4 shrink-0" />}
    label={feedbackLabel(draft)}
    onClose={() => discardFeedback(draft)}
    onOpen={() => openReportDialog(draft.request)}
    placement={placement}
  />
)
