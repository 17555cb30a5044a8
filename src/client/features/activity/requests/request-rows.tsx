import { ChevronRight } from 'lucide-react'
import { CLOCK_TIME } from '../../../kit/tools/format-time.ts'
import type { Turn } from '../timeline/timeline.ts'
import { ResultText, Tokens } from './labels.tsx'
import { purposeLabel } from './request-words.ts'

/** A turn's requests, oldest first. */
export const RequestRows = ({ onOpen, turn }: { onOpen: (id: string) => void; turn: Turn }) => (
  <ol className="-mx-2">
    {turn.requests.toReversed().map((row) => (
      <li key={row.id}>
        <button
          className="grid h-7.5 w-full grid-cols-[auto_minmax(0,1fr)_auto_3rem_0.875rem] items-center gap-2 rounded-sm px-2 text-left text-xs whitespace-nowrap text-muted-foreground tabular-nums -outline-offset-3 hover:bg-accent"
          onClick={() => onOpen(row.id)}
          type="button"
        >
          <time>{CLOCK_TIME.format(row.startedAt)}</time>
          <span className="truncate text-sm text-foreground">{purposeLabel(row.purpose)}</span>
          <ResultText row={row} />
          <span className="text-right">
            <Tokens count={row.totalTokens} empty="–" />
          </span>
          <ChevronRight size={14} />
        </button>
      </li>
    ))}
  </ol>
)
