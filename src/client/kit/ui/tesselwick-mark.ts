import { TESSELWICK_MARK_PATH } from '../../../shared/app-mark.ts'

const SVG = 'http://www.w3.org/2000/svg'

/** The app's logo in the text colour, for elements that React doesn't render. */
export function tesselwickMark(size: number): SVGSVGElement {
  const mark = document.createElementNS(SVG, 'svg')
  const path = document.createElementNS(SVG, 'path')
  const attributes = { 'aria-hidden': 'true', fill: 'none', height: size, viewBox: '0 0 72 72', width: size }
  for (const [name, value] of Object.entries(attributes)) mark.setAttribute(name, String(value))
  path.setAttribute('d', TESSELWICK_MARK_PATH)
  path.setAttribute('fill', 'currentColor')
  mark.append(path)
  return mark
}
