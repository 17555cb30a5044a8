import { commandKeyHeld } from '../../../../shared/os-conventions.ts'
import { Button } from '../../../kit/ui/button.tsx'
import type { PlaceTarget } from '../row-places.ts'
import { useWaysTo } from '../use-ways-to.ts'

/** Opens the place that a row is about, or opens it beside the list while the command key is held. Renders nothing without such a place. */
export function OpenButton({ label, target }: { label: string; target: PlaceTarget | undefined }) {
  const { primary, separate } = useWaysTo()(target)
  if (!primary) return null
  return (
    <Button onClick={(event) => (commandKeyHeld(event) ? (separate ?? primary) : primary).run()} size="sm" type="button">
      {label}
    </Button>
  )
}
