import { Children, createContext, isValidElement, useContext, type ReactElement, type ReactNode } from 'react'
import { formatAcceleratorText } from '../../lib/format-accelerator.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from './tooltip.tsx'

/** The window's shortcuts, accelerators by name; the window's root provides them. */
export const WindowShortcutsContext = createContext<Readonly<Record<string, string>>>({})

/** Names a toolbar's control, and beside it the shortcut that does the same. It names icon buttons for screen readers too. */
export function ToolbarTooltip({ children, chord, label }: { children: ReactElement; chord?: string; label: string }) {
  const accelerator = useContext(WindowShortcutsContext)[chord ?? '']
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
