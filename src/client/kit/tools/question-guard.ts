import { useLayoutEffect, type RefObject } from 'react'
import { isTypingTarget } from './is-typing-target.ts'
import { typesCharacter } from './types-character.ts'

/**
 * The keyboard of questions depends on who raised them. One that the person's own press raised gives it to the harmless answer. One that a
 * page raised takes it to the question itself, where no letter or space answers, or to its first field, and a page's message to its only
 * button. One that an agent raised takes nothing from somebody who types. The last two also need this guard.
 */
export const READ_WITHIN_MS = 500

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

/**
 * Makes a question ignore keys and clicks for its first half second, because they were meant for what was there before. Whoever types on
 * through the question hasn't read it either, so the Enter at the end of their sentence doesn't count. Hand it to the question's panel as its
 * `ref`.
 */
export function guardQuestion(panel: HTMLElement | null, takesWords = false): (() => void) | undefined {
  if (!panel) return undefined
  const shownAt = performance.now()
  // A busy window handles events late, so their own time counts.
  const isEarly = ({ timeStamp }: Event) => timeStamp - shownAt < READ_WITHIN_MS
  /** When the person last typed on without a pause. */
  let typedOnAt = shownAt
  const isTypingOn = (event: KeyboardEvent) => {
    const isOn = event.timeStamp - typedOnAt < READ_WITHIN_MS
    if (isOn && typesCharacter(event)) typedOnAt = event.timeStamp
    return isOn
  }
  /** Whether the latest press began when the question could have been read. Its repetitions and its release follow it. */
  let isMeant = false
  const hold = (event: Event) => {
    const isRepeated = event instanceof KeyboardEvent && event.repeat
    const isRelease = event.type === 'click' || event.type === 'keyup'
    const isSentencesEnd = event instanceof KeyboardEvent && !isRelease && isTypingOn(event) && pressesButton(event)
    if (!isRelease && !isRepeated) isMeant = !isEarly(event) && !isSentencesEnd
    // Assistive technology clicks without a press.
    const isPressless = event instanceof MouseEvent && event.type === 'click' && event.detail === 0
    const isWord = takesWords && event instanceof KeyboardEvent && !pressesButton(event)
    if (isMeant || isWord || (isPressless && !isEarly(event))) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const over = new AbortController()
  // A switch is only pressed as the key is released.
  for (const type of ['keydown', 'keyup', 'pointerdown', 'click'])
    panel.addEventListener(type, hold, { capture: true, signal: over.signal })
  panel.ariaDisabled = 'true'
  const release = () => void (panel.ariaDisabled = null)
  const timer = setTimeout(release, READ_WITHIN_MS)
  return () => {
    over.abort()
    clearTimeout(timer)
    release()
  }
}

/** Whether a key may still be meant for the button that had the focus before. */
const pressesButton = ({ key, target }: KeyboardEvent) => key === 'Enter' || (key === ' ' && !isTypingTarget(target))
