import type { CSSProperties } from 'react'

// Projects only store a hue. The colours of the tile, text and swatch are derived from it in every theme (`.tint`).

/** First the light colours, then the dark ones, each in the order of the rainbow. */
const HUES = {
  rose: 15,
  apricot: 45,
  honey: 82,
  moss: 125,
  mint: 160,
  sky: 215,
  iris: 268,
  orchid: 325,
  coral: 28,
  amber: 62,
  olive: 104,
  green: 146,
  teal: 185,
  blue: 246,
  violet: 295,
  pink: 352,
} as const
export type ProjectColor = keyof typeof HUES
export const PROJECT_COLORS = Object.keys(HUES) as ProjectColor[]

/**
 * Returns a project's colour. Without one, the colour is derived from the id, so that neighbouring projects differ and renaming changes
 * nothing.
 */
export const projectColor = ({ color, id }: { color?: string; id?: string }): ProjectColor =>
  PROJECT_COLORS.find((each) => each === color) ?? (id ? PROJECT_COLORS[numberOf(id) % PROJECT_COLORS.length] : 'sky')

const numberOf = (id: string) => Array.from(id, (letter) => letter.codePointAt(0) ?? 0).reduce((sum, code) => (sum * 31 + code) % 9973, 0)

/** Starts with cool colours. Those that look like errors and warnings come last. */
const FOR_NEW_PROJECTS: readonly ProjectColor[] = [
  ...(['mint', 'sky', 'iris', 'moss', 'honey', 'orchid', 'teal', 'blue'] as const),
  ...(['violet', 'green', 'olive', 'amber', 'pink', 'apricot', 'rose', 'coral'] as const),
]

/** Returns the first colour that no other project has, for a new one. */
export function unusedColor(projects: readonly { color?: string; id?: string }[]): ProjectColor {
  const taken = new Set(projects.map(projectColor))
  return FOR_NEW_PROJECTS.find((color) => !taken.has(color)) ?? 'sky'
}

/** The style for an element with the class `tint`. */
export const projectTint = (color: ProjectColor): CSSProperties => ({ '--tint-hue': HUES[color] }) as CSSProperties
