import { isBlank, parseCsv } from './parse-csv.ts'

const CANDIDATES = [',', ';', '\t', '|']
const SAMPLE_CHARS = 64 * 1024
const SAMPLE_RECORDS = 100

/**
 * Returns the delimiter of a table file: the one with which the most records have as many fields as the header, and among those the one
 * with the most fields. A table whose header has none has one column, so its delimiter is one that isn't in the text.
 */
export function delimiterOf(filename: string, text: string): string {
  if (/\.tsv$/i.test(filename)) return '\t'
  const sample = text.slice(0, SAMPLE_CHARS)
  let best = { delimiter: '', share: 0, width: 1 }
  for (const delimiter of CANDIDATES) {
    // The sample may end in the middle of a record.
    const all = parseCsv(sample, delimiter).values
    const records = (sample.length < text.length && all.length > 1 ? all.slice(0, -1) : all).filter((record) => !isBlank(record))
    const read = records.slice(0, SAMPLE_RECORDS)
    const width = widthIn(read)
    if (width < 2) continue
    const share = read.filter((record) => record.length === width).length / read.length
    if (share > best.share || (share === best.share && width > best.width)) best = { delimiter, share, width }
  }
  return best.delimiter || (CANDIDATES.find((delimiter) => !text.includes(delimiter)) ?? ',')
}

/** The header's width. Above it may be a title, but what is mostly split in two are the decimals of a single column. */
function widthIn(records: readonly (readonly string[])[]): number {
  const [first, last] = [records[0]?.length ?? 1, records.at(-1)?.length ?? 1]
  const isBelowTitle = first === 1 && last > 2 && records.filter(({ length }) => length === last).length > records.length / 2
  return isBelowTitle ? last : first
}
