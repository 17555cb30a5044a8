/*
 * Joins the dialog window state with the Base UI dialog. Dialog makes one state from its open
 * props, shares it with the pieces below through context and gives the same state to the library's
 * root through rootProps. The content, title and remaining parts come from createDialogPieces,
 * called here with this dialog's name and overlay class.
 */
import { Dialog as Primitive } from '@base-ui/react/dialog'
import type { ReactNode } from 'react'
import { createDialogPieces } from './dialog-pieces.tsx'
import { DialogWindowContext, rootProps, useDialogWindowState, type DialogOpenProps } from './dialog-window.tsx'
import { drawnAs, type AsChild, type PartProps } from './primitive.tsx'

/** While open in the active tab, it blocks the window: shortcuts and Back apply to the dialog, not to the tab behind it. */
export function Dialog({ children, ...props }: DialogOpenProps & { children?: ReactNode }) {
  const state = useDialogWindowState(props)
  return (
    <DialogWindowContext value={state}>
      <Primitive.Root {...rootProps(state)}>{children}</Primitive.Root>
    </DialogWindowContext>
  )
}

/**
 * What drawnAs returns is spread last, so it wins over a prop of the same name from the caller.
 */
export const DialogTrigger = ({ asChild, children, ...props }: PartProps<typeof Primitive.Trigger> & AsChild) => (
  <Primitive.Trigger data-slot="dialog-trigger" {...props} {...drawnAs(asChild, children)} />
)

export const DialogClose = ({ asChild, children, ...props }: PartProps<typeof Primitive.Close> & AsChild) => (
  <Primitive.Close data-slot="dialog-close" {...props} {...drawnAs(asChild, children)} />
)

export const {
  Portal: DialogPortal,
  Overlay: DialogOverlay,
  Content: DialogContent,
  Header: DialogHeader,
  Title: DialogTitle,
  Description: DialogDescription,
  Body: DialogBody,
  Footer: DialogFooter,
} = createDialogPieces('dialog', 'bg-overlay')
