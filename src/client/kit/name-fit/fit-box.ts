import type { Font } from './text-width.ts'

/** The available width for a name in layout pixels, and its font. */
export type KnownRoom = { width: number; font: Font }

/**
 * A grid with a single cell. An invisible copy of the whole text, taken from `data-text`, makes it as wide as the text needs. The visible,
 * possibly shortened text is in the same cell.
 */
export const FIT_BOX =
  'relative inline-grid min-w-0 max-w-full grid-cols-[minmax(0,max-content)] before:invisible before:h-0 before:overflow-hidden before:whitespace-pre before:content-[attr(data-text)] *:col-start-1 *:row-start-1'
export const FIT_LINE = 'block min-w-0 overflow-clip whitespace-pre'

/**
 * Replaces the line breaks and tabs that a file name may contain with spaces, so that positions in the text stay the same. Characters that
 * reverse the direction of text are made visible, because they can make a program look like a picture.
 */
export const asOneLine = (text: string): string => text.replace(/[\t\n\v\f\r\u0085\u2028\u2029]/g, ' ').replace(/[\u202D\u202E]/g, '\uFFFD')
