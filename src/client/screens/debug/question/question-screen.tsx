/*
 * Shows the card with which the agent asks the person, in each state from the open question to
 * what is left in the chat. `questionStates` sets the order and the headings, and `CARDS` gives
 * the content for each id. Three components supply it: `Answerable` is a live card, `OnItsWay` is
 * one held in the middle of sending, and `Answered` builds a finished tool call and draws it as
 * the chat would. The questions are fixed samples, and no answer leaves the page.
 */
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ChooseOutput, ChooseQuestion } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
import type { QuestionAnswer } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { useState, type ReactNode } from 'react'
import { ToolCallBody } from '../../../features/chat/tool-cards/tool-call.tsx'
import { DockedCard } from '../../../features/chat/transcript/composer-dock/composer-dock.tsx'
import { QuestionCard } from '../../../features/chat/transcript/composer-dock/question-card.tsx'
import { openCard, settle } from '../../../features/chat/transcript/composer-dock/question-draft.ts'
import { toolPart } from '../-scenarios/playback.ts'
import { DebugPageScroller, DebugState } from '../debug-state.tsx'
import { Lead } from '../lead.tsx'
import { questionStates, type QuestionStateId } from './question-states.ts'

const COACH: ChooseQuestion = {
  question: 'Which coach shall I book for the tour?',
  header: 'Coach',
  choices: [{ label: 'One with 49 seats' }, { label: 'Two small ones' }, { label: 'None yet, ask for another offer first' }],
}
/**
 * The only sample with `multiSelect`, which is why its reply further down can hold two days.
 */
const DAYS: ChooseQuestion = {
  question: 'On which days can the choir practise in Ghent?',
  header: 'Practice',
  choices: [{ label: 'Friday' }, { label: 'Saturday' }, { label: 'Sunday' }],
  multiSelect: true,
}
const LETTER: ChooseQuestion = {
  question: 'Who signs the letter to the parents?',
  header: 'Letter',
  choices: [{ label: 'Maren' }, { label: 'Marta' }],
}
/**
 * The order matters: the replies of `several-answered` are matched to these questions by place, so
 * “Two small ones” belongs to the coach, Friday and Sunday to the practice days, and the skip to
 * the letter.
 */
const SEVERAL = [COACH, DAYS, LETTER]

const OnItsWay = () => {
  // Opens a card and settles its one question with the first choice, “One with 49 seats”. As a
  // state initialiser this runs once per mount, so the card gets the same draft on each render.
  const [answered] = useState(() =>
    settle(openCard({ id: '', questions: [COACH] }), { own: '', picked: [COACH.choices[0].label], skipped: false }),
  )
  // `onAnswer` does nothing, so the example stays as it is. The settled draft is handed over as
  // `sending`.
  return (
    <DockedCard count={1}>
      <QuestionCard onAnswer={async () => {}} questions={[COACH]} sending={answered} />
    </DockedCard>
  )
}

/**
 * Leaving out `answer` stands for a question that ended without one. `questions` falls back to the
 * single coach question.
 */
type AnsweredProps = { answer?: QuestionAnswer; questions?: readonly ChooseQuestion[] }

/** What the card leaves in the chat. */
function Answered({ answer, questions = [COACH] }: AnsweredProps) {
  // Built once per mount, since the ids and the creation time would otherwise change with each
  // render. Later changes to the props therefore don't reach the part. To show another answer,
  // mount the component anew.
  const [part] = useState(() => {
    const [id, messageId, sessionId] = [StoreId.newPartId(), StoreId.newMessageId(), StoreId.newSessionId()]
    // The part's id also serves as the id of the tool call.
    const seat = { metadata: { createdAt: new Date(), id, messageId, sessionId }, toolCallId: id }
    // Without an answer, the output is just `{ asked: true }`. The `answer` key is left out, not
    // set to `undefined`.
    const output: ChooseOutput = { asked: true, ...(answer && { answer }) }
    return toolPart({ type: 'tool-choose', input: { questions }, output }, seat, 'finished')
  })
  return <ToolCallBody part={part} />
}

/** The card can be answered. It then shows what the agent would be told, and another click starts over. */
function Answerable({ questions }: { questions: readonly ChooseQuestion[] }) {
  // Undefined for as long as the question is open. This alone decides between the card and the
  // JSON.
  const [answer, setAnswer] = useState<QuestionAnswer>()
  if (answer) {
    return (
      <div className="grid justify-items-start gap-2">
        <pre className="w-full overflow-x-auto rounded-md bg-muted p-3 font-mono text-xs select-text">
          {JSON.stringify(answer, null, 2)}
        </pre>
        <button className="text-muted-foreground underline" onClick={() => setAnswer(undefined)} type="button">
          Ask again
        </button>
      </div>
    )
  }
  // While the JSON is shown, the card is unmounted. “Ask again” thus mounts a new card, which
  // keeps nothing from the last round.
  return (
    <DockedCard count={1}>
      <QuestionCard onAnswer={async (given) => setAnswer(given)} questions={questions} />
    </DockedCard>
  )
}

/**
 * The screen leaves out the paragraph under the heading when there is no description.
 */
type QuestionVariant = { card: ReactNode; description?: string }

/**
 * One entry for each id in `questionStates`, as the type demands. Replies hold the labels of
 * choices, not their places. Own words travel in the same `picked` list, as in `own-words`, whose
 * text matches none of the coach's choices. A skipped question has `skipped: true` instead of
 * `picked`, and a note belongs to the answer as a whole, not to one reply.
 */
const CARDS: Readonly<Record<QuestionStateId, QuestionVariant>> = {
  'one-question': { card: <Answerable questions={[COACH]} /> },
  'several-questions': { card: <Answerable questions={SEVERAL} /> },
  sending: { card: <OnItsWay />, description: 'The answer is on its way, and nothing can be changed.' },
  picked: {
    card: <Answered answer={{ replies: [{ picked: ['One with 49 seats'] }] }} />,
    description: 'From here on, as the chat shows what was asked.',
  },
  'picked-with-note': {
    card: <Answered answer={{ note: 'The driver needs a bed too.', replies: [{ picked: ['One with 49 seats'] }] }} />,
  },
  'own-words': { card: <Answered answer={{ replies: [{ picked: ['The train, if it is not much dearer'] }] }} /> },
  'skipped-with-note': {
    card: <Answered answer={{ note: 'Marta decides this on Monday.', replies: [{ skipped: true }] }} />,
  },
  'several-answered': {
    card: (
      <Answered
        answer={{ replies: [{ picked: ['Two small ones'] }, { picked: ['Friday', 'Sunday'] }, { skipped: true }] }}
        questions={SEVERAL}
      />
    ),
  },
  ended: { card: <Answered />, description: 'The person wrote on, or the turn was stopped.' },
}

/** Every state of the card with which the agent asks the person. */
export const QuestionScreen = () => (
  <DebugPageScroller>
    <div className="mx-auto grid max-w-[calc(var(--transcript-column)+4.5rem)] grid-cols-[minmax(0,1fr)] gap-8 px-9 py-7 text-sm">
      <Lead>
        What the agent’s <code>choose</code> call draws. The user picks a choice, writes their own answer, or skips each question, can add a
        note, and sends them all together.
      </Lead>
      {questionStates.map(({ id, label }) => (
        <DebugState className="grid grid-cols-[minmax(0,1fr)] gap-2" id={id} key={id}>
          <h2 className="font-semibold">{label}</h2>
          {CARDS[id].description && <p className="-mt-1 text-muted-foreground">{CARDS[id].description}</p>}
          {CARDS[id].card}
        </DebugState>
      ))}
    </div>
  </DebugPageScroller>
)
