/*
 * Draws an icon button inside a tooltip. The label goes to the tooltip alone, and the button
 * itself gets only the icon.
 */
import type { MouseEvent, ReactNode } from 'react'
import type { WindowShortcutId } from '../../../../shared/shortcuts.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'

type TabRowControlProps = {
  chord?: WindowShortcutId
  disabled?: boolean
  icon: ReactNode
  /**
   * If this is undefined, React leaves out `aria-pressed`, so a plain button isn't announced as a
   * toggle.
   */
  isPressed?: boolean
  label: string
  onClick: (event: MouseEvent) => void
}

/** A button in the row above a tab. */
export const TabRowControl = ({ chord, disabled = false, icon, isPressed, label, onClick }: TabRowControlProps) => (
  <ToolbarTooltip label={label} {...(chord && { chord })}>
    <Button aria-pressed={isPressed} disabled={disabled} onClick={onClick} size="icon" type="button" variant="ghost-toolbar">
      {icon}
    </Button>
  </ToolbarTooltip>
)
