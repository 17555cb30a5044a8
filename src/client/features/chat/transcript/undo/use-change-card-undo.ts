import { useState } from 'react'
import { reasonOf } from '../../../../common/base/rpc/reason-of.ts'
import { toast } from '../../../../kit/ui/toast/index.ts'

export type CardUndo = { undo: () => void; undone: boolean; undoing: boolean }

type ChangeCardUndo = {
  /** Undoes the card's changes. Returns how many were undone and how many weren't. */
  call: () => Promise<{ undone: number; skipped: number }>
  /** What to say once all or some of the changes were undone. */
  said: { all: string; some: string }
  /** The card is already marked as undone, on this or another computer. */
  undoneBefore: boolean
}

/** The Undo of a card that lists what a turn changed. */
export function useChangeCardUndo({ call, said, undoneBefore }: ChangeCardUndo): CardUndo {
  const [isUndoing, setUndoing] = useState(false)
  const [isUndoneHere, setUndoneHere] = useState(false)
  async function undo() {
    setUndoing(true)
    try {
      const { skipped, undone } = await call()
      if (!undone) return void toast.info('There was nothing left to undo.')
      setUndoneHere(true)
      toast.success(skipped ? said.some : said.all)
    } catch (cause) {
      toast.error('Couldn’t put that back', { cause, description: reasonOf(cause) || undefined })
    } finally {
      setUndoing(false)
    }
  }
  return { undo: () => void undo(), undone: undoneBefore || isUndoneHere, undoing: isUndoing }
}
