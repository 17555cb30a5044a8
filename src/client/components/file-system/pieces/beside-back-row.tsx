import { ChevronLeft } from 'lucide-react'
import { swallowSecondClick } from '../../../lib/file-drag/swallow-second-click.ts'

/** Leads back out of the one column that stands beside an open file. `name` is the folder it leads to. */
export const BesideBackRow = ({ name, onBack }: { name: string; onBack: () => void }) => (
  <button
    className="flex h-8 w-full shrink-0 items-center gap-1.5 border-b border-border px-2 text-start text-sm text-muted-foreground -outline-offset-3 transition-colors hover:text-foreground"
    type="button"
    onClick={({ clientX, clientY }) => {
      // Everything under the pointer moves.
      swallowSecondClick({ x: clientX, y: clientY })
      onBack()
    }}
  >
    <ChevronLeft absoluteStrokeWidth className="size-4 shrink-0" strokeWidth={1.5} />
    <span className="truncate">{name}</span>
  </button>
)
