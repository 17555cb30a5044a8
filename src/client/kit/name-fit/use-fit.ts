import { useCallback, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import { layoutWidth, observeWidth } from './layout-width.ts'
import { fontOf, forgetWidths, textWidth, type Font } from './text-width.ts'

type Fitted = { text: string; lines: readonly string[] }
type Fit = (text: string, width: number, font: Font) => readonly string[]

/** How much wider than the available space a name may be before it is cut, and how much space a cut leaves free. Layouts round widths. */
const TOLERANCE = 0.25
const SLACK = 0.5

/**
 * The lines in which a text fits the element with `box`, updated when its width or the fonts change. The whole text is first rendered on
 * the element marked `data-fit-line`, measured, and replaced before the browser paints.
 */
export function useFit(text: string, fit: Fit): { box: RefObject<HTMLSpanElement | null>; lines: readonly string[] } {
  const box = useRef<HTMLSpanElement>(null)
  const [fitted, setFitted] = useState<Fitted>({ text, lines: [text] })
  const lines = fitted.text === text ? fitted.lines : [text]
  const show = useCallback((next: Fitted) => setFitted((last) => (isSame(last, next) ? last : next)), [])

  useLayoutEffect(() => {
    const element = box.current
    const line = element?.querySelector<HTMLElement>('[data-fit-line]')
    if (!element || !line) return undefined
    const font = fontOf(line)
    const measured = textWidth(text, font)
    // In a hidden tab the text has no width yet.
    let natural = textWidthOf(line, element) || measured
    let scale = measured ? natural / measured : 1
    const refit = () => {
      const available = layoutWidth(element)
      const fits = !available || natural <= available + TOLERANCE
      show({ text, lines: fits ? [text] : fit(text, (available - SLACK) / scale, font) })
    }
    refit()
    const stopObserving = observeWidth(line, refit)
    const onFonts = () => {
      natural = textWidth(text, font)
      scale = 1
      refit()
    }
    refits.add(onFonts)
    return () => {
      stopObserving()
      refits.delete(onFonts)
    }
  }, [fit, show, text])

  return { box, lines }
}

const isSame = (one: Fitted, other: Fitted) =>
  one.text === other.text && one.lines.length === other.lines.length && one.lines.every((line, index) => line === other.lines[index])

/** The width of a line's text, even if the line clips it. */
function textWidthOf(line: Element, box: Element): number {
  const range = document.createRange()
  range.selectNodeContents(line)
  const onScreen = box.getBoundingClientRect().width
  return onScreen ? (range.getBoundingClientRect().width * layoutWidth(box)) / onScreen : 0
}

/** The functions that fit each name on screen again. */
const refits = new Set<() => void>()
globalThis.document?.fonts?.addEventListener('loadingdone', () => {
  forgetWidths()
  for (const refit of refits) refit()
})
