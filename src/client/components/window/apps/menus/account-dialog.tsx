import { useState } from 'react'
import { Button } from '../../../ui/button.tsx'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../../ui/dialog.tsx'
import { Input } from '../../../ui/input.tsx'

type AccountFormProps = {
  /** The account's name as it is; empty for one without. */
  initial: string
  /** The app's. */
  name: string
  onSave: (account: string) => void
  onCancel: () => void
}
type AccountDialogProps = Omit<AccountFormProps, 'onCancel'> & { open: boolean; onOpenChange: (open: boolean) => void }

const MOST_LETTERS = 120

/** Names the account that an app is signed in as. */
export const AccountDialog = ({ onOpenChange, open, ...form }: AccountDialogProps) => (
  <Dialog onOpenChange={onOpenChange} open={open}>
    <DialogContent maxWidth="26rem">{open && <AccountForm {...form} onCancel={() => onOpenChange(false)} />}</DialogContent>
  </Dialog>
)

export function AccountForm({ initial, name, onCancel, onSave }: AccountFormProps) {
  const [account, setAccount] = useState(initial)
  return (
    <form
      className="grid gap-5"
      onSubmit={(event) => {
        event.preventDefault()
        onSave(account.trim())
      }}
    >
      <DialogHeader>
        <DialogTitle>{initial ? 'Rename account' : 'Name this account'}</DialogTitle>
        <DialogDescription>A name like your email helps you tell your {name} accounts apart.</DialogDescription>
      </DialogHeader>
      <Input
        aria-label="Account name"
        autoFocus
        maxLength={MOST_LETTERS}
        onChange={({ target }) => setAccount(target.value)}
        onFocus={({ target }) => target.select()}
        placeholder="you@example.com"
        value={account}
      />
      <DialogFooter>
        <Button onClick={onCancel} type="button" variant="ghost">
          Cancel
        </Button>
        <Button variant="brand">Save</Button>
      </DialogFooter>
    </form>
  )
}
