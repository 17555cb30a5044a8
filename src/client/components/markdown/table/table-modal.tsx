import type { ReactNode } from 'react'
import { Dialog, DialogBody, DialogContent, DialogTitle } from '../../ui/dialog.tsx'
import { Prose } from '../prose.tsx'

type MarkdownTableModalProps = { children?: ReactNode; onOpenChange: (open: boolean) => void; open: boolean; title?: string }

/** The same table with more room: it widens in the dialog as it does in a transcript. */
export const MarkdownTableModal = ({ children, onOpenChange, open, title = 'Table' }: MarkdownTableModalProps) => (
  <Dialog onOpenChange={onOpenChange} open={open}>
    <DialogContent maxHeight="52rem" maxWidth="80rem">
      <DialogTitle>{title}</DialogTitle>
      <DialogBody className="@container/transcript" data-transcript="">
        <Prose headings="document" size="sm">
          {children}
        </Prose>
      </DialogBody>
    </DialogContent>
  </Dialog>
)
