/*
 * Draws the back and forward buttons of a toolbar, each with a tooltip that also gets the name of
 * its shortcut. They keep no state: `steps` says which directions are possible, and a click passes
 * the direction to `go`.
 */
import { ArrowLeft, ArrowRight } from 'lucide-react'
import { Button } from './button.tsx'
import { ToolbarTooltip } from './toolbar-tooltip.tsx'

/** Back and forward for the active tab. */
export type TabSteps = { canGoBack: boolean; canGoForward: boolean; go: (to: 'back' | 'forward') => void }

/**
 * A direction that isn't possible keeps its button but disables it, so the other one doesn't move.
 */
export const NavControls = ({ steps: { canGoBack, canGoForward, go } }: { steps: TabSteps }) => (
  <div className="flex gap-0.5">
    <ToolbarTooltip chord="back" label="Back">
      <Button disabled={!canGoBack} onClick={() => go('back')} size="icon" type="button" variant="ghost-toolbar">
        <ArrowLeft />
      </Button>
    </ToolbarTooltip>
    <ToolbarTooltip chord="forward" label="Forward">
      <Button disabled={!canGoForward} onClick={() => go('forward')} size="icon" type="button" variant="ghost-toolbar">
        <ArrowRight />
      </Button>
    </ToolbarTooltip>
  </div>
)
