import { PanelLeft } from 'lucide-react'
import { Button } from '../../ui/button.tsx'
import { ToolbarTooltip } from '../../ui/toolbar-tooltip.tsx'
import { useChord } from '../shell/command-stream.ts'
import { useShell } from '../shell/shell-context.ts'
import { useInbox } from './inbox.ts'

/** Puts the inbox away and brings it back. Where no chat is up, it leads to the chats. */
export function InboxToggle({ isChatUp }: { isChatUp: boolean }) {
  const { isOpen, setOpen } = useInbox()
  const { goToPlace } = useShell()
  const isOut = isOpen && isChatUp
  const press = () => {
    if (!isChatUp) goToPlace('chat')
    setOpen(!isOut)
  }
  useChord('toggleInbox', press)
  return (
    <ToolbarTooltip chord="toggleInbox" label={isOut ? 'Hide the inbox' : 'Show the inbox'}>
      <Button data-inbox-toggle onClick={press} size="icon" type="button" variant="ghost-toolbar">
        <PanelLeft size={16} />
      </Button>
    </ToolbarTooltip>
  )
}
