/*
 * Lists the actions in a feedback item, each with its time, icon and words, under a line naming
 * the span they cover. The rows are read back from the content of the item's first file, so they
 * show what that file holds.
 */
import { isRecord } from '@tesselwick/shared/is-record.ts'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { osConventions } from '../../../../../shared/os-conventions.ts'
import { FEEDBACK_ACTIONS_MS, type FeedbackItem } from '../../../../../shared/problem-reports/reports.ts'
import { CLOCK_TIME } from '../../../../lib/format-time.ts'
import { ActionIcon } from '../../../activity/marks.tsx'
import { actionText } from '../../../activity/row-words.ts'

/** What the person did, as it goes. `readAt` is when it was read. */
export const ActionsReview = ({ item, readAt }: { item: FeedbackItem; readAt: number }) => (
  <div className="flex flex-col gap-2">
    <p className="text-muted-foreground">
      From {CLOCK_TIME.format(readAt - FEEDBACK_ACTIONS_MS)} to {CLOCK_TIME.format(readAt)}, exactly as we’ll see it.
    </p>
    <ul>
      {sentActions(item).map((action, index) => {
        const { context, title } = actionText(action, osConventions())
        return (
          <li className="flex min-h-7 items-center gap-2" key={index}>
            <time className="w-16 shrink-0 text-xs text-muted-foreground tabular-nums">{CLOCK_TIME.format(Date.parse(action.at))}</time>
            <ActionIcon action={action} className="shrink-0" />
            <span className="truncate">{title}</span>
            <span className="min-w-0 flex-1 truncate text-xs text-muted-foreground">{context}</span>
          </li>
        )
      })}
    </ul>
  </div>
)

/** The main process wrote them, and left out of them what a stored action always has. */
function sentActions({ files }: FeedbackItem): PersonAction[] {
  // One JSON record stands on each line. A missing file becomes '', which splits into one empty
  // line and gives no rows; a closing line break is skipped the same way.
  return (files[0]?.content ?? '').split('\n').flatMap((line) => {
    if (!line) return []
    const action = JSON.parse(line) as unknown
    // Only `at` is checked, as the row parses it for its time. The cast promises more than that:
    // other fields may be absent.
    return isRecord(action) && typeof action.at === 'string' ? [action as PersonAction] : []
  })
}
