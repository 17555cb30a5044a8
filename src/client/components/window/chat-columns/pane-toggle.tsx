import { PanelLeft } from 'lucide-react'
import { Button } from '../../ui/button.tsx'
import { ToolbarTooltip } from '../../ui/toolbar-tooltip.tsx'

/** Opens and shuts the tabs beside a chat. */
export const PaneToggle = ({ isOpen, onToggle }: { isOpen: boolean; onToggle: () => void }) => (
  <ToolbarTooltip label={isOpen ? 'Hide tabs' : 'Show tabs'}>
    <Button aria-pressed={isOpen} onClick={onToggle} size="icon" type="button" variant="ghost-toolbar">
      <PanelLeft className="-scale-x-100" size={16} />
    </Button>
  </ToolbarTooltip>
)
