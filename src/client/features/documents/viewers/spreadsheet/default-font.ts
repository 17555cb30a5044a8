import type { CSSProperties } from 'react'

export type DefaultFont = { name: string; points: number }

/** Reads the font of cells that name none, which is the first in a workbook's styles. */
export function defaultFontIn(styles: string): DefaultFont | undefined {
  const font = /<fonts\b[^>]*>\s*<font>(.*?)<\/font>/s.exec(styles)?.[1] ?? ''
  const points = Number(/<sz\s+val="([\d.]+)"/.exec(font)?.[1])
  const name = /<name\s+val="([^"&]+)"/.exec(font)?.[1]
  return points && name ? { name, points } : undefined
}

/** The size in which the viewer's component draws cells that name no font, and those of 11 points. Real sizes would not fit into columns. */
const BASE_PX = 12

/** Draws cells that name no font in the workbook's own, and all other sizes in proportion to them. */
export function inProportion(font: DefaultFont | undefined, { fontFamily, fontSize }: CSSProperties): CSSProperties | undefined {
  if (!font || typeof fontSize !== 'string') return undefined
  if (fontSize.endsWith('pt')) return { fontSize: `${(parseFloat(fontSize) / font.points) * BASE_PX}px` }
  return font.points === 11 ? undefined : { fontFamily: `"${font.name}", ${fontFamily}` }
}
