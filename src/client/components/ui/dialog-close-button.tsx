import { X } from 'lucide-react'
import { Button } from './button.tsx'
import { DialogClose } from './dialog.tsx'

/** In the corner of a dialog that has no Cancel. It comes last in the panel, so that the keyboard begins with what the dialog is for. */
export const DialogCloseButton = () => (
  <DialogClose asChild>
    <Button aria-label="Close" className="absolute top-3 right-3" size="icon" type="button" variant="ghost">
      <X size={16} />
    </Button>
  </DialogClose>
)
