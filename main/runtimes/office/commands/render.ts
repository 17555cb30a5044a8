import path from 'node:path'
import { usedRanges } from '../workbook/workbook-parts.ts'
import { ZipPackage } from '../workbook/zip-package.ts'
import { hostPathOf } from '../../../shell/paths/spelling.ts'
import type { OfficeRun } from './office-run.ts'
import { drawPages, pageRange, type PageRange } from './page-images.ts'
import { parseArgs, RENDERS } from './usage.ts'

const PAGES_NOTE = '  Look at the images before you hand the document over.'

export async function render(run: OfficeRun, words: readonly string[]): Promise<void> {
  const { operand, values } = parseArgs(words, { values: ['--pages', '--out'] })
  const range = pageRange(values['--pages'])
  const input = await run.input(operand, RENDERS)
  const folder = await run.outFolder(values['--out'], path.posix.dirname(input.path))
  const name = `${input.stem}.pdf`
  const pdf = path.posix.join(folder, name)
  await run.convert(input, { target: 'pdf', goal: 'render it' }, (made) => run.fs.cp(path.posix.join(made, name), pdf))

  const pages = path.posix.join(folder, `${input.stem}-pages`)
  const drawn = range && (await drawPages(run, hostPathOf(pdf), hostPathOf(pages), range))
  const count = drawn && 'count' in drawn ? drawn.count : undefined
  run.lines.push(`✓ ${run.display(pdf)}${count === undefined ? '' : `  ${count} ${count === 1 ? 'page' : 'pages'}`}`)
  if (drawn && 'problem' in drawn) run.lines.push(`! no page images: ${drawn.problem}`)
  if (range && count !== undefined) run.lines.push(...pageLines(run.display(pages), range, count))

  if (input.ending !== '.xlsx') return
  for (const sheet of await usedRanges(await ZipPackage.read(await run.fs.readFileBuffer(input.path))))
    run.lines.push(`  sheet ${sheet.name}: ${sheet.range ?? 'empty'}`)
}

function pageLines(folder: string, { first, last: wanted }: PageRange, count: number): string[] {
  const last = Math.min(wanted, count)
  if (last < first) return []
  return [
    last === first ? `✓ ${folder}/page-${first}.png` : `✓ ${folder}/page-${first}.png … page-${last}.png`,
    ...(first === 1 && count > last ? [`  the first ${last} of ${count} pages; --pages n-m draws others`] : []),
    PAGES_NOTE,
  ]
}
