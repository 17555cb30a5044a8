/*
 * Shows the agent's questions one by one, collects a reply to each and hands them all to
 * `onAnswer` in one call. The whole answer lives in one `CardState`, which the helpers from
 * `question-draft.ts` replace rather than modify. Edits go through `change`, which also reports
 * them to `onFillIn`; answers that settle a question go through `done`, which either keeps the new
 * state or sends it. What was filled in elsewhere comes back through the `filledIn` prop and is
 * merged while rendering. While an answer is being sent, picks and confirmations are ignored and
 * the text fields are read-only.
 */
import { Check } from 'lucide-react'
import { useContext, useEffect, useLayoutEffect, useRef, useState, type ReactNode, type RefObject } from 'react'
import type { FilledIn } from '@tesselwick/workspace/lib/agent-tools/asks/filled-in.ts'
import type { ChooseQuestion } from '@tesselwick/workspace/lib/agent-tools/tools/choose.ts'
import type { QuestionAnswer } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import type { ViewContext } from '@tesselwick/workspace/lib/session-message/data-parts/sent-with-message.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { useQuestionGuard } from '../../../../kit/tools/question-guard.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { Textarea } from '../../../../kit/ui/textarea.tsx'
import { AnswerButton } from '../permission-asks/answer-button.tsx'
import { FocusReplyBoxContext, revealTypedRow } from './dock-focus.ts'
import {
  canSettle,
  filledInBy,
  isAnswered,
  openCard,
  repliesOf,
  settle,
  withChoiceToggled,
  UNTOUCHED,
  withDraft,
  withFilledIn,
  type CardState,
} from './question-draft.ts'
import { useCardKeys } from './use-card-keys.ts'

/** The question that a card shows. It goes along with a message that is sent in the meantime. */
export type QuestionOnShow = NonNullable<ViewContext['question']>

type QuestionCardProps = {
  id?: string
  /**
   * Needs at least one question, because the first one is read without a check. The drafts are
   * created once, so the number of questions must not change while the card is mounted.
   */
  questions: readonly ChooseQuestion[]
  /** What the person has filled in before, or in another window. */
  filledIn?: readonly FilledIn[]
  /** Called with each change to what is filled in, so that it can be kept. */
  onFillIn?: (filledIn: readonly FilledIn[]) => void
  /** The card's position among the waiting cards. */
  place?: string
  /** Rejects if the answer couldn't be sent, so that the card can send it again. */
  onAnswer: (answer: QuestionAnswer) => Promise<unknown>
  /**
   * Is a dependency of an effect, so pass a stable function, or it is called again after each
   * render.
   */
  onShown?: (question: QuestionOnShow) => void
  /** Answers that are already being sent when the card appears. */
  sending?: CardState
}

/**
 * One shared array, so that the default is the same object on each render. A fresh `[]` would
 * differ from `known` every time and set state without end.
 */
const NOTHING: readonly FilledIn[] = []

/** The agent's questions to the person, one at a time. All answers are sent together. */
export function QuestionCard({ filledIn = NOTHING, id = '', onAnswer, onFillIn, onShown, place, questions, sending }: QuestionCardProps) {
  // Answers that are already being sent win over `filledIn`. Both are read here only on mount;
  // later changes to `filledIn` are merged below.
  const [state, setState] = useState(() => sending ?? openCard({ id, questions }, filledIn))
  // Begins the id of each change made by this mounted card, so that the card recognizes its own
  // changes when they come back in `filledIn`.
  const [self] = useState(() => crypto.randomUUID())
  const [known, setKnown] = useState(filledIn)
  // Setting state while rendering makes React render again before it shows anything. `known` is
  // updated too, so the next pass skips this block.
  if (filledIn !== known) {
    setKnown(filledIn)
    // Takes only entries for this card that another card instance made and that weren't in the
    // previous list. Without the check on `self`, a late echo could undo typing: after "ab", the
    // returning entry for "a" would remove the "b".
    const fromElsewhere = filledIn.filter(
      ({ ask, change }) => ask === id && !change.startsWith(self) && !known.some((each) => each.change === change),
    )
    // The step stays as it is, so a merge never moves the person to another question. It also
    // bypasses `change`, so that merged entries aren't reported back as new ones.
    if (fromElsewhere.length) setState(withFilledIn(state, { id, questions }, fromElsewhere))
  }
  // Undefined means that there is no note field. An empty string is an open field with nothing in
  // it yet.
  const { note } = state
  // A note that was there before must not take the keyboard as the card appears.
  const [isAddingNote, setAddingNote] = useState(false)
  // Goes back to false only when sending fails. After a success the card stays locked until it is
  // removed.
  const [isSending, setSending] = useState(sending !== undefined)
  const card = useRef<HTMLDivElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const question = questions[state.step]
  const draft = state.drafts[state.step]
  const isMulti = question.multiSelect ?? false
  const keepKeyboard = useKeyboardInCard(card, state.step)
  useQuestionGuard(card, state.step, { takesWords: true })
  const own = useRef<HTMLTextAreaElement>(null)
  const focusReplyBox = useContext(FocusReplyBoxContext)
  const keys = useCardKeys({
    card,
    // Read from the page at each key press, so these are the answers to the question on show. The
    // text field carries `data-choice` too and comes last: with three choices, 4 leads to it.
    choices: () => Array.from(card.current?.querySelectorAll<HTMLElement>('[data-choice]') ?? []),
    enterWords() {
      if (isSending) return focusReplyBox()
      own.current?.focus()
      // An offset of -1 wraps to a huge number and is cut to the length of the text, so the caret
      // lands at the end of the draft.
      own.current?.setSelectionRange(-1, -1)
    },
  })

  // Drafts are compared by identity, so only those that were replaced are reported. Each call has
  // its own change id, which the merge above relies on to tell new entries from known ones.
  const keep = (before: CardState, after: CardState) => {
    const changed = filledInBy(`${self} ${crypto.randomUUID()}`, before, after, { id, questions })
    if (changed.length) onFillIn?.(changed)
  }
  // `next` must be a complete state built from the current `state`: a second call in the same
  // render would start from the same `state` and drop the first change.
  const change = (next: CardState) => {
    setState(next)
    keep(state, next)
  }
  useEffect(() => {
    onShown?.({
      text: question.question,
      at: state.step + 1,
      of: questions.length,
      choices: question.choices.map(({ label }) => label),
    })
  }, [onShown, question, questions.length, state.step])

  // Takes the state as an argument, because `state` still holds the previous render's value when
  // `done` calls this right after `setState`.
  const send = async (answered: CardState) => {
    if (isSending) return
    setSending(true)
    // A missing or blank note ends up falsy, and the answer then has no `note` key at all.
    const words = note?.trim()
    try {
      await onAnswer({ replies: repliesOf(answered), ...(words && { note: words }) })
    } catch {
      // `onAnswer` has already reported the error. The card keeps the person's choices.
      setSending(false)
      // `done` doesn't keep the last answer before sending it. Comparing with an empty card
      // reports every question again, that answer included.
      keep(openCard({ id, questions }), answered)
    }
  }
  const done = (next: CardState) => {
    // Must run before the state changes, while the button that was used is still in the page and
    // has the focus.
    keepKeyboard()
    // The last answer sends the card by itself unless a note field is open, even an empty one. The
    // person may still be writing there, so they have to press Send.
    if (!isAnswered(next) || note !== undefined) return change(next)
    setState(next)
    void send(next)
  }

  const pick = (label: string) => {
    if (isSending) return
    // A multiple-choice question stays open for more picks. Otherwise a pick settles it and clears
    // the person's own words: after typing "blue", a click on "Red" leaves only "Red".
    if (isMulti) change(withDraft(state, withChoiceToggled(draft, label)))
    else done(settle(state, { own: '', picked: [label], skipped: false }))
  }
  // Shared by Enter in the text field and by the answer button. With a single choice, own words
  // beat an earlier pick: "Red" picked and "dark red" typed gives no picks, while typing only
  // spaces keeps "Red". If nothing is filled in and questions are still open, nothing happens.
  const confirm = () => {
    if (isSending) return
    if (isAnswered(state)) void send(state)
    else if (canSettle(draft))
      done(settle(state, { ...draft, picked: isMulti ? draft.picked : draft.own.trim() ? [] : draft.picked, skipped: false }))
  }
  // Counts the open questions besides this one. With three questions, one settled and an open one
  // on show, it is 1 and the button says Next; at 0 it says Send.
  const left = state.drafts.filter(({ isSettled }, at) => !isSettled && at !== state.step).length
  const hasOwn = draft.own.trim() !== ''
  /** If only one answer counts, the person's own words replace what they picked before. */
  const isPicked = (label: string) => draft.picked.includes(label) && (isMulti || !hasOwn)
  // Going back to a settled answer while others are open offers no button until that answer is
  // edited, which opens it again.
  const offersSend = isAnswered(state) || (!draft.isSettled && canSettle(draft))

  return (
    <div
      aria-label={question.question}
      className="flex min-h-0 flex-col outline-none"
      data-card-home=""
      data-slot="question-card"
      {...keys}
      ref={card}
      role="group"
      tabIndex={-1}
    >
      {(questions.length > 1 || place) && (
        <div className="mb-2 flex min-h-6 shrink-0 flex-wrap items-center gap-1">
          {questions.length > 1 &&
            questions.map(({ header }, at) => (
              <QuestionTab
                isOnShow={at === state.step}
                isSettled={state.drafts[at].isSettled}
                key={at}
                onClick={() => setState({ ...state, step: at })}
              >
                {header || `${at + 1}`}
              </QuestionTab>
            ))}
          {place && <span className="ml-auto shrink-0 text-xs text-muted-foreground tabular-nums">{place}</span>}
        </div>
      )}
      {/* In a small window only this part scrolls, so that the buttons for sending the answer stay visible. */}
      <div className="-mx-2 flex min-h-18 flex-col overflow-y-auto overscroll-contain" key={state.step} ref={list}>
        <h3 className="shrink-0 px-2 pb-2 text-base leading-5 font-semibold wrap-anywhere">{question.question}</h3>
        {question.choices.map(({ label }, at) => (
          <button
            aria-pressed={isPicked(label)}
            className="group/choice flex min-h-9 shrink-0 items-center gap-2.5 rounded-md px-2 py-1.5 text-left text-sm -outline-offset-3 transition-colors hover:bg-accent"
            data-choice=""
            key={at}
            onClick={() => pick(label)}
            type="button"
          >
            <ChoiceNumber isMulti={isMulti} isSelected={isPicked(label)}>
              {at + 1}
            </ChoiceNumber>
            <span className="min-w-0 wrap-anywhere">{label}</span>
          </button>
        ))}
        <label className="group/choice flex min-h-9 shrink-0 cursor-text items-start gap-2.5 rounded-md px-2 py-1.5 text-sm transition-colors hover:bg-accent">
          <ChoiceNumber isMulti={isMulti} isSelected={hasOwn}>
            {question.choices.length + 1}
          </ChoiceNumber>
          <textarea
            aria-label="Your own answer"
            className="mt-[3px] field-sizing-content w-full min-w-0 resize-none outline-none placeholder:text-muted-foreground"
            data-choice=""
            onChange={({ currentTarget: { value } }) => {
              // Typing takes back a skip, so the draft starts afresh.
              const before = draft.skipped ? UNTOUCHED : draft
              // An edited answer has to be confirmed again, even if it was settled before.
              change(withDraft(state, { ...before, own: value, isSettled: false }))
              if (list.current) revealTypedRow(list.current)
            }}
            onKeyDown={(event) => {
              // Shift+Enter starts a new line, and Enter during composition only accepts the input
              // method's word.
              if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
              event.preventDefault()
              confirm()
            }}
            placeholder="Something else"
            readOnly={isSending}
            ref={own}
            rows={1}
            value={draft.own}
          />
        </label>
      </div>
      {note !== undefined && (
        <Textarea
          aria-label="Note"
          autoFocus={isAddingNote}
          className="mt-2 max-h-32 min-h-9 shrink-0"
          onChange={({ currentTarget }) => change({ ...state, note: currentTarget.value })}
          onKeyDown={({ key }) => key === 'Escape' && !note.trim() && change(withoutNote(state))}
          placeholder="Anything else the agent should know"
          readOnly={isSending}
          value={note}
        />
      )}
      <div className="mt-2 flex shrink-0 items-center gap-2">
        {(offersSend || isSending) && (
          <AnswerButton onClick={confirm} pending={isSending}>
            {left > 0 ? 'Next' : 'Send'}
          </AnswerButton>
        )}
        {note === undefined && !isSending && (
          <Button
            className="-ml-2 text-muted-foreground first:-ml-3"
            onClick={() => {
              // Both updates land in the same render, so `autoFocus` is already true when the
              // field mounts.
              setAddingNote(true)
              change({ ...state, note: '' })
            }}
            size="sm"
            type="button"
            variant="ghost"
          >
            Add a note
          </Button>
        )}
        <span className="grow" />
        {!isSending && (
          <Button
            className="-mr-3"
            onClick={() => done(settle(state, { own: '', picked: [], skipped: true }))}
            size="sm"
            type="button"
            variant="ghost"
          >
            Skip
          </Button>
        )}
      </div>
    </div>
  )
}

/**
 * Removes the key, since an empty string would leave the field open and hold back the automatic
 * sending.
 */
const withoutNote = ({ note: _note, ...state }: CardState): CardState => state

/** Keeps the focus in the card for people who answer by keyboard: it goes to the next question, or to this one if its button is gone. */
function useKeyboardInCard(card: RefObject<HTMLElement | null>, step: number): () => void {
  const isIn = useRef(false)
  const shown = useRef(step)
  // Has no dependencies, so it runs after every commit. The flag is cleared each time and thus
  // covers only the first commit after the returned function was called.
  useLayoutEffect(() => {
    const { current: element } = card
    if (isIn.current && element && (step !== shown.current || !element.contains(document.activeElement)))
      element.focus({ preventScroll: true })
    isIn.current = false
    shown.current = step
  })
  // Records whether the focus is in the card now. Once a focused button is removed, the browser no
  // longer tells where the focus was.
  return () => void (isIn.current = card.current?.contains(document.activeElement) ?? false)
}

type QuestionTabProps = { children: ReactNode; isOnShow: boolean; isSettled: boolean; onClick: () => void }

const QuestionTab = ({ children, isOnShow, isSettled, onClick }: QuestionTabProps) => (
  <button
    aria-current={isOnShow ? 'step' : undefined}
    className={cn(
      'flex h-6 max-w-40 min-w-0 items-center gap-1 rounded-sm px-2 text-xs transition-colors first:-ml-2',
      isOnShow ? 'bg-accent font-medium text-foreground' : 'text-muted-foreground hover:bg-accent',
    )}
    onClick={onClick}
    type="button"
  >
    {isSettled && <Check absoluteStrokeWidth aria-label="Answered" className="shrink-0 text-brand-ink" size={12} strokeWidth={2} />}
    <span className="truncate">{children}</span>
  </button>
)

/** The number of a choice: round if only one can be picked, square if several can. */
const ChoiceNumber = ({ children, isMulti, isSelected }: { children: ReactNode; isMulti: boolean; isSelected: boolean }) => (
  <span
    aria-hidden
    className={cn(
      'grid size-6 shrink-0 place-items-center text-xs tabular-nums transition-colors',
      isMulti ? 'rounded-sm' : 'rounded-full',
      isSelected
        ? 'bg-brand text-brand-foreground'
        : 'text-soft-foreground inset-ring inset-ring-border group-hover/choice:inset-ring-input',
    )}
    data-selected={isSelected || undefined}
    data-slot="choice-number"
  >
    {children}
  </span>
)
