import { sheetsOf } from './workbook-parts.ts'
import { resolvePart, workbookPart, ZipPackage } from './zip-package.ts'

/** Files mark Excel's newer functions with the first of these prefixes, and some with both. */
const UNKNOWN_FUNCTION = /(?<![\p{L}\p{N}_.])(_xlfn\.)?(?:_xlws\.)?([a-z_][a-z\d_.]*)\(/gu

/** LibreOffice writes the file's address in its own form, so what formulas cut out of it is wrong. */
const FILE_ADDRESS = /(?<![\p{L}\p{N}_.])CELL\("filename"/iu

/**
 * The functions that LibreOffice lacks, from a formula as it is in its copy: it writes known functions in capitals and unknown ones in
 * lowercase. One that Excel doesn't have either is a spelling mistake, unless the workbook's macros may define it.
 */
export function missingFunctions(formula: string, hasMacros: boolean): string[] {
  const bare = formula.replace(/"(?:[^"]|"")*"/g, '""').replace(/'(?:[^']|'')*'/g, '')
  const missing = Array.from(bare.matchAll(UNKNOWN_FUNCTION)).flatMap(([, isExcels, name = '']) =>
    isExcels || hasMacros ? [name.toUpperCase()] : [],
  )
  return FILE_ADDRESS.test(formula) ? [...missing, 'CELL("filename")'] : missing
}

/** What LibreOffice may lack: newer functions, other files, servers and the file's address. */
const UNUSUAL = /_xl(?:fn|ws)\.|\[\d+\]|\b(?:CELL|CUBE[A-Z]+|DDE|RTD|SQL\.REQUEST|WEBSERVICE)\(/

/** Whether LibreOffice may be unable to compute a workbook. A quick look, which is sometimes wrong about one that it can compute. */
export async function mayNeedMore(bytes: Uint8Array): Promise<boolean> {
  try {
    const zip = await ZipPackage.read(bytes)
    const main = await workbookPart(zip)
    if (zip.has(resolvePart(main, 'vbaProject.bin'))) return true
    for (const part of [main, ...(await sheetsOf(zip)).map((sheet) => sheet.part)])
      if (UNUSUAL.test((await zip.text(part)) ?? '')) return true
    return false
  } catch {
    // LibreOffice can open some files that can't be read here, or says what is wrong with them.
    return false
  }
}
