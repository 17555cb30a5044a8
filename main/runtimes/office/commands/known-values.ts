import path from 'node:path'
import { hostPathOf } from '../../../shell/paths/spelling.ts'
import { mayNeedMore } from '../workbook/missing-functions.ts'
import { valuesOnly } from '../workbook/values-only.ts'
import { writeBack, type WriteBackOutcome } from '../workbook/write-back.ts'
import type { Conversion, InputFile, OfficeRun, TakeWritten } from './office-run.ts'

export const COMPUTABLE = ['.xlsm', '.xlsx']
/** The formats in which formulas stay formulas. */
const WORKBOOK_FORMATS = ['ods', 'xlsx']

/** How many cells or ranges to name for each reason why they keep their values. */
const MAX_KEPT = 20

/**
 * Converts a document as a reader expects it. LibreOffice computes workbooks anew when it opens them, and shows errors and wrong sums where
 * it lacks a function. So such a workbook is computed first, and its copy is then converted with the values that it holds.
 */
export async function convertAsShown<Answer>(
  run: OfficeRun,
  input: InputFile,
  conversion: Conversion,
  take: TakeWritten<Answer>,
): Promise<Answer> {
  const bytes = COMPUTABLE.includes(input.ending) ? await run.fs.readFileBuffer(input.path) : undefined
  if (!bytes || !(await mayNeedMore(bytes))) return run.convert(input, conversion, take)
  return computeWorkbook(run, input, bytes, conversion.goal, async ({ bytes: valued, kept }, folder) => {
    // It keeps its name, which can be in headers and footers.
    const copy = path.posix.join(folder, 'values', path.posix.basename(input.path))
    await run.fs.mkdir(path.posix.dirname(copy))
    await run.fs.writeFile(copy, WORKBOOK_FORMATS.includes(conversion.target) ? valued : await valuesOnly(valued))
    run.lines.push(...keptLines(kept))
    return run.convert({ ...input, path: copy, hostPath: hostPathOf(copy) }, { ...conversion, keepsValues: true }, take)
  })
}

/** Has LibreOffice compute a workbook, and passes on its bytes with the new values, and a folder that is removed afterwards. */
export const computeWorkbook = <Answer>(
  run: OfficeRun,
  input: InputFile,
  bytes: Uint8Array,
  goal: string,
  take: (outcome: WriteBackOutcome, folder: string) => Promise<Answer> | Answer,
): Promise<Answer> =>
  run.convert(input, { target: 'xlsx', goal }, async (folder) =>
    take(await writeBack(bytes, await run.fs.readFileBuffer(path.posix.join(folder, `${input.stem}.xlsx`))), folder),
  )

export const keptLines = (kept: WriteBackOutcome['kept']): string[] =>
  kept.size === 0
    ? []
    : [
        '! These cells keep the values that they had. Excel computes them when it opens the workbook:',
        ...Array.from(kept, ([why, cells]) => {
          const more = cells.length > MAX_KEPT ? ` and ${cells.length - MAX_KEPT} more` : ''
          return `  ${cells.slice(0, MAX_KEPT).join(', ')}${more}: ${why}`
        }),
      ]
