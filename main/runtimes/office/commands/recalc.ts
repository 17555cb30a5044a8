/*
 * Recalculates a workbook and writes the results back into the same file, or only reports them
 * with `--check`. The bytes read at the start are what gets computed, and also what the file is
 * compared with before writing. The report covers stale values, errors and values that were kept.
 */
import type { WriteBackOutcome } from '../workbook/write-back.ts'
import { COMPUTABLE, computeWorkbook, keptLines } from './known-values.ts'
import type { OfficeRun } from './office-run.ts'
import { parseArgs } from './usage.ts'

/** How many errors to list one by one. */
const MAX_ERRORS = 30

export async function recalc(run: OfficeRun, words: readonly string[]): Promise<void> {
  const { flags, operand } = parseArgs(words, { flags: ['--check'] })
  const input = await run.input(operand, COMPUTABLE)
  const bytes = await run.fs.readFileBuffer(input.path)
  const outcome = await computeWorkbook(run, input, bytes, 'open the workbook', (computed) => computed)
  const isCheck = flags.has('--check')
  if (!isCheck) {
    // The person may have saved the workbook in the meantime.
    const now = await run.fs.readFileBuffer(input.path)
    // Writing now would discard what was saved during the computation, so nothing is written.
    if (Buffer.compare(now, bytes) !== 0) throw new Error(`${run.display(input.path)} was changed while it was computed; run this again`)
    await run.fs.writeFile(input.path, outcome.bytes)
  }
  run.lines.push(...report(run.display(input.path), outcome, isCheck))
  // Errors in cells make the exit code 1, even though the values were written.
  run.failed = outcome.errors.length > 0
}

function report(file: string, { changed, errors, formulas, kept }: WriteBackOutcome, isCheck: boolean): string[] {
  const stale = changed > 0 ? `, ${counted(changed, 'cached value was', 'cached values were')} stale` : ''
  const written = isCheck ? 'nothing written (--check)' : 'values written'
  return [
    `✓ ${file}  ${counted(formulas, 'formula', 'formulas')} recalculated${stale}, ${written}`,
    ...errorLines(errors),
    ...keptLines(kept),
  ]
}

const counted = (count: number, one: string, many: string) => `${count} ${count === 1 ? one : many}`

function errorLines(errors: WriteBackOutcome['errors']): string[] {
  if (errors.length === 0) return []
  // The columns are as wide as the longest entry among all errors, including those beyond the
  // limit. Of 32 errors, 30 are listed, followed by "… and 2 more".
  const width = (member: 'cell' | 'error') => errors.reduce((widest, each) => Math.max(widest, each[member].length), 0)
  const [cells, values] = [width('cell'), width('error')]
  return [
    `✗ ${counted(errors.length, 'error', 'errors')}`,
    ...errors.slice(0, MAX_ERRORS).map(({ cell, error, formula }) => `  ${cell.padEnd(cells)}  ${error.padEnd(values)}  ${formula}`),
    ...(errors.length > MAX_ERRORS ? [`  … and ${errors.length - MAX_ERRORS} more`] : []),
  ]
}
