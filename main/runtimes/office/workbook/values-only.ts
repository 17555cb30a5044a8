/*
 * Cuts the formula element out of each cell that has one and joins the text between the cuts, so
 * the rest of a sheet stays as it is written.
 */
import { cellsOf } from './cells.ts'
import { sheetsOf } from './workbook-parts.ts'
import { elementFinder } from './xml-text.ts'
import { ZipPackage } from './zip-package.ts'

const findFormula = elementFinder('f')

/** A copy of a workbook whose cells hold their results without the formulas. */
export async function valuesOnly(workbook: Uint8Array): Promise<Uint8Array> {
  const zip = await ZipPackage.read(workbook)
  const texts = new Map<string, string>()
  for (const { part } of await sheetsOf(zip)) {
    const text = (await zip.text(part)) ?? ''
    const pieces: string[] = []
    let done = 0
    for (const { end, hasFormula, start } of cellsOf(text)) {
      const formula = hasFormula ? findFormula(text.slice(start, end)) : undefined
      if (!formula) continue
      // The positions in `formula` count from the start of the cell, so `start` is added to place
      // them in the sheet's text.
      pieces.push(text.slice(done, start + formula.start))
      done = start + formula.end
    }
    texts.set(part, pieces.join('') + text.slice(done))
  }
  return zip.withTexts(texts)
}
