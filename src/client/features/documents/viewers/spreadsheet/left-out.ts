import type { OfficeParts } from '../../../../common/files/archive-member-edits.ts'

/** What a workbook has that the viewer's component doesn't draw. */
export type LeftOut = { colors: boolean; notes: boolean; /** Formulas that were saved without their results. */ results: boolean }

/** A formula's cell without a value. A formula whose result is an empty text says that it is text. */
const WITHOUT_RESULT = /<c\b(?![^>]*\st="str")[^>]*>\s*<f\b(?:[^>]*\/>|[^>]*>[^<]*<\/f>)\s*(?:<v\s*\/>|<v>\s*<\/v>)?\s*<\/c>/

export async function findLeftOut({ names, read }: OfficeParts): Promise<LeftOut> {
  const found = { colors: false, notes: names.some((name) => /^xl\/(?:threadedC|c)omments?\d*[./]/.test(name)), results: false }
  for (const name of names.filter((one) => /^xl\/worksheets\/[^/]+\.xml$/.test(one))) {
    if (found.colors && found.results) break
    const sheet = await read(name)
    found.colors ||= sheet.includes('<conditionalFormatting')
    found.results ||= WITHOUT_RESULT.test(sheet)
  }
  return found
}

/** Says what isn't drawn, or nothing. In a large workbook the component also skips pictures, and calculates no formulas. */
export function tellLeftOut({ colors, notes, results }: LeftOut, isLarge: boolean): string | undefined {
  const parts = [
    isLarge && 'images and shapes',
    notes && 'notes on cells',
    colors && 'conditional colors',
    isLarge && results && 'formula results that aren’t saved in the file',
  ].filter((part) => part !== false)
  if (!parts.length) return undefined
  return `${isLarge ? 'This workbook is large. ' : ''}Not shown here: ${new Intl.ListFormat('en').format(parts)}.`
}
