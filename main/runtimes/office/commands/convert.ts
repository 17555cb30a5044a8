/*
 * Converts one document to the format given with `--to` and delivers the results to the output
 * folder. The arguments are checked first, then an import filter is chosen from the input's ending
 * and bytes, and convertAsShown does the conversion. Its callback gets the names of the files
 * made, refuses any that would overwrite the input, and only then delivers them.
 */
import { isUtf8 } from 'node:buffer'
import path from 'node:path'
import { convertAsShown } from './known-values.ts'
import type { InputFile, OfficeRun } from './office-run.ts'
import { CONVERTS_TO, parseArgs, RENDERS, UsageError } from './usage.ts'

/** Writes every sheet to its own file, named after the sheet: with commas, quotes where needed, UTF-8, and values as displayed. */
const CSV_EVERY_SHEET = 'csv:Text - txt - csv (StarCalc):44,34,76,1,,0,false,true,false,false,false,-1'

const FILTERS: Readonly<Record<string, string>> = { csv: CSV_EVERY_SHEET }

export async function convert(run: OfficeRun, words: readonly string[]): Promise<void> {
  const { operand, values } = parseArgs(words, { values: ['--to', '--out'] })
  // Both `.CSV` and `csv` become `csv`.
  const target = values['--to']?.replace(/^\./, '').toLowerCase() ?? ''
  if (!CONVERTS_TO.includes(target)) throw new UsageError(`--to takes ${CONVERTS_TO.toSorted().join(' ')}`)
  const input = await run.input(operand, [...RENDERS, '.csv', '.html', '.txt'])
  const folder = await run.outFolder(values['--out'])
  // Compares real paths, so a link to the input is recognized too. A result that doesn't exist in
  // the folder yet counts as no match.
  const isOwn = async (name: string) =>
    (await run.fs.realpath(path.posix.join(folder, name)).catch(() => '')) === (await run.fs.realpath(input.path))
  const goal = `convert it to ${target}`
  const openAs = await openedAs(run, input, target)
  await convertAsShown(run, input, { target: FILTERS[target] ?? target, goal, ...(openAs && { openAs }) }, async (made, written) => {
    // All names are checked before the delivery, so a single clash means that nothing is
    // delivered.
    for (const name of written)
      if (await isOwn(name)) throw new Error(`${run.display(input.path)} would be replaced by its own copy; name another folder with --out`)
    // A web page comes with its pictures.
    await run.deliver(written.map((name) => ({ from: path.posix.join(made, name), to: path.posix.join(folder, name) })))
    // Pictures are delivered as well, but only files with the target's ending get a line.
    const documents = written.filter((name) => name.toLowerCase().endsWith(`.${target}`))
    run.lines.push(...documents.map((name) => `✓ ${run.display(path.posix.join(folder, name))}`))
  })
}

const WORKBOOKS = ['csv', 'ods', 'xlsx']

/** The import filter for documents that LibreOffice would otherwise misread, or open as a web page. */
async function openedAs(run: OfficeRun, { ending, path: file }: InputFile, target: string): Promise<string | undefined> {
  if (ending === '.html') return WORKBOOKS.includes(target) ? 'calc_HTML_WebQuery' : 'HTML (StarWriter)'
  if (ending !== '.csv' && ending !== '.txt') return undefined
  const bytes = await run.fs.readFileBuffer(file)
  // This is the byte order mark of little-endian UTF-16. It is never valid UTF-8, so both checks
  // can't hold at once.
  const isUtf16 = bytes[0] === 0xff && bytes[1] === 0xfe
  if (ending === '.txt')
    return isUtf8(bytes) || isUtf16 ? undefined : `Text (encoded):ANSI,${Buffer.from(bytes).includes('\r\n') ? 'CRLF' : 'LF'},,,`
  // Plain ASCII passes as UTF-8 and gets 76. A lone byte 0xE9 before a comma doesn't pass, and
  // without the mark the file gets 1.
  return `Text - txt - csv (StarCalc):44,34,${isUtf8(bytes) ? 76 : isUtf16 ? 65535 : 1},1`
}
