/*
 * Leads from a place in a drawn transcript to its row, and prints what that row was made from. An
 * event's target is turned into a row's id, and the panel is handed a finished description. The
 * panel holds no state: which row it shows, and whether that row is held, is up to its parent.
 */
import { X } from 'lucide-react'
import { Button } from '../../../components/ui/button.tsx'
import type { RowDescription } from './describe-row.ts'

const ROW = '[data-row-id], [data-transcript-row]'

/** The row of a transcript that something belongs to. */
export function rowIdAt(target: EventTarget | null): string | undefined {
  // The search begins at the target itself and goes outwards. A target that is no element, such as
  // the window, belongs to no row.
  const row = target instanceof Element ? target.closest<HTMLElement>(ROW) : undefined
  // An element that bears both attributes answers with `data-row-id`.
  return row?.dataset.rowId ?? row?.dataset.transcriptRow
}

type RowInspectorProps = { isHeld: boolean; onLeave: () => void; row: RowDescription | undefined }

/** What the row under the pointer is, and what it was drawn from. */
export function RowInspector({ isHeld, onLeave, row }: RowInspectorProps) {
  return (
    <section aria-label="Row" className="flex h-2/5 min-h-0 flex-col border-t border-border text-xs">
      {row ? (
        <>
          <header className="flex h-8 shrink-0 items-center gap-2 px-3">
            <h2 className="min-w-0 flex-1 truncate font-medium">{row.name}</h2>
            {isHeld && (
              <Button aria-label="Let go of the row" onClick={onLeave} size="icon-sm" type="button" variant="ghost">
                <X size={12} />
              </Button>
            )}
          </header>
          <pre className="min-h-0 flex-1 overflow-auto px-3 pb-3 font-mono text-xs whitespace-pre-wrap select-text wrap-anywhere">
            {JSON.stringify(row.data, null, 2)}
          </pre>
        </>
      ) : (
        <p className="p-3 text-muted-foreground">Point at a row to see what it was drawn from. Click it with Alt held to keep it here.</p>
      )}
    </section>
  )
}
