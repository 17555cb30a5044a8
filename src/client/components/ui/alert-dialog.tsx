import { AlertDialog as Primitive } from '@base-ui/react/alert-dialog'
import type { VariantProps } from 'class-variance-authority'
import { useRef, type ComponentProps, type ReactNode } from 'react'
import { buttonVariants } from './button.tsx'
import { createDialogPieces } from './dialog-pieces.tsx'
import { DialogWindowContext, rootProps, useDialogWindowState, type DialogOpenProps } from './dialog-window.tsx'
import { drawnAs, type AsChild, type PartProps } from './primitive.tsx'

/** Asks before one act of consequence. It is left by its buttons or Escape, not by a press beside it. */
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
  // The way back stands first in the footer; a reflex press of Enter must not delete.
  const harmless = () => panel.current?.querySelector<HTMLElement>('[data-slot=alert-dialog-footer] button:not(:disabled)') ?? true
  return <pieces.Content initialFocus={harmless} ref={panel} {...props} />
}

export const AlertDialogCancel = ({ className, ...props }: PartProps<typeof Primitive.Close>) => (
  <Primitive.Close {...props} className={buttonVariants({ variant: 'outline', className })} />
)

type ActionProps = PartProps<typeof Primitive.Close> & VariantProps<typeof buttonVariants>

/** Runs `onClick`, then closes; with the click's default prevented the dialog stays. */
export const AlertDialogAction = ({ className, onClick, size, variant, ...props }: ActionProps) => (
  <Primitive.Close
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
