import { settledWithin } from '@tesselwick/shared/bounded-waits.ts'
import { useSetAtom } from 'jotai'
import { useCallback, useEffect, useState, type ReactNode } from 'react'
import { openCommentsAtom, useBegunComments } from './begun-comments.ts'
import { AskPopover } from './comment-popover.tsx'
import type { PendingPlace } from './comment-reference.ts'
import { clipExcerpt, useStageAsk } from './staged-comments.ts'

/** An excerpt that takes longer to read is left out, so that it can't block the ask. */
const READ_WITHIN_MS = 2000

type Pending = {
  /** The begun comment that the card writes. */
  id: string
  instruction: string
  place: PendingPlace
  at: number
}

/** The card for asking about places in a file. The surface has to render `card` itself. */
export function useAskCard(path: string): { begin: (place: PendingPlace) => void; card: ReactNode } {
  const stage = useStageAsk()
  const begun = useBegunComments()
  const [pending, setPending] = useState<Pending>()
  useOpenComment(pending?.id)
  const begin = useCallback(
    (place: PendingPlace) => {
      // The person may have left the card for another place or file, and returns now.
      const { id = crypto.randomUUID(), instruction = '' } = begun.at(path, place.target) ?? {}
      setPending((before) => ({ at: (before?.at ?? 0) + 1, id, instruction, place }))
    },
    [begun, path],
  )
  if (!pending) return { begin, card: undefined }

  const { id: begunId, instruction: written, place } = pending
  const { excerpt, onCancel, onStaged, reference, target } = place
  const submit = (instruction: string) => {
    const stageWith = (words?: string) => {
      const id = stage({ instruction, path, target, ...(words && { excerpt: words }) })
      begun.drop(begunId)
      onStaged?.(id)
    }
    if (excerpt instanceof Promise) void settledWithin(excerpt, READ_WITHIN_MS).then(stageWith)
    else stageWith(excerpt)
    setPending(undefined)
  }
  const leave = () => {
    onCancel?.()
    setPending(undefined)
  }
  return {
    begin,
    card: (
      <AskPopover
        instruction={written}
        key={pending.at}
        onCancel={() => {
          begun.drop(begunId)
          leave()
        }}
        onLeave={leave}
        onSubmit={submit}
        onWrite={(instruction) =>
          begun.keep({
            id: begunId,
            instruction,
            path,
            target,
            ...(typeof excerpt === 'string' && excerpt && { excerpt: clipExcerpt(excerpt) }),
          })
        }
        reference={reference}
        target={target}
      />
    ),
  }
}

/** Notes that a card shows a begun comment, which then needs no other place. */
function useOpenComment(id: string | undefined): void {
  const setOpen = useSetAtom(openCommentsAtom)
  useEffect(() => {
    if (id === undefined) return undefined
    setOpen((open) => new Set([...open, id]))
    return () => setOpen((open) => new Set([...open].filter((each) => each !== id)))
  }, [id, setOpen])
}
