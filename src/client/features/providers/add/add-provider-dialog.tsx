/*
 * Leads through two steps in one dialog: the form that adds a provider, then the choice of a model
 * for the new connection. The form's success doesn't end the dialog's work, it only stores the
 * connection, which switches the step. The caller's onSuccess is passed on as the second step's
 * onDone.
 */
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { useRef, useState } from 'react'
import type { NewConnection } from '../../../common/providers/connect-providers.ts'
import { late } from '../../../kit/ui/late.tsx'
import { DialogCloseButton } from '../../../kit/ui/dialog-close-button.tsx'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../../kit/ui/dialog.tsx'
import { SheetFrame } from './sheet/sheet-frame.tsx'

const AddProviderForm = late(async () => (await import('./add-provider-form.tsx')).AddProviderForm)
const ModelStep = late(async () => (await import('./sheet/model-view.tsx')).ModelView)

type AddProviderDialogProps = {
  onOpenChange: (open: boolean) => void
  onSuccess: () => void
  open: boolean
  providers?: readonly { type: AIProviderType }[]
}

/**
 * A constant, so the default is the same array in each render. As never[] it fits any element
 * type.
 */
const NONE: never[] = []

/** Asks for a key or a server, and then for the main model. Starts over each time it opens. */
export function AddProviderDialog({ onOpenChange, onSuccess, open, providers = NONE }: AddProviderDialogProps) {
  const panel = useRef<HTMLDivElement>(null)
  return (
    <Dialog onOpenChange={onOpenChange} open={open}>
      {/* The form may load later, so the panel itself gets the focus first. */}
      <DialogContent className="flex flex-col gap-0 p-0" initialFocus={panel} maxWidth="32rem" ref={panel}>
        <DialogTitle className="sr-only">Add a provider</DialogTitle>
        <DialogDescription className="sr-only">Select a provider to add for AI model usage.</DialogDescription>
        <Steps onDone={onSuccess} providers={providers} />
        <DialogCloseButton />
      </DialogContent>
    </Dialog>
  )
}

function Steps({ onDone, providers }: { onDone: () => void; providers: readonly { type: AIProviderType }[] }) {
  // Kept inside the dialog's content and not in AddProviderDialog, so that it lasts only as long
  // as that content is mounted.
  const [connection, setConnection] = useState<NewConnection>()
  // Tests the connection and not its id, so a form that succeeds with an undefined id still moves
  // on to this step.
  if (connection) return <ModelStep connection={connection} onDone={onDone} />
  return (
    <SheetFrame>
      <AddProviderForm onSuccess={(id) => setConnection({ kind: 'key', providerConfigId: id })} providers={providers} />
    </SheetFrame>
  )
}
