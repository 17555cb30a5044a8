import { PanelLeft } from 'lucide-react'
import { Button } from '../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../kit/ui/toolbar-tooltip.tsx'

export const InboxToggle = ({ isOut, onToggle }: { isOut: boolean; onToggle: () => void }) => (
  <ToolbarTooltip chord="toggleInbox" label={isOut ? 'Hide the inbox' : 'Show the inbox'}>
    <Button aria-pressed={isOut} data-inbox-toggle onClick={onToggle} size="icon" type="button" variant="ghost-toolbar">
      <PanelLeft size={16} />
    </Button>
  </ToolbarTooltip>
)
