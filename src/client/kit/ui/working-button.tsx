import { cn } from '../tools/cn.ts'
import { Button, type ButtonProps } from './button.tsx'

/** A button that stays focusable while it works. A disabled button would lose the focus. */
export const WorkingButton = ({ className, isWorking, onClick, ...props }: ButtonProps & { isWorking: boolean }) => (
  <Button
    {...props}
    aria-disabled={isWorking || undefined}
    className={cn('aria-disabled:cursor-not-allowed aria-disabled:opacity-50', className)}
    onClick={isWorking ? undefined : onClick}
    type="button"
  />
)
