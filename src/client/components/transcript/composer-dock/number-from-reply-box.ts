import { useEffect, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import { flushSync } from 'react-dom'

/** A number may also begin a reply: it is one as soon as more is typed. */
const CHOOSES_AFTER_MS = 600
const REPLY_BOX = '[data-keyboard-home="1"]'

type NumberKeys = {
  card: RefObject<HTMLElement | null>
  /** How many numbers the card shows. */
  count: number
  onNumber: (number: number) => void
  /** Sends what is picked; missing while there is nothing to send. */
  onReturn: (() => void) | undefined
  /** Several can be picked, one press after the other. */
  takesSeveral: boolean
}

/**
 * The keyboard rests in the reply box, so a choice's number that is pressed there while nothing is written answers the card above.
 * Answers the number that is about to, for as long as more letters can still make it the beginning of a reply.
 */
export function useNumberFromReplyBox({ card, ...given }: NumberKeys): number | undefined {
  const [pressed, setPressed] = useState<number>()
  const latest = useRef(given)
  useLayoutEffect(() => void (latest.current = given))
  useEffect(() => {
    let held: { number: number; timer: ReturnType<typeof setTimeout> } | undefined
    const letGo = () => {
      const number = held?.number
      clearTimeout(held?.timer)
      held = undefined
      setPressed(undefined)
      return number
    }
    const choose = () => {
      const number = letGo()
      if (number !== undefined) latest.current.onNumber(number)
    }
    const take = (event: KeyboardEvent) => {
      event.preventDefault()
      event.stopPropagation()
    }
    const hold = (event: KeyboardEvent) => {
      take(event)
      held = { number: Number(event.key), timer: setTimeout(choose, CHOOSES_AFTER_MS) }
      setPressed(held.number)
    }
    const onKey = (event: KeyboardEvent) => {
      const { altKey, ctrlKey, key, metaKey, repeat, target } = event
      const box = target instanceof Element ? target.closest(REPLY_BOX) : null
      // A card that has been answered folds away, and takes nothing any more.
      const isOpen = card.current?.closest('[inert]') === null
      const isHere = isOpen && box && card.current?.closest('[data-slot=chat-conversation]')?.contains(box)
      if (!isHere || altKey || ctrlKey || metaKey || event.isComposing || key === 'Shift') return
      const isNumber = /^[1-9]$/.test(key) && Number(key) <= latest.current.count
      if (held) {
        if (repeat) return take(event)
        if (isNumber && latest.current.takesSeveral) {
          choose()
          return hold(event)
        }
        if (key === 'Enter') {
          take(event)
          const { count, takesSeveral } = latest.current
          // The last number stands for the person's own words, which are still to come.
          const isLastPick = takesSeveral && held.number < count
          flushSync(choose)
          if (isLastPick) latest.current.onReturn?.()
          return
        }
        const number = letGo()
        if (key === 'Escape' || key === 'Backspace') return take(event)
        // It was the first letter of words: it stands before the one that is typed now.
        document.execCommand('insertText', false, String(number))
        return
      }
      if (repeat || !box.hasAttribute('data-empty')) return
      if (isNumber) return hold(event)
      if (key === 'Enter' && !event.shiftKey && latest.current.onReturn) {
        take(event)
        latest.current.onReturn()
      }
    }
    addEventListener('keydown', onKey, { capture: true })
    return () => {
      removeEventListener('keydown', onKey, { capture: true })
      clearTimeout(held?.timer)
    }
  }, [card])
  return pressed
}
