import { SlidersHorizontal } from 'lucide-react'
import { openGeneralSettings } from '../../common/modals/settings-modal.ts'
import { useLiveUser } from '../../common/base/use-live-user.ts'
import { ToolbarTooltip } from '../../kit/ui/toolbar-tooltip.tsx'
import { UserAvatar } from '../../common/base/user-avatar.tsx'

/** The person's picture at the bottom of the rail, which opens Settings. */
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
          <UserAvatar className="size-11" user={user} />
        ) : (
          <span className="grid size-11 place-items-center rounded-lg hover:bg-accent">
            <SlidersHorizontal size={20} />
          </span>
        )}
      </button>
    </ToolbarTooltip>
  )
}
