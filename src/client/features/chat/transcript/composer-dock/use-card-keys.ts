import { useLayoutEffect, useRef, type FocusEvent, type KeyboardEvent, type RefObject } from 'react'
import { isTypingTarget } from '../../../../kit/tools/is-typing-target.ts'
import { typesCharacter } from '../../../../kit/tools/types-character.ts'

/** A number may also be the start of what the person writes. It counts as an answer only if nothing else is typed within this time. */
const ANSWERS_AFTER_MS = 600

/** The first key of a word of an input method. */
const BEGINS_WORD = 'Process'
/** An accent, whose letter comes with the next key. If the focus moved before that, the browser would forget it. */
const ACCENT = 'Dead'
const STEPS: Readonly<Record<string, 1 | -1>> = { ArrowDown: 1, ArrowLeft: -1, ArrowRight: 1, ArrowUp: -1 }

type CardKeysOptions = {
  card: RefObject<HTMLElement | null>
  /** The card's answers, in the order of their numbers: buttons, and a field for the person's own answer. */
  choices: () => readonly HTMLElement[]
  /** Focuses the field that the person's words are meant for. */
  enterWords: () => void
}

/**
 * The keys of a card on which the agent waits. The focus is on the question at first, where nothing answers by accident: Space and Enter do
 * nothing, and letters are the person's own words. A number or an arrow leads to an answer.
 */
export function useCardKeys({ card, choices, enterWords }: CardKeysOptions) {
  const held = useRef<{ number: string; choice: HTMLElement; timer: ReturnType<typeof setTimeout> }>(undefined)
  const letGo = () => {
    const { current } = held
    clearTimeout(current?.timer)
    held.current = undefined
    return current
  }
  const give = () => {
    const choice = letGo()?.choice
    if (isTypingTarget(choice)) choice?.focus()
    else choice?.click()
  }
  // An answer to a card that is gone must not be given.
  useLayoutEffect(() => () => clearTimeout(held.current?.timer), [])

  function hold(number: string, choice: HTMLElement) {
    held.current = { number, choice, timer: setTimeout(give, ANSWERS_AFTER_MS) }
    // Show which answer it is. A field would take the next letters without the number.
    if (!isTypingTarget(choice)) choice.focus({ preventScroll: true })
  }
  function write(key: string) {
    const before = letGo()
    // Focus the field first, so that this key types into it.
    enterWords()
    // The field's own number only led there, unless it goes on as in "30".
    const isWritten = before && !(isTypingTarget(before.choice) && /^\p{L}/u.test(key))
    if (isWritten) queueMicrotask(() => document.execCommand('insertText', false, before.number))
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const { key, target } = event
    const step = event.altKey || event.ctrlKey || event.metaKey || event.shiftKey ? undefined : STEPS[key]
    const isCharacter = typesCharacter(event) || key === BEGINS_WORD
    if (isTypingTarget(target)) {
      const { readOnly, value } = target as HTMLTextAreaElement
      // The answer is being sent, so it takes no more words.
      if (readOnly && isCharacter) write(key)
      else if (step && !value && key !== 'ArrowLeft' && key !== 'ArrowRight' && moveBy(step, target)) event.preventDefault()
      return
    }
    const isOnQuestion = target === event.currentTarget
    const isHolding = held.current !== undefined
    if (key === ACCENT) {
      // The number is then part of what the person writes.
      clearTimeout(held.current?.timer)
    } else if (event.repeat && !step) {
      // A key that is still held down was meant for what was there before.
      if (isCharacter || key === 'Enter') event.preventDefault()
    } else if (step) {
      letGo()
      if (moveBy(step, target)) event.preventDefault()
    } else if (isHolding && (key === 'Enter' || key === 'Tab')) {
      event.preventDefault()
      give()
    } else if (isHolding && (key === 'Escape' || key === 'Backspace')) {
      event.preventDefault()
      event.stopPropagation()
      letGo()
      card.current?.focus({ preventScroll: true })
    } else if (!isHolding && (key === 'Enter' || key === ' ')) {
      if (isOnQuestion) event.preventDefault()
    } else if (isCharacter) {
      // A number that was typed before the question could be read is no answer to it.
      const isRead = card.current?.ariaDisabled !== 'true'
      const choice = !isHolding && isRead && /^[1-9]$/.test(key) ? choices()[Number(key) - 1] : undefined
      if (!choice) return write(key)
      event.preventDefault()
      hold(key, choice)
    }
  }

  /** Moves the focus between the answers. From anywhere else, the first one gets it. */
  function moveBy(step: 1 | -1, from: EventTarget): boolean {
    const all = choices()
    const at = all.indexOf(from as HTMLElement)
    if (at < 0 && isTypingTarget(from)) return false
    all[at < 0 ? 0 : at + step]?.focus()
    return true
  }

  return {
    onKeyDown,
    /** Whoever leaves the card after a number has answered. In another window they haven't left it. */
    onBlur({ currentTarget, relatedTarget, target }: FocusEvent<HTMLElement>) {
      if (held.current && !currentTarget.contains(relatedTarget) && document.activeElement !== target) give()
    },
    /** A click takes the place of a number. */
    onPointerDown: () => void letGo(),
  }
}
