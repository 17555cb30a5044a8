/*
 * A button without state of its own: `isOpen` picks the label, which serves as tooltip and
 * accessible name, and a press only calls `onToggle`, so the look changes once the owner passes a
 * new `isOpen`.
 */
import { PanelLeft } from 'lucide-react'
import { Button } from '../../ui/button.tsx'
import { ToolbarTooltip } from '../../ui/toolbar-tooltip.tsx'

/** Puts the places at the side away, and brings them back. */
export function PlacesToggle({ isOpen, onToggle }: { isOpen: boolean; onToggle: () => void }) {
  const label = isOpen ? 'Hide the sidebar' : 'Show the sidebar'
  return (
    <ToolbarTooltip label={label}>
      <Button aria-label={label} aria-pressed={isOpen} onClick={onToggle} size="icon" variant="ghost-toolbar">
        <PanelLeft absoluteStrokeWidth size={16} strokeWidth={1.5} />
      </Button>
    </ToolbarTooltip>
  )
}
