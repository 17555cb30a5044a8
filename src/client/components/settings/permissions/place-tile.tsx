import type { LucideIcon } from 'lucide-react'

/** The mark of a place, as large as that of a folder. */
export const PlaceTile = ({ icon: Icon }: { icon: LucideIcon }) => (
  <span aria-hidden className="grid size-7 shrink-0 place-items-center rounded-sm bg-muted text-muted-foreground">
    <Icon size={16} />
  </span>
)
