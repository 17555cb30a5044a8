import { ConfirmDialog } from '../../../../kit/ui/confirm-dialog.tsx'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'

type SignOutDialogProps = {
  /** The provider's name, as in "Sign out of Claude?". */
  name: string
  onOpenChange: (open: boolean) => void
  open: boolean
  /** Resolves to whether the provider has ended the session too, if it can. */
  signOut: () => Promise<{ revoked?: boolean } | void>
}

/** Asks for confirmation before signing out, because chats may use the account's models. */
export function SignOutDialog({ name, onOpenChange, open, signOut }: SignOutDialogProps) {
  const act = async () => {
    try {
      const ended = await signOut()
      if (ended?.revoked === false) {
        toast(`Signed out of ${name} on this computer`, {
          description: `${name} couldn’t be reached. To end the session there too, remove Tesselwick in its settings.`,
        })
      }
    } catch (cause) {
      toast.error(`Couldn’t sign out of ${name}`, { description: reasonOf(cause), cause })
    }
  }
  return (
    <ConfirmDialog
      action="Sign out"
      description="Chats that use its models will need another one."
      onConfirm={() => void act()}
      onOpenChange={onOpenChange}
      open={open}
      title={`Sign out of ${name}?`}
      variant="destructive"
    />
  )
}
