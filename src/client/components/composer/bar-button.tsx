import type { MouseEvent, ReactElement, ReactNode } from 'react'
import { cn } from '../../lib/cn.ts'
import { buttonVariants } from '../ui/button.tsx'
import { ToolbarTooltip } from '../ui/toolbar-tooltip.tsx'

type BarButtonProps = {
  children?: ReactNode
  className?: string
  disabled?: boolean
  /** Draws an icon button, which `label` names. */
  icon?: ReactElement
  label?: string
  onPress: () => void
}

/** A button of the composer's bar. It acts as the mouse goes down, so that the words keep the keyboard and their selection. */
export function BarButton({ children, className, disabled, icon, label, onPress }: BarButtonProps) {
  const button = (
    <button
      className={cn(buttonVariants({ variant: 'ghost', size: 'icon' }), !icon && 'w-auto gap-1 px-2 text-sm font-normal', className)}
      disabled={disabled}
      {...pressProps(onPress)}
      type="button"
    >
      {icon}
      {children}
    </button>
  )
  return icon && label ? <ToolbarTooltip label={label}>{button}</ToolbarTooltip> : button
}

/** A press by pointer or by keyboard, never both: a click that no pointer made has no count. */
export const pressProps = (onPress: () => void) => ({
  onMouseDown(event: MouseEvent) {
    event.preventDefault()
    if (event.button === 0) onPress()
  },
  onClick(event: MouseEvent) {
    if (event.detail === 0) onPress()
  },
})
