import type { MouseEvent, ReactElement, ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { swallowSecondClick } from '../../../kit/tools/leave-out-second-clicks.ts'
import { buttonVariants } from '../../../kit/ui/button.tsx'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'

type BarButtonProps = {
  children?: ReactNode
  className?: string
  disabled?: boolean
  /** Makes it an icon button, with `label` as its name. */
  icon?: ReactElement
  label?: string
  onPress: () => void
}

/** A button of the composer's bar. It acts on mouse down, so that the text keeps its focus and selection. */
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

/**
 * Runs `onPress` once for a press by pointer or keyboard, also for a double click: the button may do something else by then, such as stop the
 * next message. A click that comes from the keyboard has a `detail` of 0.
 */
export const pressProps = (onPress: () => void) => ({
  onMouseDown(event: MouseEvent) {
    event.preventDefault()
    if (event.button !== 0) return
    swallowSecondClick()
    onPress()
  },
  onClick(event: MouseEvent) {
    if (event.detail === 0) onPress()
  },
})
