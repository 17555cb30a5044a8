/*
 * Opens the activity screen, from a toolbar button or from any other caller of the hook.
 */
import { Activity } from 'lucide-react'
import { commandKeyHeld } from '../../../shared/os-conventions.ts'
import { SCREEN_ROUTES } from '../../../shared/screen-routes.ts'
import { Button } from '../ui/button.tsx'
import { ToolbarTooltip } from '../ui/toolbar-tooltip.tsx'
import { useWindow } from './context.ts'

/** Opens what was done and what is going on. */
export function useShowActivity(): (options?: { newTab?: boolean }) => void {
  const { openScreen } = useWindow()
  // Called with nothing, it stays out of a new tab.
  return ({ newTab = false } = {}) => openScreen(SCREEN_ROUTES.activity, { newTab })
}

/**
 * The button holds an icon and no words, so the tooltip's label becomes its accessible name. A
 * click with the command key held asks for a new tab.
 */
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
