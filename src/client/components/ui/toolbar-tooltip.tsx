import { Children, isValidElement, type ReactElement, type ReactNode } from 'react'
import { isMacOS } from '../../../shared/os-conventions.ts'
import { resolveAccelerator, WINDOW_SHORTCUTS, type WindowShortcutId } from '../../../shared/shortcuts.ts'
import { formatAcceleratorText } from '../../lib/format-accelerator.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from './tooltip.tsx'

/** Names a toolbar's control, and beside it the shortcut that does the same. It names icon buttons for screen readers too. */
export function ToolbarTooltip({ children, chord, label }: { children: ReactElement; chord?: WindowShortcutId; label: string }) {
  const accelerator = chord && resolveAccelerator(WINDOW_SHORTCUTS[chord].accelerator, isMacOS())
  return (
    <Tooltip>
      <TooltipTrigger aria-label={saysWords(children) ? undefined : label} asChild>
        {children}
      </TooltipTrigger>
      <TooltipContent>
        {/* The control is named by it already. */}
        <span aria-hidden>{label}</span>
        {accelerator && <span className="text-muted-foreground">{formatAcceleratorText(accelerator)}</span>}
      </TooltipContent>
    </Tooltip>
  )
}

/** Whether text stands in what the element holds. */
function saysWords(node: ReactNode): boolean {
  if (typeof node === 'string') return node.trim() !== ''
  if (!isValidElement<{ children?: ReactNode }>(node)) return false
  return Children.toArray(node.props.children).some(saysWords)
}
