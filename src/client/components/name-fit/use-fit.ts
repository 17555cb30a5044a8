import { useCallback, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import { layoutWidth, observeWidth } from './layout-width.ts'
import { fontOf, forgetWidths, textWidth, type Font } from './text-width.ts'

type Fitted = { text: string; lines: readonly string[] }
type Fit = (text: string, width: number, font: Font) => readonly string[]

/** What a name may be wider than its room before it is cut, and what a cut leaves free: layouts round. */
const TOLERANCE = 0.25
const SLACK = 0.5

/**
 * The lines in which a text fits the element under `box`, now and whenever its room or the fonts change. The whole text is drawn
 * first, once, on the element marked `data-fit-line`, and replaced before anything is painted.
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
    // What is drawn in a hidden tab has no width yet.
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

/** How wide the text of a line is, also where the line clips it. */
function textWidthOf(line: Element, box: Element): number {
  const range = document.createRange()
  range.selectNodeContents(line)
  const onScreen = box.getBoundingClientRect().width
  return onScreen ? (range.getBoundingClientRect().width * layoutWidth(box)) / onScreen : 0
}

/** Every name on screen. */
const refits = new Set<() => void>()
globalThis.document?.fonts?.addEventListener('loadingdone', () => {
  forgetWidths()
  for (const refit of refits) refit()
})
