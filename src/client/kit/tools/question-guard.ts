import { useLayoutEffect, type RefObject } from 'react'
import { isTypingTarget } from './is-typing-target.ts'
import { typesCharacter } from './types-character.ts'

/**
 * The keyboard of questions depends on who raised them. One that the person's own press raised gives it to the harmless answer. One that a
 * page raised takes it to the question itself, where no letter or space answers, or to its first field, and a page's message to its only
 * button. One that an agent raised takes nothing from somebody who types. The last two also need this guard.
 */
const READ_WITHIN_MS = 500

/**
 * Guards one question after another in the same panel, told apart by `question`. `takesWords` says that letters are the person's own words
 * there and answer nothing, so that only clicks, Enter and Space are ignored.
 */
export function useQuestionGuard(
  panel: RefObject<HTMLElement | null>,
  question: unknown,
  { isGuarded = true, takesWords = false }: { isGuarded?: boolean; takesWords?: boolean } = {},
): void {
  useLayoutEffect(
    () => (panel.current && isGuarded ? guardQuestion(panel.current, takesWords) : undefined),
    [isGuarded, panel, question, takesWords],
  )
}

/** When the person last pressed something in a web page. */
let pressedInPageAt = -Infinity

/** Call it for a press inside a web page, which gives the window no event. */
export const notePagePress = (): void => void (pressedInPageAt = performance.now())

/**
 * Makes a question ignore keys and clicks for its first half second, because they were meant for what was there before. Whoever types or
 * clicks on through the question hasn't read it either, so neither the Enter at the end of their sentence nor the next click of a game counts
 * until they pause for as long. Hand it to the question's panel as its `ref`.
 */
export function guardQuestion(panel: HTMLElement | null, takesWords = false): (() => void) | undefined {
  if (!panel) return undefined
  const shownAt = performance.now()
  /** When the person last went on with something else than the question. */
  let busyAt = shownAt
  let timer: ReturnType<typeof setTimeout> | undefined
  const release = () => void (panel.ariaDisabled = null)
  const noteBusy = (at: number) => {
    busyAt = at
    clearTimeout(timer)
    panel.ariaDisabled = 'true'
    timer = setTimeout(release, at + READ_WITHIN_MS - performance.now())
  }
  noteBusy(shownAt)
  // A busy window handles events late, so their own time counts.
  const isSoonAfter = (at: number, { timeStamp }: Event) => timeStamp - at < READ_WITHIN_MS
  /** Whether a press answers the question, or begins to. */
  function isAnswer(event: Event): boolean {
    const isBusy = isSoonAfter(Math.max(busyAt, pressedInPageAt), event)
    if (!(event instanceof KeyboardEvent) || pressesButton(event)) {
      if (isBusy) noteBusy(event.timeStamp)
      return !isBusy
    }
    // Words that nothing here takes are for something else.
    if (typesCharacter(event) && (isBusy || !(takesWords || isTypingTarget(event.target)))) noteBusy(event.timeStamp)
    return !isSoonAfter(shownAt, event)
  }
  /** Whether the latest press was an answer. Its repetitions and its release follow it. */
  let isMeant = false
  const hold = (event: Event) => {
    const isRepeated = event instanceof KeyboardEvent && event.repeat
    const isRelease = event.type === 'click' || event.type === 'keyup'
    if (!isRelease && !isRepeated) isMeant = isAnswer(event)
    // Assistive technology clicks without a press.
    const isPressless = event instanceof MouseEvent && event.type === 'click' && event.detail === 0
    const isWord = takesWords && event instanceof KeyboardEvent && !pressesButton(event)
    if (isMeant || isWord || (isPressless && !isSoonAfter(shownAt, event))) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const over = new AbortController()
  // A switch is only pressed as the key is released.
  for (const type of ['keydown', 'keyup', 'pointerdown', 'click'])
    panel.addEventListener(type, hold, { capture: true, signal: over.signal })
  return () => {
    over.abort()
    clearTimeout(timer)
    release()
  }
}

/** Whether a key may still be meant for the button that had the focus before. */
const pressesButton = ({ key, target }: KeyboardEvent) => key === 'Enter' || (key === ' ' && !isTypingTarget(target))
