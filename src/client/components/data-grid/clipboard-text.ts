import { parseCsv } from '../../lib/delimited-text/parse-csv.ts'

/** Rows of values as programs that hold tables hand them to each other. */
export const toClipboard = (lines: readonly (readonly string[])[]): string => lines.map((line) => line.map(quoted).join('\t')).join('\n')

const quoted = (value: string): string => (/^"|[\t\r\n]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value)

/** The other way: programs end what they copy with a line break, which is no row. */
export const fromClipboard = (text: string): string[][] => parseCsv(text.replace(/\r?\n$/, ''), '\t').values
