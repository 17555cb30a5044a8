import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { Spinner } from '../../../../kit/ui/spinner.tsx'

type AnswerButtonProps = {
  children: ReactNode
  className?: string
  disabled?: boolean
  /** The button can't be pressed for now, but keeps the focus. */
  held?: boolean
  onClick: () => void
  pending?: boolean
  variant?: ComponentProps<typeof Button>['variant']
}

/** A button that answers a card on which the agent waits. */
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

/** A spinner that covers the label once the wait takes long. */
const PendingCover = () => (
  <span className="absolute inset-0 grid place-items-center rounded-[inherit] bg-inherit not-has-[[role=status]]:hidden">
    <Spinner className="size-3.5" />
  </span>
)
