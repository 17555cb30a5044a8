import { ArrowDown, ArrowUp } from 'lucide-react'
import { Button } from '../../../../kit/ui/button.tsx'

/** Floats over a live editor while another writer's change is out of view. A click scrolls to the change. */
export const UpdatedPill = ({ direction, onClick }: { direction: 'above' | 'below'; onClick: () => void }) => (
  <Button
    className="pointer-events-auto rounded-full bg-popover shadow-md-soft inset-ring inset-ring-border"
    onClick={onClick}
    size="sm"
    variant="ghost"
  >
    {direction === 'below' ? <ArrowDown className="size-3.5" /> : <ArrowUp className="size-3.5" />}
    {`Updated ${direction}`}
  </Button>
)
