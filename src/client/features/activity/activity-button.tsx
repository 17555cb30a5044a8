import { Activity } from 'lucide-react'
import { commandKeyHeld } from '../../../shared/os-conventions.ts'
import { SCREEN_ROUTES } from '../../../shared/screen-routes.ts'
import { Button } from '../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../kit/ui/toolbar-tooltip.tsx'
import { useStripActions } from '../../common/tabs/app-tabs/use-app-tabs.ts'

/** Returns a function that opens the activity screen, in the window's tab that has it already or else in a new or empty one. */
export function useShowActivity(): (options?: { newTab?: boolean }) => void {
  const { open } = useStripActions()
  return ({ newTab = false } = {}) => open(SCREEN_ROUTES.activity, { newTab: newTab || 'reuseBlank' })
}

export function ActivityButton() {
  const showActivity = useShowActivity()
  return (
    <ToolbarTooltip chord="showActivity" label="Activity">
      <Button onClick={(event) => showActivity({ newTab: commandKeyHeld(event) })} size="icon" type="button" variant="ghost-toolbar">
        <Activity />
      </Button>
    </ToolbarTooltip>
  )
}
