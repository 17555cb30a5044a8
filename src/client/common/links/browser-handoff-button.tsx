import type { MouseEvent, ReactNode } from 'react'
import { cn } from '../../kit/tools/cn.ts'
import { Button, type ButtonProps } from '../../kit/ui/button.tsx'
import { Spinner } from '../../kit/ui/spinner.tsx'

type BrowserHandoffButtonProps = Omit<ButtonProps, 'asChild' | 'onClick' | 'type'> & {
  icon?: ReactNode
  onCancel: () => void
  onStart: () => void
  /** The app waits for the person to finish in the browser. */
  waiting: boolean
}

/** Sends the person to their browser. Until they are done there, the button becomes "Cancel". */
export function BrowserHandoffButton({ children, className, icon, onCancel, onStart, size, waiting, ...props }: BrowserHandoffButtonProps) {
  // Ignore the second click of a double click, which would cancel what the first one started.
  const press = ({ detail }: MouseEvent) => detail < 2 && (waiting ? onCancel : onStart)()
  return (
    <Button {...props} className={cn('relative', className)} onClick={press} size={size} type="button">
      <span aria-hidden={waiting || undefined} className={cn('inline-flex items-center gap-[inherit]', waiting && 'invisible')}>
        {icon}
        {children}
      </span>
      {waiting && (
        <span className="absolute inset-0 flex items-center justify-center gap-[inherit]">
          <Spinner className={cn(size === 'xs' && 'size-3', size === 'sm' && 'size-3.5')} delay={0} />
          Cancel
        </span>
      )}
    </Button>
  )
}
