import { useEffect, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import { flushSync } from 'react-dom'

/** A number may also be the start of a reply. It counts as a choice only if nothing else is typed within this time. */
const CHOOSES_AFTER_MS = 600
const REPLY_BOX = '[data-keyboard-home="1"]'

type NumberKeys = {
  card: RefObject<HTMLElement | null>
  /** How many numbered choices the card shows. */
  count: number
  onNumber: (number: number) => void
  /** Sends the picked answers. Undefined while there is nothing to send. */
  onReturn: (() => void) | undefined
  /** Several choices can be picked, one after the other. */
  takesSeveral: boolean
}

/**
 * Lets the person answer the card with a number typed into the empty reply box, which usually has the focus. Returns the number that is
 * about to be picked, as long as more typing could still turn it into the start of a reply.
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
      // An answered card takes no more input while it folds away.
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
          // The last number stands for an answer in the person's own words, which they have yet to write.
          const isLastPick = takesSeveral && held.number < count
          flushSync(choose)
          if (isLastPick) latest.current.onReturn?.()
          return
        }
        const number = letGo()
        if (key === 'Escape' || key === 'Backspace') return take(event)
        // The number was the start of a reply, so insert it before the character that was just typed.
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
