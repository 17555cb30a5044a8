import type { LucideIcon } from 'lucide-react'
import type { ComponentProps } from 'react'
import { Button } from './button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from './tooltip.tsx'

export type IconButtonProps = Omit<ComponentProps<typeof Button>, 'children'> & {
  icon: LucideIcon
  tooltip: string
  /** For a button that shows its result in the tooltip: whether it is doing so now. */
  isAnswering?: boolean
}

/** An icon button with its name in a tooltip. `className` replaces the default size. */
export const IconButton = ({
  className = 'size-6 p-0',
  icon: Icon,
  isAnswering,
  size = 'sm',
  tooltip,
  variant = 'ghost',
  ...props
}: IconButtonProps) => (
  <Tooltip disableHoverableContent isAnswering={isAnswering}>
    <TooltipTrigger asChild>
      <Button aria-label={tooltip} className={className} size={size} type="button" variant={variant} {...props}>
        <Icon absoluteStrokeWidth size={14} strokeWidth={1.5} />
      </Button>
    </TooltipTrigger>
    <TooltipContent>{tooltip}</TooltipContent>
  </Tooltip>
)
