import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../ui/button.tsx'
import { Dialog, DialogBody, DialogClose, DialogContent, DialogTitle } from '../../ui/dialog.tsx'
import { Prose } from '../prose.tsx'

type MarkdownTableModalProps = { children?: ReactNode; onOpenChange: (open: boolean) => void; open: boolean; title?: string }

/** The same table with more room: it widens in the dialog as it does in a transcript. */
export const MarkdownTableModal = ({ children, onOpenChange, open, title = 'Table' }: MarkdownTableModalProps) => (
  <Dialog onOpenChange={onOpenChange} open={open}>
    <DialogContent maxHeight="52rem" maxWidth="80rem">
      <div className="-mt-1 -mr-2 -mb-2 flex items-start justify-between gap-4">
        <DialogTitle className="pt-1 wrap-anywhere">{title}</DialogTitle>
        <DialogClose asChild>
          <Button aria-label="Close" size="icon" variant="ghost">
            <X />
          </Button>
        </DialogClose>
      </div>
      <DialogBody className="@container/transcript" data-transcript="">
        {/* Its controls stand in the dialog's own margin. */}
        <Prose className="mr-1 [--table-ground:var(--popover)] [--table-room:1.75rem]" headings="document" size="sm">
          {children}
        </Prose>
      </DialogBody>
    </DialogContent>
  </Dialog>
)
