import { X } from 'lucide-react'
import { Button } from './button.tsx'
import { DialogClose } from './dialog.tsx'

/**
 * The close button in the corner of a dialog without Cancel. It must be the panel's last element, so that the focus starts with the
 * dialog's content.
 */
export const DialogCloseButton = () => (
  <DialogClose asChild>
    <Button aria-label="Close" className="absolute top-3 right-3" size="icon" type="button" variant="ghost">
      <X size={16} />
    </Button>
  </DialogClose>
)
