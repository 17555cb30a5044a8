/*
 * Shows the chat in a feedback item as folds within folds. `chatGroups` turns the files into
 * titled groups, whose items are either single rows or runs of steps. A run is one line with a
 * count, and opens to the same kind of row, which in turn opens to its fields.
 */
import { useMemo } from 'react'
import type { FeedbackItem } from '../../../../../shared/problem-reports/reports.ts'
import { cn } from '../../../../lib/cn.ts'
import { chatGroups, type ReviewGroup } from './chat-groups.ts'
import { FieldList } from './field-list.tsx'
import { Fold } from './fold.tsx'
import type { RecordRow } from './record-rows.ts'

/** The chat as it goes: its words, and what was done between them. */
export function ChatReview({ item }: { item: FeedbackItem }) {
  // Kept for as long as the same item object is passed, so a long chat isn't grouped again on each
  // render.
  const groups = useMemo(() => chatGroups(item.files), [item])
  // Titles serve as keys, so they must differ from group to group.
  return (
    <div className="flex flex-col gap-2">
      {groups.map((group) => (
        <Group group={group} key={group.title} />
      ))}
    </div>
  )
}

const Group = ({ group: { items, open, title } }: { group: ReviewGroup }) => (
  <Fold className="font-medium" head={<span className="truncate">{title}</span>} isOpenAtFirst={open}>
    <div className="pb-2">
      {items.map((item, index) =>
        item.kind === 'row' ? <RecordLine key={index} row={item.row} /> : <StepsLine key={index} rows={item.rows} />,
      )}
    </div>
  </Fold>
)

const LABEL = 'w-32 shrink-0 truncate text-xs text-muted-foreground'
/** A long chat has thousands of them. */
const OUT_OF_SIGHT = '[contain-intrinsic-height:auto_28px] [content-visibility:auto]'

const RecordLine = ({ row: { failed, fields, label, mono, text } }: { row: RecordRow }) => (
  <div className={OUT_OF_SIGHT}>
    <Fold
      head={
        <>
          <span className={cn(LABEL, failed && 'text-destructive-ink')}>{label}</span>
          <span className={cn('truncate', mono && 'font-mono text-xs', failed && 'text-destructive-ink')}>{text}</span>
        </>
      }
    >
      <FieldList fields={fields} />
    </Fold>
  </div>
)

/**
 * Five rows of which two failed read "5 steps · 2 failed"; the second part is left out at 0. The
 * empty label in the head keeps the text in line with that of the single rows.
 */
function StepsLine({ rows }: { rows: readonly RecordRow[] }) {
  const failed = rows.filter((row) => row.failed).length
  return (
    <div className={OUT_OF_SIGHT}>
      <Fold
        head={
          <>
            <span className={LABEL} />
            <span className="truncate text-muted-foreground">
              {rows.length === 1 ? '1 step' : `${rows.length} steps`}
              {failed > 0 && <span className="text-destructive-ink"> · {failed} failed</span>}
            </span>
          </>
        }
      >
        {rows.map((row, index) => (
          <RecordLine key={index} row={row} />
        ))}
      </Fold>
    </div>
  )
}
