import { Dialog, DialogContent } from '../../../ui/dialog.tsx'
import { NameForm } from './name-form.tsx'

type AccountFormProps = {
  /** The account's name as it is; empty for one without. */
  initial: string
  /** The app's. */
  name: string
  onSave: (account: string) => void
  onCancel: () => void
}
type AccountDialogProps = Omit<AccountFormProps, 'onCancel'> & { open: boolean; onOpenChange: (open: boolean) => void }

/** Names the account that an app is signed in as. */
export const AccountDialog = ({ onOpenChange, open, ...form }: AccountDialogProps) => (
  <Dialog onOpenChange={onOpenChange} open={open}>
    <DialogContent maxWidth="26rem">{open && <AccountForm {...form} onCancel={() => onOpenChange(false)} />}</DialogContent>
  </Dialog>
)

export const AccountForm = ({ name, ...form }: AccountFormProps) => (
  <NameForm
    {...form}
    description={`A name like your email helps you tell your ${name} accounts apart.`}
    label="Account name"
    placeholder="you@example.com"
    title={form.initial ? 'Rename account' : 'Name this account'}
  />
)
