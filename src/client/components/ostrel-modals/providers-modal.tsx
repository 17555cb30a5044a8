/*
 * Shows the provider settings in a dialog whose open state belongs entirely to the caller. The
 * dialog keeps no state: a non-null `target` opens it, and a close is only reported through
 * `onClose`, so it stays open until the caller sets `target` to null.
 */
import type { SettingsTarget } from '../../lib/settings-links.ts'
import { ProvidersSection } from '../provider-settings/providers-section.tsx'
import { Button } from '../ui/button.tsx'
import { Dialog, DialogClose, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../ui/dialog.tsx'

/**
 * A target of kind `row` passes its `mark` on to the list; any other kind opens the dialog with no
 * row marked.
 */
type ProvidersModalProps = { onClose: () => void; target: SettingsTarget | null }

/** The Providers page of Settings, alone. */
export const ProvidersModal = ({ onClose, target }: ProvidersModalProps) => (
  <Dialog onOpenChange={(isOpen) => !isOpen && onClose()} open={target !== null}>
    <DialogContent maxWidth="34rem">
      <DialogHeader>
        <DialogTitle>Providers</DialogTitle>
        <DialogDescription>Where your models come from.</DialogDescription>
      </DialogHeader>
      <ProvidersSection mark={target?.kind === 'row' ? target.mark : undefined} />
      <DialogFooter>
        <DialogClose asChild>
          <Button type="button" variant="outline">
            Done
          </Button>
        </DialogClose>
      </DialogFooter>
    </DialogContent>
  </Dialog>
)
