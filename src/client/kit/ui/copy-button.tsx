/*
 * Draws a button that runs the caller's `onCopy` and, when its promise resolves, raises a timed
 * flag. While the flag is up, the icon is a check mark and the tooltip, if there is one, says
 * "Copied".
 */
import { Check, Copy, type LucideIcon } from 'lucide-react'
import type { ComponentProps } from 'react'
import { useTimedFlag } from '../hooks/use-timed-flag.ts'
import { Button } from './button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from './tooltip.tsx'

type CopyButtonProps = Omit<ComponentProps<typeof Button>, 'onCopy' | 'onClick' | 'children'> & {
  onCopy: () => Promise<unknown>
  label?: string
  tooltip?: string
  icon?: LucideIcon
  iconSize?: number
}

/** Says that it copied only once the copying has succeeded. */
export function CopyButton({ icon = Copy, iconSize = 16, label = 'Copy', onCopy, tooltip, ...props }: CopyButtonProps) {
  const { active, trigger } = useTimedFlag()
  // Errors aren't caught here, because the window logs them.
  const copy = async () => {
    await onCopy()
    trigger()
  }
  const Glyph = active ? Check : icon
  // The caller's props can replace the size, variant and label, but not the click handler, which
  // comes last.
  const button = (
    <Button aria-label={label} size="icon" type="button" variant="ghost" {...props} onClick={() => void copy()}>
      <Glyph size={iconSize} />
    </Button>
  )
  // An empty `tooltip` counts as none, and then only the icon shows the success.
  if (!tooltip) return button
  return (
    <Tooltip disableHoverableContent isAnswering={active}>
      <TooltipTrigger asChild>{button}</TooltipTrigger>
      <TooltipContent>{active ? 'Copied' : tooltip}</TooltipContent>
    </Tooltip>
  )
}
