/*
 * Draws a toolbar button that keeps no state of its own: the caller passes `isOpen` and changes it
 * in `onToggle`.
 */
import { PanelLeft } from 'lucide-react'
import { Button } from '../../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'

/** Hides or shows the folder next to an open file. */
export function FolderToggle({ isOpen, onToggle }: { isOpen: boolean; onToggle: () => void }) {
  // Names what a click will do, whereas `aria-pressed` tells the present state.
  const label = isOpen ? 'Hide the folder' : 'Show the folder'
  return (
    <ToolbarTooltip label={label}>
      <Button aria-label={label} aria-pressed={isOpen} onClick={onToggle} size="icon" type="button" variant="ghost-toolbar">
        <PanelLeft absoluteStrokeWidth size={16} strokeWidth={1.5} />
      </Button>
    </ToolbarTooltip>
  )
}
