import type { Font } from './text-width.ts'

/** How wide a name may be, in layout pixels, and what it is set in. */
export type KnownRoom = { width: number; font: Font }

/**
 * One cell, shared by an unseen copy of the whole text, which makes the box as wide as that where there is room, and by what is shown
 * of it. `data-text` holds the text.
 */
export const FIT_BOX =
  'relative inline-grid min-w-0 max-w-full grid-cols-[minmax(0,max-content)] before:invisible before:h-0 before:overflow-hidden before:whitespace-pre before:content-[attr(data-text)] *:col-start-1 *:row-start-1'
export const FIT_LINE = 'block min-w-0 overflow-clip whitespace-pre'

/**
 * File names may hold line breaks and tabs. Each is drawn as a space, so that places in the text stay where they are. What turns letters
 * around is seen as such: with it, a program can read as a picture.
 */
export const asOneLine = (text: string): string => text.replace(/[\t\n\v\f\r\u0085\u2028\u2029]/g, ' ').replace(/[\u202D\u202E]/g, '\uFFFD')
