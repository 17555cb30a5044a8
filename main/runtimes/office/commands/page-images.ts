/*
 * Draws the pages of a PDF as images with a Python program that uses pypdfium2. `pageRange` turns
 * the option's text into a limited range, which `drawPages` passes to the program. If Python or
 * its packages aren't ready, it asks for them to be refreshed and returns a reason instead of
 * throwing, so the caller can go on without images.
 */
import { pythonBaseDir, hasPythonBaseFailed } from '../../python/base/base-record.ts'
import { askForPythonBaseRefresh } from '../../python/base/refresh-base.ts'
import { managedPythonInterpreter } from '../../python/managed-python.ts'
import { filterShellOutput } from '../../../shell/output/filter-shell-output.ts'
import type { OfficeRun } from './office-run.ts'
import { MAX_PAGES, UsageError } from './usage.ts'

export type PageRange = { first: number; last: number }

/** Parses which pages to draw; undefined if none are given. */
export function pageRange(given: string | undefined): PageRange | undefined {
  if (given === undefined || given === 'all') return { first: 1, last: MAX_PAGES }
  if (given === 'none' || given === '0') return undefined
  // A single number is both first and last. Text that doesn't match leaves both undefined, which
  // become NaN; every comparison with NaN is false, so the negated check below refuses it too.
  const [, from, to = from] = /^(\d+)(?:-(\d+))?$/.exec(given) ?? []
  const [first, last] = [Number(from), Number(to)]
  if (!(first >= 1 && last >= first)) throw new UsageError(`--pages takes n, n-m or none, not ${given}`)
  // With a limit of 20, `21-90` becomes 21 to 40. The script then stops at the end of the
  // document.
  return { first, last: Math.min(last, first + MAX_PAGES - 1) }
}

/** Draws pages at a size that models can read well, and prints the number of pages. */
const PAGES_SCRIPT = `
import os
import pypdfium2
source, folder, first, last = sys.argv[1], sys.argv[2], int(sys.argv[3]), int(sys.argv[4])
document = pypdfium2.PdfDocument(source)
os.makedirs(folder, exist_ok=True)
for number in range(first, min(last, len(document)) + 1):
    page = document[number - 1]
    scale = min(2, 1600 / max(page.get_size()))
    page.render(scale=scale).to_pil().save(os.path.join(folder, f"page-{number}.png"))
print(len(document))
`

/** Draws pages of a PDF as `page-<n>.png`. Returns the number of pages, or why there are no images. Paths are host paths. */
export async function drawPages(
  run: OfficeRun,
  pdf: string,
  folder: string,
  { first, last }: PageRange,
): Promise<{ count: number } | { problem: string }> {
  const interpreter = await managedPythonInterpreter()
  const base = pythonBaseDir()
  if (typeof interpreter !== 'string' || !base) {
    const hasFailed = typeof interpreter !== 'string' || hasPythonBaseFailed()
    askForPythonBaseRefresh()
    if (!hasFailed) return { problem: "Python's PDF packages are still installing; render again in a minute for them" }
    const reason = typeof interpreter === 'string' ? '' : lastLine(interpreter.output)
    return { problem: `Python's PDF packages could not be installed${reason && `: ${reason}`}` }
  }
  // `-I` makes Python ignore PYTHONPATH and the user's packages, so the folder is added in the
  // program itself. PAGES_SCRIPT relies on this line for `sys`.
  const program = `import sys; sys.path.append(${JSON.stringify(base)})\n${PAGES_SCRIPT}`
  const { exitCode, stderr, stdout } = await run.program(interpreter, ['-I', '-c', program, pdf, folder, String(first), String(last)])
  const count = lastLine(stdout)
  return exitCode === 0 && /^\d+$/.test(count) ? { count: Number(count) } : { problem: lastLine(filterShellOutput(stderr)) }
}

/**
 * For a Python traceback, this is the line that names the exception.
 */
const lastLine = (text: string) => text.trim().split('\n').at(-1)?.trim() ?? ''
