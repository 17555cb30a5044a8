import { ChevronLeft } from 'lucide-react'
import { swallowSecondClick } from '../../../../kit/tools/leave-out-second-clicks.ts'

/** Goes back to the folder `name` beside an open file, where the path above is the file's. */
export const BesideBackRow = ({ name, onBack }: { name: string; onBack: () => void }) => (
  <button
    className="flex h-8 w-full shrink-0 items-center gap-1.5 border-b border-border px-2 text-start text-sm text-muted-foreground -outline-offset-3 transition-colors hover:text-foreground"
    type="button"
    onClick={() => {
      swallowSecondClick()
      onBack()
    }}
  >
    <ChevronLeft absoluteStrokeWidth className="size-4 shrink-0" strokeWidth={1.5} />
    <span className="truncate">{name}</span>
  </button>
)
