/*
 * Collects the sheet names, defined names and tables of a workbook into one lookup, with names and
 * tables keyed in lower case. The same function reads the defined names of the workbook and of
 * LibreOffice's copy, and the two are joined by key: the formula comes from the workbook, the
 * missing functions from the copy. Tables are reached through the relationships of each sheet,
 * which is how a table gets to know its sheet.
 */
import { cellRange } from './cell-references.ts'
import type { DefinedName, NamedParts, Table } from './formula-reads.ts'
import { missingFunctions } from './missing-functions.ts'
import { relationshipsOf, sheetsOf } from './workbook-parts.ts'
import { attribute, decodeXml, elementFinder, startTags, xmlElementsIn } from './xml-text.ts'
import { workbookPart, type ZipPackage } from './zip-package.ts'

/** Everything that formulas of a workbook can refer to by name. LibreOffice's copy shows which functions in names it lacks. */
export async function namedPartsOf(workbook: ZipPackage, copy: ZipPackage, hasMacros: boolean): Promise<NamedParts> {
  const sheets = await sheetsOf(workbook)
  const inCopy = await definedNames(copy)
  const names = new Map<string, DefinedName>()
  for (const [key, formula] of await definedNames(workbook))
    names.set(key, { formula, missing: missingFunctions(inCopy.get(key) ?? '', hasMacros) })
  const tables = new Map<string, Table>()
  for (const { name: sheet, part } of sheets)
    for (const { target, type } of (await relationshipsOf(workbook, part)).values()) {
      // Parts are read only for relationships to tables. For other types `text` stays undefined,
      // and the check below skips them.
      const text = type.endsWith('/table') ? await workbook.text(target) : undefined
      const [, , attributes = ''] = startTags('table').exec(text ?? '') ?? []
      const range = cellRange(attribute(attributes, 'ref') ?? '')
      if (text === undefined || !range) continue
      const columns = Array.from(text.matchAll(startTags('tableColumn', 'g')), ([, , column = '']) => attribute(column, 'name') ?? '')
      tables.set((attribute(attributes, 'displayName') ?? '').toLowerCase(), { sheet, ...range, columns })
    }
  return { sheets: sheets.map(({ name }) => name), names, tables }
}

const findName = elementFinder('definedName')

async function definedNames(zip: ZipPackage): Promise<Map<string, string>> {
  const text = (await zip.text(await workbookPart(zip))) ?? ''
  // Names know their sheet by its place among all sheets, also those that aren't made of cells.
  const sheets = Array.from(text.matchAll(startTags('sheet', 'g')), ([, , attributes = '']) => attribute(attributes, 'name'))
  const names = new Map<string, string>()
  for (const { attributes, inner = '' } of xmlElementsIn(text, findName)) {
    const local = attribute(attributes, 'localSheetId')
    // With the sheets Own and Q1, a name Tax with `localSheetId="0"` gets the key "own!tax", and
    // one without the attribute gets "tax". So a local name doesn't replace a global one that is
    // spelled the same.
    const prefix = local === undefined ? '' : `${sheets[Number(local)]}!`
    names.set(`${prefix}${attribute(attributes, 'name')}`.toLowerCase(), decodeXml(inner))
  }
  return names
}
