import type { OfficeParts } from '../../../../common/files/archive-member-edits.ts'

/** What a workbook has that the viewer's component doesn't draw. */
export type LeftOut = {
  colors: boolean
  notes: boolean
  /** Formulas that have no saved result and can't be computed. */
  results: boolean
  /** Formulas whose saved result could be another one today. */
  days: boolean
}

export async function findLeftOut({ names, read }: OfficeParts): Promise<Pick<LeftOut, 'colors' | 'notes'>> {
  const found = { colors: false, notes: names.some((name) => /^xl\/(?:threadedC|c)omments?\d*[./]/.test(name)) }
  for (const name of names.filter((one) => /^xl\/worksheets\/[^/]+\.xml$/.test(one))) {
    if (found.colors) break
    found.colors = (await read(name)).includes('<conditionalFormatting')
  }
  return found
}

/** Says what isn't drawn, or nothing. In a large workbook the component also skips pictures. */
export function tellLeftOut({ colors, days, notes, results }: LeftOut, isLarge: boolean): string | undefined {
  const parts = [
    isLarge && 'images and shapes',
    notes && 'notes on cells',
    colors && 'conditional colors',
    results && 'formula results that aren’t saved in the file',
    days && 'what today’s date changes in formulas',
  ].filter((part) => part !== false)
  if (!parts.length) return undefined
  return `${isLarge ? 'This workbook is large. ' : ''}Not shown here: ${new Intl.ListFormat('en').format(parts)}.`
}
