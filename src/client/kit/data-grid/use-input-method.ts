import { useEffect, useEffectEvent, useState, type KeyboardEvent } from 'react'
import type { Position } from './selection.ts'

/** Browsers give this code to keys that an input method handles. Some name the letter as well. */
const HANDLED_KEY = 229
export const isForInputMethod = ({ keyCode, nativeEvent }: KeyboardEvent): boolean => nativeEvent.isComposing || keyCode === HANDLED_KEY

/** A browser's own way to give an element text that it draws itself. */
type TextContext = EventTarget & {
  readonly text: string
  updateControlBounds(bounds: DOMRect): void
  updateSelectionBounds(bounds: DOMRect): void
  updateText(start: number, end: number, text: string): void
}
type Contexts = { EditContext?: new () => TextContext }

type InputMethodOptions = {
  scroller: HTMLElement | null
  /** The selected cell. Undefined if nothing can be written into it. */
  cell: Position | undefined
  /** Where the selected cell is on screen. */
  boxOfCell: () => DOMRect
  onText: (cell: Position, text: string) => void
}

/**
 * Lets input methods, such as those for Chinese, Japanese and Korean, write into the selected cell although the grid itself has the
 * keyboard. Returns the word being composed, with its cell. `onText` gets the text after the last word.
 */
export function useInputMethod({ boxOfCell, cell, onText, scroller }: InputMethodOptions) {
  const [composed, setComposed] = useState<{ cell: Position; text: string }>()
  const begin = useEffectEvent(() => cell)
  const box = useEffectEvent(boxOfCell)
  const hand = useEffectEvent(onText)
  const canWrite = cell !== undefined
  useEffect(() => {
    const { EditContext } = globalThis as Contexts
    if (!scroller || !canWrite || !EditContext) return undefined
    const context = new EditContext()
    let into: Position | undefined
    let isComposing = false
    const finish = () => {
      const { text } = context
      // The next word may have begun with the key that ended this one.
      if (isComposing || !into || !text) return
      const written = into
      into = undefined
      context.updateText(0, text.length, '')
      setComposed(undefined)
      hand(written, text)
    }
    context.addEventListener('compositionstart', () => {
      isComposing = true
      const place = box()
      context.updateControlBounds(place)
      context.updateSelectionBounds(place)
    })
    context.addEventListener('textupdate', () => {
      into ??= begin()
      if (into) setComposed({ cell: into, text: context.text })
      if (!isComposing) setTimeout(finish)
    })
    context.addEventListener('compositionend', () => {
      isComposing = false
      if (!context.text) {
        into = undefined
        setComposed(undefined)
      }
      setTimeout(finish)
    })
    Object.assign(scroller, { editContext: context })
    return () => {
      Object.assign(scroller, { editContext: null })
      setComposed(undefined)
    }
  }, [canWrite, scroller])
  return composed
}
