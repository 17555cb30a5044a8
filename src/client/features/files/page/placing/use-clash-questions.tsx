import { useCallback, useEffect, useRef, useState, type ReactNode } from 'react'
import { useDeferredModalState } from '../../../../kit/hooks/use-deferred-modal-state.ts'
import { AlertDialog, AlertDialogContent } from '../../../../kit/ui/alert-dialog.tsx'
import { answerClashes, type Clash, type ClashAnswer, type ClashAnswers, type ClashQuestion } from './answer-clashes.ts'
import { ClashDialog, type PlacingVerb } from './clash-dialog.tsx'

/** `folder` is the name of the destination. */
type Words = { folder: string; verb: PlacingVerb }
type Asking = ClashQuestion & Words & { id: number; settle: (answers: ClashAnswers | null) => void }

export type AskClashes = (clashes: readonly Clash[], words: Words) => Promise<ClashAnswers | null>

/**
 * Asks about files whose names are taken, one at a time. `ask` resolves to the answers for all of them, or to null if the person stops, and
 * then nothing may be placed. The caller must render `dialog`.
 */
export function useClashQuestions(): { ask: AskClashes; dialog: ReactNode } {
  /** The first one is on screen. The others wait for their turn. */
  const asked = useRef<readonly Asking[]>([])
  const count = useRef(0)
  const [asking, setAsking] = useState<Asking>()
  const { content: shown, onExitComplete } = useDeferredModalState(asking)
  // When the page closes, its questions are cancelled and nothing is placed.
  useEffect(
    () => () => {
      for (const { settle } of asked.current) settle(null)
      asked.current = []
    },
    [],
  )

  const ask = useCallback<AskClashes>((clashes, words) => {
    if (!clashes.length) return Promise.resolve({})
    const { promise, resolve } = Promise.withResolvers<ClashAnswers | null>()
    asked.current = [...asked.current, { ...words, answers: {}, at: 0, clashes, id: ++count.current, settle: resolve }]
    setAsking(asked.current[0])
    return promise
  }, [])
  function show(next: readonly Asking[]) {
    asked.current = next
    setAsking(next[0])
  }
  function settle(answers: ClashAnswers | null) {
    const [first, ...others] = asked.current
    first?.settle(answers)
    show(others)
  }
  function onAnswer(answer: ClashAnswer, toAll: boolean) {
    const [first, ...others] = asked.current
    if (!first) return
    const next = answerClashes(first, answer, toAll)
    if (next.at < first.clashes.length) show([{ ...first, ...next }, ...others])
    else settle(next.answers)
  }

  const clash = shown?.clashes[shown.at]
  return {
    ask,
    dialog: (
      <AlertDialog onOpenChange={(open) => !open && settle(null)} open={asking !== undefined}>
        <AlertDialogContent initialFocus={false} maxWidth="30rem" onExitComplete={onExitComplete}>
          {shown && clash && (
            <ClashDialog
              clash={clash}
              folder={shown.folder}
              key={`${shown.id}:${shown.at}`}
              onAnswer={onAnswer}
              onStop={() => settle(null)}
              remaining={shown.clashes.length - shown.at}
              verb={shown.verb}
            />
          )}
        </AlertDialogContent>
      </AlertDialog>
    ),
  }
}
