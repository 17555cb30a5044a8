import { useCallback, type FocusEvent, type FormEvent } from 'react'
import type { ChooseQuestion } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
import type { QuestionAnswer } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { late } from '../../late.tsx'
import { ComposerDock, DockedCard, placeAmong } from './composer-dock.tsx'
import type { QuestionOnShow } from './question-card.tsx'

const QuestionCard = late(async () => (await import('./question-card.tsx')).QuestionCard)

type DockedQuestion = {
  id: string
  card: readonly ChooseQuestion[]
  /** The turn that asked is still running, so the answer waits for its end. */
  held?: boolean
  /** The computer that an answer came from while the computer that asked was away. */
  away?: { by: string }
  /** Whether this computer asked. */
  here: boolean
  computer: string
}
type QuestionsDock = {
  /** In the order in which they are shown. */
  docked: readonly DockedQuestion[]
  send: (id: string, answer: QuestionAnswer) => Promise<unknown>
  /** Called with the question that a card shows. */
  setShown: (id: string, question: QuestionOnShow) => void
  /** Called with the card in which the person writes, and without one when they stop. Other cards wait meanwhile. */
  setWriting: (id?: string) => void
}

export function QuestionDock({ dock: { docked, ...handlers } }: { dock: QuestionsDock }) {
  return (
    <ComposerDock first={docked.at(0)}>
      {(card) => <DockedQuestionCard card={card} count={Math.max(1, docked.length)} {...handlers} />}
    </ComposerDock>
  )
}

type DockedQuestionCardProps = Omit<QuestionsDock, 'docked'> & { card: DockedQuestion; count: number }

function DockedQuestionCard({
  card: { away, card, computer, held, here, id },
  count,
  send,
  setShown,
  setWriting,
}: DockedQuestionCardProps) {
  const onShown = useCallback((question: QuestionOnShow) => setShown(id, question), [id, setShown])
  const onInput = ({ target }: FormEvent) => setWriting(target instanceof HTMLTextAreaElement && target.value ? id : undefined)
  const onBlur = ({ currentTarget, relatedTarget, target }: FocusEvent) => {
    // The text field keeps the focus when the person switches to another app.
    if (!currentTarget.contains(relatedTarget) && document.activeElement !== target) setWriting()
  }
  return (
    <div className="contents" onBlur={onBlur} onInput={onInput}>
      <DockedCard count={count}>
        <QuestionCard
          id={id}
          onAnswer={(answer) => send(id, answer)}
          onShown={onShown}
          place={placeAmong(count)}
          questions={card}
          status={held ? 'held' : 'open'}
        />
        {away && (
          <p className="mt-2 shrink-0 text-xs text-muted-foreground">
            You answered from {away.by} while {here ? 'this computer' : computer} was away, so it’s asking again.
          </p>
        )}
      </DockedCard>
    </div>
  )
}
