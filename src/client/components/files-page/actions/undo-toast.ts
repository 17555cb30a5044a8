import { toast } from '../../ui/toast/index.ts'

/** What the Undo button of a toast takes back. */
type UndoOffer = {
  /** The recorded actions, in their order. */
  journalIds: readonly string[]
  undo: () => void
}

/** What each toast on screen still offers to take back. */
const offers = new Map<string, Set<string>>()

function holdUndoOffer(toastId: string, journalIds: readonly string[]): void {
  offers.set(toastId, new Set(journalIds))
}
const dropUndoOffer = (toastId: string): void => void offers.delete(toastId)

/** An action was taken back, by whichever way. A toast that has nothing more to offer goes. */
export function tellUndone(journalId: string): void {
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
