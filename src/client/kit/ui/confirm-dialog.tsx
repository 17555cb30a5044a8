import type { ComponentProps, ReactElement, ReactNode } from 'react'
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
} from './alert-dialog.tsx'
import type { DialogOpenProps } from './dialog-window.tsx'

type ConfirmQuestionProps = Pick<ComponentProps<typeof AlertDialogAction>, 'variant'> & {
  /** What the button says that agrees. */
  action: string
  /** For a button that says or does something else than "Cancel". */
  cancel?: ComponentProps<typeof AlertDialogCancel>
  /** Shown above the buttons. */
  children?: ReactNode
  description: ReactNode
  /** The answer that an Enter by reflex may give. */
  harmless?: 'action' | 'cancel'
  onConfirm: () => void
  title: ReactNode
}

/** A question with two answers. Must be inside an alert dialog. */
export const ConfirmQuestion = ({
  action,
  cancel,
  children,
  description,
  harmless = 'cancel',
  onConfirm,
  title,
  variant,
}: ConfirmQuestionProps) => (
  <>
    <AlertDialogHeader>
      <AlertDialogTitle>{title}</AlertDialogTitle>
      <AlertDialogDescription>{description}</AlertDialogDescription>
    </AlertDialogHeader>
    {children}
    <AlertDialogFooter>
      <AlertDialogCancel isHarmless={harmless === 'cancel'} {...cancel}>
        {cancel?.children ?? 'Cancel'}
      </AlertDialogCancel>
      <AlertDialogAction isHarmless={harmless === 'action'} onClick={() => onConfirm()} variant={variant}>
        {action}
      </AlertDialogAction>
    </AlertDialogFooter>
  </>
)

type ConfirmDialogProps = DialogOpenProps & ConfirmQuestionProps & { trigger?: ReactElement }

/** Asks before something with consequences. It opens with its `trigger`, or with `open`. */
export const ConfirmDialog = ({ defaultOpen, onOpenChange, open, trigger, ...question }: ConfirmDialogProps) => (
  <AlertDialog defaultOpen={defaultOpen} onOpenChange={onOpenChange} open={open}>
    {trigger && <AlertDialogTrigger asChild>{trigger}</AlertDialogTrigger>}
    <AlertDialogContent>
      <ConfirmQuestion {...question} />
    </AlertDialogContent>
  </AlertDialog>
)
