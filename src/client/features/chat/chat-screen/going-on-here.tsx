/*
 * Draws the note under a chat that is unfinished elsewhere, and the question to confirm before the
 * work goes on here. Neither keeps state: the caller decides when each is drawn and what its
 * callbacks do. The note's button ignores the second click of a double click.
 */
import type { WorkElsewhere } from '../use-work-elsewhere.ts'
import { ConfirmDialog } from '../../../kit/ui/confirm-dialog.tsx'
import { Button } from '../../../kit/ui/button.tsx'

/** Shown under a chat whose last turn is unfinished on another computer. One that stands still can go on here. */
export const ElsewhereNote = ({ computer, isAtWork, onGoOn, words }: WorkElsewhere & { onGoOn: (() => void) | undefined }) => (
  <div className="flex min-h-7 items-center gap-3 pt-1 text-sm text-muted-foreground" data-slot="elsewhere" role="status">
    {isAtWork ? words : `Not finished. ${computer} may still be writing.`}
    {!isAtWork && onGoOn && (
      <Button onClick={({ detail: clicks }) => clicks < 2 && onGoOn()} size="sm" type="button">
        Go on
      </Button>
    )}
  </div>
)

/**
 * Stays open for as long as it is drawn, so the caller has to stop drawing it in onClose.
 */
export const GoOnQuestion = ({ computer, onClose, send }: { computer: string; onClose: () => void; send: () => void }) => (
  <ConfirmDialog
    action="Go on here"
    description={`The agent may still be at work on ${computer}. Here, it may do the same work again.`}
    onConfirm={send}
    onOpenChange={(isOpen) => !isOpen && onClose()}
    open
    title="Go on here?"
  />
)
