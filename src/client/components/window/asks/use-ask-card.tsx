import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { useCallback, useState, type ReactNode } from 'react'
import { AskPopover } from './ask-popover.tsx'
import type { PendingPlace } from './ask-reference.ts'
import { focusMoveButton } from './focus-move-button.ts'
import { useStageAsk } from './staged-asks.ts'

/** An excerpt that is read for longer is left out: the ask must not hang on it. */
const READ_WITHIN_MS = 2000

/** The one card through which places in a file are asked about. The surface draws `card` itself. */
export function useAskCard(path: string): { begin: (place: PendingPlace) => void; card: ReactNode } {
  const stage = useStageAsk()
  const [pending, setPending] = useState<{ place: PendingPlace; at: number }>()
  /** Words that a press beside the card put away, by their target: they are there again when the person comes back to it. */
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
