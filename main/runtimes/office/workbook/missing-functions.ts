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
