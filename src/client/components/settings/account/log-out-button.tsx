/*
 * Puts a confirmation between the log-out button and the sign-out call. The trigger only opens the
 * dialog; the call starts from the confirming action, and cancelling sends nothing. Success has no
 * handling here, so whatever shows the user has to learn of it from its own data.
 */
import { useState } from 'react'
import { rpcClient } from '../../../rpc/client.ts'
import { reasonOf } from '../../../rpc/reason-of.ts'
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
} from '../../ui/alert-dialog.tsx'
import { Button, type ButtonProps } from '../../ui/button.tsx'
import { toast } from '../../ui/toast/index.ts'

/** Asks first: chats on the app's own models need another one afterwards. */
export function LogOutButton(look: Pick<ButtonProps, 'className' | 'size' | 'variant'>) {
  const [isOpen, setOpen] = useState(false)
  // The promise is dropped on purpose with `void`, as a click handler has no use for it. The
  // `catch` must stay: without it a failed sign-out would be an unhandled rejection and the person
  // would see nothing, since the toast is the only sign of failure here.
  const logOut = () =>
    void rpcClient.auth.signOut.call().catch((cause: unknown) => toast.error('Couldn’t log out', { description: reasonOf(cause), cause }))
  return (
    <AlertDialog onOpenChange={setOpen} open={isOpen}>
      <AlertDialogTrigger asChild>
        <Button {...look} type="button">
          Log out
        </Button>
      </AlertDialogTrigger>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>Log out of Tesselwick?</AlertDialogTitle>
          <AlertDialogDescription>Chats on Tesselwick’s models will need another model until you log in again.</AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>Cancel</AlertDialogCancel>
          <AlertDialogAction onClick={logOut}>Log out</AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
