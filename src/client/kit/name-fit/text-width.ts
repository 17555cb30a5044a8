// Widths of texts as the page draws them, without laying anything out.

/** The font of a text: the `font` shorthand and the letter spacing, as in an element's computed style. */
export type Font = { font: string; letterSpacing: string }

/** Built from the separate properties, because with tabular figures the computed `font` shorthand is empty. */
export function fontOf(element: Element): Font {
  const { fontFamily, fontSize, fontStretch, fontStyle, fontWeight, letterSpacing } = getComputedStyle(element)
  const stretch = fontStretch === '100%' ? '' : `${STRETCHES[fontStretch] ?? ''} `
  return { font: `${fontStyle} ${fontWeight} ${stretch}${fontSize} ${fontFamily}`, letterSpacing }
}
/** The shorthand only accepts keywords. */
const STRETCHES: Readonly<Record<string, string | undefined>> = { '75%': 'condensed', '87.5%': 'semi-condensed', '112.5%': 'semi-expanded' }

/** By font, then by text. Never cleared, because a window only measures what its person looks at. */
const widths = new Map<string, Map<string, number>>()
let context: OffscreenCanvasRenderingContext2D | null | undefined
/** The context's current font. */
let setIn: string | undefined

/** The width of a text in CSS pixels, or 0 if it can't be measured. */
export function textWidth(text: string, { font, letterSpacing }: Font): number {
  const key = `${font}|${letterSpacing}`
  let known = widths.get(key)
  if (!known) widths.set(key, (known = new Map()))
  let width = known.get(text)
  if (width === undefined) {
    context ??= typeof OffscreenCanvas === 'undefined' ? null : new OffscreenCanvas(1, 1).getContext('2d')
    if (!context) return 0
    // Setting a font takes longer than measuring a name.
    if (setIn !== key) {
      context.font = font
      context.letterSpacing = letterSpacing === 'normal' ? '0px' : letterSpacing
      // The whole page uses this too, so that letters have the same width at every zoom.
      context.textRendering = 'geometricPrecision'
      setIn = key
    }
    width = context.measureText(text).width
    known.set(text, width)
  }
  return width
}

/** Call this when fonts have loaded late, because earlier measurements used a fallback font. */
export function forgetWidths(): void {
  widths.clear()
  setIn = undefined
}
