/*
 * Reads a workbook's structure and stored values by matching on the XML text of its parts. The way
 * in is the workbook part: its sheet elements are joined by id with its relationships, and the
 * functions for results and used ranges go through the sheets that this gives. Results also need
 * the shared strings, because cells refer to those by index. The function at the end only turns
 * one text into another and leaves storing it to its caller.
 */
import path from 'node:path'
import { cellName, cellPosition, rangeAround } from './cell-references.ts'
import { cellsOf, computedCells, cellResultOf, type Result } from './cells.ts'
import { attribute, decodeXml, elementFinder, xmlElementsIn, PREFIX, startTags } from './xml-text.ts'
import { relsOf, resolvePart, workbookPart, type ZipPackage } from './zip-package.ts'

type Sheet = { name: string; part: string }

/** What a part refers to, by the ids that it uses. */
export async function relationshipsOf(zip: ZipPackage, part: string): Promise<Map<string, { target: string; type: string }>> {
  const found = new Map<string, { target: string; type: string }>()
  for (const [, , attributes = ''] of ((await zip.text(relsOf(part))) ?? '').matchAll(startTags('Relationship', 'g'))) {
    const id = attribute(attributes, 'Id')
    const target = attribute(attributes, 'Target')
    // An entry without an id or a target is skipped. A missing type becomes an empty string, so
    // callers can test its ending without a check.
    if (id !== undefined && target !== undefined)
      found.set(id, { target: resolvePart(part, target), type: attribute(attributes, 'Type') ?? '' })
  }
  return found
}

/** The sheets in the order of their tabs. */
export async function sheetsOf(zip: ZipPackage): Promise<Sheet[]> {
  const workbook = await workbookPart(zip)
  const parts = await relationshipsOf(zip, workbook)
  return Array.from(((await zip.text(workbook)) ?? '').matchAll(startTags('sheet', 'g'))).flatMap(([, , attributes = '']) => {
    const name = attribute(attributes, 'name')
    // The namespace prefix of the id can differ between files, so any prefix matches. `sheetId`
    // doesn't, as it has no colon.
    const part = parts.get(attribute(attributes, String.raw`\w+:id`) ?? '')?.target
    // A sheet whose part isn't in the archive is left out, so an index into this list can differ
    // from the sheet's place in the workbook part.
    return name && part && zip.has(part) ? [{ name, part }] : []
  })
}

const findString = elementFinder('si')
const findRun = elementFinder('t')

/** The shared texts that cells refer to by number. */
export async function sharedStrings(zip: ZipPackage): Promise<string[]> {
  const text = await zip.text(path.posix.join(path.posix.dirname(await workbookPart(zip)), 'sharedStrings.xml'))
  // Formatting can split an item into runs: `<r><t>a</t></r><r><t>&amp;b</t></r>` becomes "a&b".
  // An item without text still takes its place as an empty string, or later numbers would point to
  // the wrong text.
  return Array.from(xmlElementsIn(text ?? '', findString), ({ inner: item = '' }) =>
    Array.from(xmlElementsIn(item, findRun), ({ inner: run = '' }) => decodeXml(run)).join(''),
  )
}

/** The stored results of a workbook's formulas, by sheet and then by cell. */
export async function formulaResults(zip: ZipPackage): Promise<Map<string, Map<string, Result>>> {
  const shared = await sharedStrings(zip)
  const results = new Map<string, Map<string, Result>>()
  for (const { name, part } of await sheetsOf(zip)) {
    const ofSheet = new Map<string, Result>()
    for (const cell of computedCells((await zip.text(part)) ?? '')) {
      const result = cellResultOf(cell, shared)
      if (result) ofSheet.set(cell.ref, result)
    }
    results.set(name, ofSheet)
  }
  return results
}

/** The used range of each sheet, such as "A1:C9"; absent for a sheet without values. */
export async function usedRanges(zip: ZipPackage): Promise<{ name: string; range?: string }[]> {
  const ranges: { name: string; range?: string }[] = []
  for (const { name, part } of await sheetsOf(zip)) {
    const range = rangeAround(usedPositions((await zip.text(part)) ?? ''))
    ranges.push({ name, ...(range && { range: `${cellName(range.top)}:${cellName(range.bottom)}` }) })
  }
  return ranges
}

/**
 * It isn't given the `g` flag, with which `test` would go on from its last match and could miss
 * the next cell's text.
 */
const INLINE_TEXT = startTags('is')

function* usedPositions(sheet: string) {
  for (const { hasFormula, inner, ref, value } of cellsOf(sheet)) {
    const position = hasFormula || value !== undefined || INLINE_TEXT.test(inner ?? '') ? cellPosition(ref) : undefined
    if (position) yield position
  }
}

/** Elements that come after `calcPr` in a workbook. */
const AFTER_CALC_PR = [
  'oleSize',
  'customWorkbookViews',
  'pivotCaches',
  'smartTagPr',
  'smartTagTypes',
  'webPublishing',
  'fileRecoveryPr',
  'webPublishObjects',
  'extLst',
]

/** Changes the workbook part so that programs recalculate everything when they open the file. */
export function withFullCalcOnLoad(workbook: string): string {
  const calcPr = startTags('calcPr').exec(workbook)
  if (calcPr) {
    const [written, prefix = '', given = ''] = calcPr
    // The slash of a self-closing tag is part of the captured attributes. It is taken off here and
    // put back after the new attribute.
    const end = given.endsWith('/') ? '/' : ''
    const attributes = given.slice(0, given.length - end.length)
    // XML forbids an attribute to occur twice, so an earlier setting goes first. The lookbehind
    // lets a match start only at the first of several blanks, which keeps long runs of blanks from
    // being tried again from each position.
    const others = attributes.replace(/(?<!\s)\s+fullCalcOnLoad\s*=\s*(?:"[^"]*"|'[^']*')/, '').trimEnd()
    const marked = `<${prefix}calcPr${others} fullCalcOnLoad="1"${end}>`
    return workbook.slice(0, calcPr.index) + marked + workbook.slice(calcPr.index + written.length)
  }
  const prefix = new RegExp(String.raw`<${PREFIX}workbook(?=[\s>])`).exec(workbook)?.[1] ?? ''
  // A new element goes before the first one that has to follow it, or else before the closing tag.
  // Text with neither is returned as it is.
  const at = workbook.search(new RegExp(String.raw`<${prefix}(?:${AFTER_CALC_PR.join('|')})(?=[\s/>])|</${prefix}workbook\s*>`))
  return at < 0 ? workbook : `${workbook.slice(0, at)}<${prefix}calcPr fullCalcOnLoad="1"/>${workbook.slice(at)}`
}
