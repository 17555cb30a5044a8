// Widths of texts as the page draws them, without laying anything out.

/** What a text is set in: a font shorthand and the spacing between letters, as an element's computed style says them. */
export type Font = { font: string; letterSpacing: string }

/** Written from its parts, since a style with figures of even width has no shorthand. */
export function fontOf(element: Element): Font {
  const { fontFamily, fontSize, fontStretch, fontStyle, fontWeight, letterSpacing } = getComputedStyle(element)
  const stretch = fontStretch === '100%' ? '' : `${STRETCHES[fontStretch] ?? ''} `
  return { font: `${fontStyle} ${fontWeight} ${stretch}${fontSize} ${fontFamily}`, letterSpacing }
}
/** A shorthand takes words alone. */
const STRETCHES: Readonly<Record<string, string | undefined>> = { '75%': 'condensed', '87.5%': 'semi-condensed', '112.5%': 'semi-expanded' }

/** By font, then text. Nothing is forgotten: what a window measures is bounded by what its person looks at. */
const widths = new Map<string, Map<string, number>>()
let context: OffscreenCanvasRenderingContext2D | null | undefined
/** The font that the context has now. */
let setIn: string | undefined

/** The advance width of a text in CSS pixels, and 0 where nothing can measure it. */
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
      // As the whole page is drawn: letters keep their widths at every zoom.
      context.textRendering = 'geometricPrecision'
      setIn = key
    }
    width = context.measureText(text).width
    known.set(text, width)
  }
  return width
}

/** For fonts that came late: what was measured before them was another font's. */
export function forgetWidths(): void {
  widths.clear()
  setIn = undefined
}
