import { useCallback, type FocusEvent } from 'react'
import type { FilledIn } from '@tesselwick/workspace/lib/agent-tools/asks/filled-in.ts'
import type { ChooseQuestion } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { QuestionAnswer } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { late } from '../../../../kit/ui/late.tsx'
import { askedAgainLine } from '../permission-asks/asked-again-line.ts'
import { ComposerDock, DockedCard, placeAmong } from './composer-dock.tsx'
import type { QuestionOnShow } from './question-card.tsx'
import { useFilledIn } from './use-filled-in.ts'

const QuestionCard = late(async () => (await import('./question-card.tsx')).QuestionCard)

type DockedQuestion = {
  id: string
  card: readonly ChooseQuestion[]
  /** The computer that an answer came from while the computer that asked was away. */
  away?: { by: string }
  /** Whether this computer asked. */
  here: boolean
  computer: string
}
type QuestionsDock = {
  chatId: ChatId
  /** In the order in which they are shown. */
  docked: readonly DockedQuestion[]
  send: (id: string, answer: QuestionAnswer) => Promise<unknown>
  /** Called with the question that a card shows. */
  setShown: (id: string, question: QuestionOnShow) => void
  fillIn: (filledIn: readonly FilledIn[]) => void
  /** Called with the card that has the keyboard, and without one when it leaves. Other cards wait meanwhile. */
  setInUse: (id?: string) => void
}

export function QuestionDock({ dock: { chatId, docked, ...handlers } }: { dock: QuestionsDock }) {
  const filledIn = useFilledIn(chatId)
  return (
    <ComposerDock first={filledIn && docked.at(0)}>
      {(card) => <DockedQuestionCard card={card} count={Math.max(1, docked.length)} filledIn={filledIn} {...handlers} />}
    </ComposerDock>
  )
}

type DockedQuestionCardProps = Omit<QuestionsDock, 'chatId' | 'docked'> & {
  card: DockedQuestion
  count: number
  filledIn: readonly FilledIn[] | undefined
}

function DockedQuestionCard({
  card: { away, card, computer, here, id },
  count,
  fillIn,
  filledIn,
  send,
  setShown,
  setInUse,
}: DockedQuestionCardProps) {
  const onShown = useCallback((question: QuestionOnShow) => setShown(id, question), [id, setShown])
  const onBlur = ({ currentTarget, relatedTarget, target }: FocusEvent) => {
    // The focus stays where it is when the person switches to another app.
    if (!currentTarget.contains(relatedTarget) && document.activeElement !== target) setInUse()
  }
  return (
    <div className="contents" onBlur={onBlur} onFocus={() => setInUse(id)}>
      <DockedCard count={count}>
        <QuestionCard
          filledIn={filledIn}
          id={id}
          onAnswer={(answer) => send(id, answer)}
          onFillIn={fillIn}
          onShown={onShown}
          place={placeAmong(count)}
          questions={card}
        />
        {away && (
          <p className="mt-2 shrink-0 text-xs text-muted-foreground">
            {askedAgainLine({ away, computer, here })}
            {!here && ` A message here goes on without ${computer}.`}
          </p>
        )}
      </DockedCard>
    </div>
  )
}
