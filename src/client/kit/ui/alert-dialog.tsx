import { AlertDialog as Primitive } from '@base-ui/react/alert-dialog'
import type { VariantProps } from 'class-variance-authority'
import { useRef, type ComponentProps, type ReactNode } from 'react'
import { buttonVariants } from './button.tsx'
import { createDialogPieces } from './dialog-pieces.tsx'
import { DialogWindowContext, rootProps, useDialogWindowState, type DialogOpenProps } from './dialog-window.tsx'
import { drawnAs, type AsChild, type PartProps } from './primitive.tsx'

/** Asks for confirmation before something with consequences. It is closed with its buttons or Escape, but not by a click outside. */
export function AlertDialog({ children, ...props }: DialogOpenProps & { children?: ReactNode }) {
  const state = useDialogWindowState(props)
  return (
    <DialogWindowContext value={state}>
      <Primitive.Root {...rootProps(state)}>{children}</Primitive.Root>
    </DialogWindowContext>
  )
}

export const AlertDialogTrigger = ({ asChild, children, ...props }: PartProps<typeof Primitive.Trigger> & AsChild) => (
  <Primitive.Trigger data-slot="alert-dialog-trigger" {...props} {...drawnAs(asChild, children)} />
)

const pieces = createDialogPieces('alert-dialog', 'bg-overlay-alert')
export const {
  Header: AlertDialogHeader,
  Title: AlertDialogTitle,
  Description: AlertDialogDescription,
  Body: AlertDialogBody,
  Footer: AlertDialogFooter,
} = pieces

export function AlertDialogContent(props: ComponentProps<typeof pieces.Content>) {
  const panel = useRef<HTMLDivElement>(null)
  // Pressing Enter by reflex then does no harm.
  const harmless = () => panel.current?.querySelector<HTMLElement>('[data-harmless]:not(:disabled)') ?? true
  return <pieces.Content initialFocus={harmless} ref={panel} {...props} />
}

type Harmless = {
  /** Whether this answer does no harm. The first such button has the focus when the dialog opens. */
  isHarmless?: boolean
}

export const AlertDialogCancel = ({ className, isHarmless = true, ...props }: PartProps<typeof Primitive.Close> & Harmless) => (
  <Primitive.Close data-harmless={isHarmless || undefined} {...props} className={buttonVariants({ variant: 'outline', className })} />
)

type ActionProps = PartProps<typeof Primitive.Close> & VariantProps<typeof buttonVariants> & Harmless

/** Runs `onClick`, and then closes the dialog unless the click's default was prevented. */
export const AlertDialogAction = ({ className, isHarmless = false, onClick, size, variant, ...props }: ActionProps) => (
  <Primitive.Close
    data-harmless={isHarmless || undefined}
    data-size={size ?? 'default'}
    data-variant={variant ?? 'default'}
    {...props}
    className={buttonVariants({ variant, size, className })}
    onClick={(event) => {
      onClick?.(event)
      if (event.isDefaultPrevented()) event.preventBaseUIHandler()
    }}
  />
)
