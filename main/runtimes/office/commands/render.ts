/*
 * Draws a document so that the agent can look at it: the document becomes a PDF, page images are
 * made from that PDF, and both are delivered to one folder. `render` resolves the input and the
 * target folder first, then draws and delivers inside the callback of `convertAsShown`, where
 * `made` is the folder that holds the new PDF. What the drawing returned, a page count or a
 * problem, decides which lines are added to `run.lines`.
 */
import path from 'node:path'
import { usedRanges } from '../workbook/workbook-parts.ts'
import { ZipPackage } from '../workbook/zip-package.ts'
import { hostPathOf } from '../../../shell/paths/spelling.ts'
import { convertAsShown } from './known-values.ts'
import type { OfficeRun } from './office-run.ts'
import { drawPages, pageRange, type PageRange } from './page-images.ts'
import { parseArgs, RENDERS } from './usage.ts'

const PAGES_NOTE = '  Look at the images before you hand the document over.'

export async function render(run: OfficeRun, words: readonly string[]): Promise<void> {
  const { operand, values } = parseArgs(words, { values: ['--pages', '--out'] })
  const range = pageRange(values['--pages'])
  const input = await run.input(operand, RENDERS)
  const folder = values['--out'] === undefined ? run.lookFolder(input) : await run.outFolder(values['--out'])
  const [name, pagesName] = [`${input.stem}.pdf`, `${input.stem}-pages`]
  const [pdf, pages] = [path.posix.join(folder, name), path.posix.join(folder, pagesName)]
  const drawn = await convertAsShown(run, input, { target: 'pdf', goal: 'render it' }, async (made) => {
    const drawnPages = path.posix.join(made, pagesName)
    const result = range && (await drawPages(run, hostPathOf(path.posix.join(made, name)), hostPathOf(drawnPages), range))
    // The folder is absent if no page was drawn, and then the PDF is delivered alone.
    const images = (await run.fs.exists(drawnPages)) ? await run.fs.readdir(drawnPages) : []
    await run.deliver([
      { from: path.posix.join(made, name), to: pdf },
      ...images.map((image) => ({ from: path.posix.join(drawnPages, image), to: path.posix.join(pages, image) })),
    ])
    return result
  })
  const count = drawn && 'count' in drawn ? drawn.count : undefined
  run.lines.push(`✓ ${run.display(pdf)}${count === undefined ? '' : `  ${count} ${count === 1 ? 'page' : 'pages'}`}`)
  if (drawn && 'problem' in drawn) run.lines.push(`! no page images: ${drawn.problem}`)
  if (range && count !== undefined) run.lines.push(...pageLines(run.display(pages), range, count))

  // An .xlsm can be drawn too but gets no sheet lines. The ranges are read from the input itself,
  // not from the PDF.
  if (input.ending !== '.xlsx') return
  for (const sheet of await usedRanges(await ZipPackage.read(await run.fs.readFileBuffer(input.path))))
    run.lines.push(`  sheet ${sheet.name}: ${sheet.range ?? 'empty'}`)
}

function pageLines(folder: string, { first, last: wanted }: PageRange, count: number): string[] {
  // The wanted range may reach past the end. For pages 1 to 20 of a 3-page document `last` becomes
  // 3; for pages 5 to 9 it also becomes 3, which is below `first`, so nothing is listed.
  const last = Math.min(wanted, count)
  if (last < first) return []
  return [
    last === first ? `✓ ${folder}/page-${first}.png` : `✓ ${folder}/page-${first}.png … page-${last}.png`,
    ...(first === 1 && count > last ? [`  the first ${last} of ${count} pages; --pages n-m draws others`] : []),
    PAGES_NOTE,
  ]
}
