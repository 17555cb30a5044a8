import { openReportDialog } from '../../common/problem-reports/open.ts'
import { feedbackReport } from '../../common/problem-reports/requests.ts'
import { useFeedbackName } from '../../features/feedback/use-feedback-name.ts'
import { RailMegaphoneIcon } from '../../kit/ui/rail-megaphone-icon.tsx'
import { ToolbarTooltip } from '../../kit/ui/toolbar-tooltip.tsx'

export function RailFeedback() {
  const name = useFeedbackName()
  return (
    <ToolbarTooltip label={name}>
      <button
        aria-label={name}
        className="grid size-9 place-items-center rounded-md text-muted-foreground hover:bg-accent hover:text-foreground"
        onClick={() => openReportDialog(feedbackReport({ surface: 'rail' }))}
        type="button"
      >
        <RailMegaphoneIcon className="size-5" />
      </button>
    </ToolbarTooltip>
  )
}
