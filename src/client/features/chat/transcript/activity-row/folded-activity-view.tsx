import { memo } from 'react'
import { foldedActivityLines } from '@tesselwick/workspace/lib/transcript/step-lines.ts'
import type { ActivityRow } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { RowThread } from './row-line.tsx'
import { StepRow } from './step-row.tsx'

/** Counts what an activity did: "3 rows added, 1 mail sent". */
export const countsLine = (counts: ActivityRow['counts']): string => counts.map(({ count, label }) => `${count} ${label}`).join(', ')

type FoldedActivityViewProps = {
  chatId?: string
  row: ActivityRow
  /** The next activity continues this one. */
  goesOn?: boolean
}

/** One activity in an opened Worked row: its name above its calls. */
export const FoldedActivityView = memo(function FoldedActivityView({ chatId, goesOn = false, row }: FoldedActivityViewProps) {
  const { calls, heading } = foldedActivityLines(row)
  const counts = countsLine(row.counts)
  return (
    <div className="min-w-0">
      {heading !== undefined && (
        <p className="flex h-7 min-w-0 items-center gap-1 text-xs text-muted-foreground select-none">
          <span className="truncate">{heading}</span>
          {counts && <span className="shrink-0 tabular-nums">· {counts}</span>}
        </p>
      )}
      <RowThread>
        {calls.map(({ label, step }, index) => (
          <StepRow chatId={chatId} goesOn={goesOn || index < calls.length - 1} key={step.metadata.id} label={label} step={step} />
        ))}
      </RowThread>
    </div>
  )
})
