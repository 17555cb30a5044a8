import { toast } from '../../../kit/ui/toast/index.ts'

/** What the Undo button of a toast reverts. */
type UndoOffer = {
  /** The ids of the recorded actions, in order. */
  journalIds: readonly string[]
  undo: () => void
}

/** What each visible toast can still undo. */
const offers = new Map<string, Set<string>>()

function holdUndoOffer(toastId: string, journalIds: readonly string[]): void {
  offers.set(toastId, new Set(journalIds))
}
const dropUndoOffer = (toastId: string): void => void offers.delete(toastId)

/** Must be called after an action was undone in any way. Closes a toast that has nothing left to undo. */
export function closeUndoneToast(journalId: string): void {
  for (const [toastId, journalIds] of offers) {
    if (!journalIds.delete(journalId) || journalIds.size) continue
    dropUndoOffer(toastId)
    toast.dismiss(toastId)
  }
}

let count = 0

export function toastWithUndo(message: string, offer: UndoOffer | null, { description }: { description?: string } = {}): void {
  const id = `files-${++count}`
  const drop = () => dropUndoOffer(id)
  const onClick = () => {
    drop()
    offer?.undo()
  }
  toast(message, {
    id,
    onAutoClose: drop,
    onDismiss: drop,
    ...(description !== undefined && { description }),
    ...(offer && { action: { label: 'Undo', onClick } }),
  })
  if (offer) holdUndoOffer(id, offer.journalIds)
}
