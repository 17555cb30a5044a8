/*
 * Draws a record as rows of label and value that can be unfolded level by level. Rows and Row call
 * each other: a value with children becomes a button that opens another Rows, and anything else
 * ends in a Leaf. childrenOf makes that choice, so the depth of the tree follows the data.
 */
import { ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { Leaf } from './leaf.tsx'
import { childrenOf, summaryOf, readableName, type AppRecord } from './records.ts'

/** Shows a record as a tree of its fields. Values of more than one line are folded. */
export const Fields = ({ record }: { record: AppRecord }) => <Rows rows={Object.entries(record)} />

/**
 * Labels can serve as keys because they are an object's own keys or the positions that childrenOf
 * numbers from 1, unique within one list.
 */
const Rows = ({ rows }: { rows: readonly [label: string, value: unknown][] }) => (
  <dl className="grid min-w-0 text-sm">
    {rows.map(([label, value]) => (
      <Row key={label} label={label} value={value} />
    ))}
  </dl>
)

const ROW = 'grid min-w-0 grid-cols-[minmax(4.5rem,6.5rem)_minmax(0,1fr)] gap-x-3 py-1'

function Row({ label, value }: { label: string; value: unknown }) {
  // Undefined for plain values, lists of plain values, and empty lists or objects. These are shown
  // in one line by Leaf.
  const rows = childrenOf(value)
  // This hook has to stay above the early return, so that it runs in each render whatever the
  // value is.
  const [isOpen, setOpen] = useState(false)
  const name = (
    <dt className="min-w-0 wrap-anywhere text-muted-foreground" title={label}>
      {readableName(label)}
    </dt>
  )
  if (!rows) {
    return (
      <div className={ROW}>
        {name}
        <dd className="min-w-0 select-text">
          <Leaf name={label} value={value} />
        </dd>
      </div>
    )
  }
  // Nested rows are mounted only while open. Closing a row therefore also forgets which rows
  // inside it were open.
  return (
    <div className="min-w-0">
      <div className={ROW}>
        {name}
        <dd className="min-w-0">
          <button
            aria-expanded={isOpen}
            className="flex max-w-full items-center gap-1 rounded-xs text-left hover:text-brand-ink"
            onClick={() => setOpen(!isOpen)}
            type="button"
          >
            <span className="min-w-0 wrap-anywhere">{summaryOf(value, rows.length)}</span>
            <ChevronRight className={cn('flex-none text-muted-foreground transition-transform', isOpen && 'rotate-90')} size={12} />
          </button>
        </dd>
      </div>
      {isOpen && (
        <dd className="ml-1 min-w-0 border-l border-border pl-3">
          <Rows rows={rows} />
        </dd>
      )}
    </div>
  )
}
