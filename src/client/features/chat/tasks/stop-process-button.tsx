/*
 * Draws a small square stop button with a tooltip. It keeps no state, so the parent does the
 * stopping and disables the button meanwhile.
 */
import { Square } from 'lucide-react'
import { cn } from '../../../kit/tools/cn.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../kit/ui/tooltip.tsx'

/** `label` names what the button stops. */
type StopProcessButtonProps = { className?: string; disabled?: boolean; label: string; onClick: () => void }

/**
 * The button shows no text, so `label` serves both as its name for screen readers and as the
 * tooltip.
 */
export const StopProcessButton = ({ className, disabled, label, onClick }: StopProcessButtonProps) => (
  <Tooltip>
    <TooltipTrigger asChild>
      <Button
        aria-label={label}
        className={cn('shrink-0', className)}
        disabled={disabled}
        onClick={onClick}
        size="icon-sm"
        type="button"
        variant="ghost"
      >
        <Square absoluteStrokeWidth className="fill-current" size={12} strokeWidth={1.5} />
      </Button>
    </TooltipTrigger>
    <TooltipContent>{label}</TooltipContent>
  </Tooltip>
)
