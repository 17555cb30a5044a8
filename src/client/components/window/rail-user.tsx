import { SlidersHorizontal } from 'lucide-react'
import { openGeneralSettings } from '../../atoms/settings-modal.ts'
import { useLiveUser } from '../../hooks/use-live-user.ts'
import { Avatar, AvatarFallback, AvatarImage, getInitials } from '../ui/avatar.tsx'
import { ToolbarTooltip } from '../ui/toolbar-tooltip.tsx'

/** The rail's foot: the person, and the way to Settings. */
export function RailUser() {
  const { data: user } = useLiveUser()
  return (
    <ToolbarTooltip label="Settings">
      <button
        aria-label="Settings"
        className="rounded-lg text-muted-foreground hover:text-foreground"
        onClick={openGeneralSettings}
        type="button"
      >
        {user ? (
          <Avatar className="size-11">
            {user.image && <AvatarImage alt="" src={user.image} />}
            <AvatarFallback>{getInitials(user.name)}</AvatarFallback>
          </Avatar>
        ) : (
          <span className="grid size-11 place-items-center rounded-lg hover:bg-accent">
            <SlidersHorizontal size={20} />
          </span>
        )}
      </button>
    </ToolbarTooltip>
  )
}
