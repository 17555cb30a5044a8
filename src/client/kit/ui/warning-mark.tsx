import { TriangleAlert } from 'lucide-react'

/** Replaces a step's icon if the step has failed. */
export const WarningMark = () => (
  <span aria-hidden className="grid size-5 shrink-0 place-items-center rounded-xs bg-warning-soft text-warning-ink">
    <TriangleAlert absoluteStrokeWidth size={12} strokeWidth={1.5} />
  </span>
)
