/*
 * Wraps the provider form in a dialog whose title and description are there for screen readers
 * alone, and passes the caller's callbacks through without any state of its own.
 */
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { late } from '../late.tsx'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../ui/dialog.tsx'

const AddProviderForm = late(async () => (await import('./add-provider-form.tsx')).AddProviderForm)

type AddProviderDialogProps = {
  onOpenChange: (open: boolean) => void
  onSuccess: () => void
  open: boolean
  providers?: readonly { type: AIProviderType }[]
}

/**
 * One array for all renders, so that a missing list does not hand the form a new reference each
 * time.
 */
const NONE: never[] = []

/** The form in a dialog. Each opening begins anew. */
export const AddProviderDialog = ({ onOpenChange, onSuccess, open, providers = NONE }: AddProviderDialogProps) => (
  <Dialog onOpenChange={onOpenChange} open={open}>
    <DialogContent maxWidth="28rem">
      <DialogTitle className="sr-only">Add provider</DialogTitle>
      <DialogDescription className="sr-only">Select a provider to add for AI model usage.</DialogDescription>
      <AddProviderForm onSuccess={onSuccess} providers={providers} />
    </DialogContent>
  </Dialog>
)
