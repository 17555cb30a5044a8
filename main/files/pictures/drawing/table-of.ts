import { escapeText } from './sheet.ts'

const TABLE_ROWS = 40
const TABLE_COLUMNS = 12

/** The first rows of delimited data as a grid shows them. The first record is the header. */
export function tableOf(records: readonly (readonly string[])[]): string {
  const [header = [], ...rest] = records
  const rows = rest.slice(0, TABLE_ROWS)
  const width = Math.min(TABLE_COLUMNS, Math.max(header.length, ...rows.map((row) => row.length)))
  const columns = Array.from({ length: width }, (_, at) => ({ at, isNumeric: isNumeric(rows.map((row) => row[at] ?? '')) }))
  const rowOf = (cells: readonly string[], tag: 'th' | 'td') =>
    `<tr>${columns.map(({ at, isNumeric }) => `<${tag}${isNumeric ? ' class="num"' : ''}>${escapeText(cells[at] ?? '')}</${tag}>`).join('')}</tr>`
  return `<table><thead>${rowOf(header, 'th')}</thead><tbody>${rows.map((row) => rowOf(row, 'td')).join('')}</tbody></table>`
}

function isNumeric(values: string[]): boolean {
  const given = values.filter((value) => value !== '')
  return given.length > 0 && given.every((value) => value.trim() !== '' && Number.isFinite(Number(value)))
}
