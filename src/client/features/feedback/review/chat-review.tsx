/*
 * Shows a chat's files as titled groups of lines that expand. `chatGroups` turns the files into
 * rows and steps, `Lines` renders them in portions, and each line is a `Fold`. A line of steps
 * contains `Lines` again, so long runs of steps are rendered in portions as well.
 */
import { useMemo } from 'react'
import type { FeedbackItem } from '../../../../shared/problem-reports/reports.ts'
import { useNearViewport } from '../../../kit/hooks/use-near-viewport.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { chatGroups, type GroupItem, type ReviewGroup } from './chat-groups.ts'
import { FieldList } from './field-list.tsx'
import { Fold } from './fold.tsx'
import type { RecordRow } from './record-rows.ts'

/** The chat as it will be sent: its messages, and the steps between them. */
export function ChatReview({ item }: { item: FeedbackItem }) {
  // Parses every file of the chat, so it runs again only for another item.
  const groups = useMemo(() => chatGroups(item.files), [item])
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
      <Lines items={items} />
    </div>
  </Fold>
)

const LINES_AT_ONCE = 100
/**
 * The height of a closed line, as `min-h-7` in `Fold` gives it with a root font size of 16px. It
 * has to follow that class, or the scrollbar jumps as lines are added.
 */
const LINE_PX = 28

/** Renders the lines from an index on, and more as the person scrolls, because a long chat has thousands. */
function Lines({ from = 0, items }: { from?: number; items: readonly GroupItem[] }) {
  // Each portion watches its own placeholder, which is as high as all the lines still missing.
  // With 250 items, the first 100 come with a placeholder of 150 × 28 = 4200px. Once that is near,
  // the next 100 replace it, followed by one of 1400px.
  const { isNear, ref } = useNearViewport()
  const end = from + LINES_AT_ONCE
  return (
    <>
      {items
        .slice(from, end)
        .map((item, index) =>
          item.kind === 'row' ? <RecordLine key={index} row={item.row} /> : <StepsLine key={index} rows={item.rows} />,
        )}
      {end < items.length &&
        (isNear ? <Lines from={end} items={items} /> : <div ref={ref} style={{ height: (items.length - end) * LINE_PX }} />)}
    </>
  )
}

const LABEL = 'w-32 shrink-0 truncate text-xs text-muted-foreground'

const RecordLine = ({ row: { failed, fields, label, mono, text } }: { row: RecordRow }) => (
  <Fold
    head={
      <>
        <span className={cn(LABEL, failed && 'text-destructive-ink')}>{label}</span>
        <span className={cn('truncate', mono && 'font-mono text-xs', failed && 'text-destructive-ink')}>{text}</span>
      </>
    }
  >
    <RecordFields fields={fields} />
  </Fold>
)

/**
 * A component of its own so that `fields()` is called when an open line renders it. Called within
 * `RecordLine`, it would flatten the record of every closed line too.
 */
const RecordFields = ({ fields }: Pick<RecordRow, 'fields'>) => <FieldList fields={fields()} />

function StepsLine({ rows }: { rows: readonly RecordRow[] }) {
  // Counted here so that a failure is visible while the steps are still collapsed.
  const failed = rows.filter((row) => row.failed).length
  return (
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
      <Lines items={rows.map((row) => ({ kind: 'row', row }))} />
    </Fold>
  )
}
