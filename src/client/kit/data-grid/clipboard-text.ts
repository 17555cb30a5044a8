import { parseCsv } from '../delimited-text/parse-csv.ts'

/** Writes rows of values in the format in which spreadsheets exchange them. */
export const toClipboard = (lines: readonly (readonly string[])[]): string => lines.map((line) => line.map(quoted).join('\t')).join('\n')

const quoted = (value: string): string => (/^"|[\t\r\n]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value)

/** Reads that format. Programs end what they copy with a line break, which isn't another row. */
export const fromClipboard = (text: string): string[][] => parseCsv(text.replace(/\r?\n$/, ''), '\t').values
