import { Children, isValidElement, type ReactElement, type ReactNode } from 'react'
import { isMacOS } from '../../../shared/os-conventions.ts'
import { resolveAccelerator, WINDOW_SHORTCUTS, type WindowShortcutId } from '../../../shared/shortcuts.ts'
import { formatAcceleratorText } from '../tools/format-accelerator.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from './tooltip.tsx'

type ToolbarTooltipProps = {
  children: ReactElement
  chord?: WindowShortcutId
  /** More that the tooltip says, for those who see it. */
  hint?: string
  label: string
}

/** A tooltip with the name of a toolbar's control and its shortcut. For icon buttons, it is also the name for screen readers. */
export function ToolbarTooltip({ children, chord, hint, label }: ToolbarTooltipProps) {
  const accelerator = chord && resolveAccelerator(WINDOW_SHORTCUTS[chord].accelerator, isMacOS())
  return (
    <Tooltip disableHoverableContent>
      <TooltipTrigger aria-label={saysWords(children) ? undefined : label} asChild>
        {children}
      </TooltipTrigger>
      <TooltipContent>
        {/* Screen readers get this label from the control itself. */}
        <span aria-hidden>{label}</span>
        {hint && <span className="text-muted-foreground">{hint}</span>}
        {accelerator && <span className="text-muted-foreground">{formatAcceleratorText(accelerator)}</span>}
      </TooltipContent>
    </Tooltip>
  )
}

/** Whether an element contains any text. */
function saysWords(node: ReactNode): boolean {
  if (typeof node === 'string') return node.trim() !== ''
  if (!isValidElement<{ children?: ReactNode }>(node)) return false
  return Children.toArray(node.props.children).some(saysWords)
}
