import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { useCallback, useState, type ReactNode } from 'react'
import { AskPopover } from './comment-popover.tsx'
import type { PendingPlace } from './comment-reference.ts'
import { focusMoveButton } from './focus-move-button.ts'
import { useStageAsk } from './staged-comments.ts'

/** An excerpt that takes longer to read is left out, so that it can't block the ask. */
const READ_WITHIN_MS = 2000

/** The card for asking about places in a file. The surface has to render `card` itself. */
export function useAskCard(path: string): { begin: (place: PendingPlace) => void; card: ReactNode } {
  const stage = useStageAsk()
  const [pending, setPending] = useState<{ place: PendingPlace; at: number }>()
  /** Text that was left when the person clicked outside the card. It is restored if they return to the same place. */
  const [left, setLeft] = useState<{ target: string; instruction: string }>()
  const begin = useCallback((place: PendingPlace) => setPending((before) => ({ at: (before?.at ?? 0) + 1, place })), [])
  if (!pending) return { begin, card: undefined }

  const { excerpt, onCancel, onStaged, reference, target } = pending.place
  const close = (kept?: string) => {
    setPending(undefined)
    setLeft(kept?.trim() ? { instruction: kept, target } : undefined)
  }
  const submit = (instruction: string) => {
    const stageWith = (words?: string) => {
      const id = stage({ instruction, path, target, ...(words && { excerpt: words }) })
      onStaged?.(id)
      focusMoveButton(id)
    }
    if (excerpt instanceof Promise) void settledWithin(excerpt, READ_WITHIN_MS).then(stageWith)
    else stageWith(excerpt)
    close()
  }
  const cancel = (kept?: string) => {
    onCancel?.()
    close(kept)
  }
  return {
    begin,
    card: (
      <AskPopover
        instruction={left?.target === target ? left.instruction : ''}
        key={pending.at}
        onCancel={() => cancel()}
        onLeave={cancel}
        onSubmit={submit}
        reference={reference}
        target={target}
      />
    ),
  }
}
