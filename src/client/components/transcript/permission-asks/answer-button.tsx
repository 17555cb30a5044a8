import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../../../lib/cn.ts'
import { Button } from '../../ui/button.tsx'
import { Spinner } from '../../ui/spinner.tsx'

type AnswerButtonProps = {
  children: ReactNode
  className?: string
  disabled?: boolean
  /** It cannot be pressed for now, and keeps the keyboard. */
  held?: boolean
  onClick: () => void
  /** Its answer is on the way. */
  pending?: boolean
  variant?: ComponentProps<typeof Button>['variant']
}

/** An answer on a card that the agent waits on. */
export const AnswerButton = ({
  children,
  className,
  disabled,
  held = false,
  onClick,
  pending = false,
  variant = 'brand',
}: AnswerButtonProps) => (
  <Button
    aria-busy={pending || undefined}
    aria-disabled={held || pending || undefined}
    className={cn('relative aria-disabled:cursor-default', held && !pending && 'opacity-50', className)}
    disabled={disabled}
    onClick={held || pending ? undefined : onClick}
    size="sm"
    type="button"
    variant={variant}
  >
    {children}
    {pending && <PendingCover />}
  </Button>
)

/** Lies over the label once the wait has lasted. */
const PendingCover = () => (
  <span className="absolute inset-0 grid place-items-center rounded-[inherit] bg-inherit not-has-[[role=status]]:hidden">
    <Spinner className="size-3.5" />
  </span>
)
