import { cellAttributes, type CellKind } from './cell-figures.ts'

/** The two forms in which the clipboard holds a text: formatted, if it has any format, and plain for whatever takes only that. */
export type ClipboardForms = { html?: string; text: string }

/** Answers a copy with both forms. */
export function setForms(data: DataTransfer, { html, text }: ClipboardForms): void {
  data.setData('text/plain', text)
  if (html) data.setData('text/html', html)
}

export async function copyForms(forms: ClipboardForms): Promise<void> {
  const types = { 'text/plain': forms.text, ...(forms.html && { 'text/html': forms.html }) }
  const blobs = Object.entries(types).map(([type, text]) => [type, new Blob([text], { type })])
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs) as Record<string, Blob>)])
}

/** A text as it is written in HTML, also within the quotation marks of an attribute. */
export const escapedHtml = (text: string): string => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`)

/** Without it, the words of neighbouring cells touch each other in a mail. */
const CELL_PADDING = 4
/** The attributes of a text's table. Word processors and mails draw only the lines that come with it, and print no others. */
export const LINED_TABLE = { border: 1, cellpadding: CELL_PADDING, cellspacing: 0, style: 'border-collapse: collapse' } as const

/** What is known of a table's cells beyond their texts. */
export type KindOfCell = (row: number, column: number) => CellKind | undefined

type TableLooks = { attributes?: Readonly<Record<string, number | string>>; kindOf?: KindOfCell | undefined }

/** Rows of texts as a table. Programs that take HTML then get a table and not lines with tabs. Cells of a spreadsheet have no lines. */
export function tableHtml(
  rows: readonly (readonly string[])[],
  { attributes = { cellpadding: CELL_PADDING }, kindOf }: TableLooks = {},
): string {
  const cells = (texts: readonly string[], row: number) =>
    texts.map((text, column) => {
      const figure = writtenAttributes(cellAttributes(text, kindOf?.(row, column)))
      return `<td${figure}>${escapedHtml(text).replaceAll('\n', '<br>')}</td>`
    })
  return `<table${writtenAttributes(attributes)}>${rows.map((texts, row) => `<tr>${cells(texts, row).join('')}</tr>`).join('')}</table>`
}

const writtenAttributes = (attributes: Readonly<Record<string, number | string>>): string =>
  Object.entries(attributes)
    .map(([name, value]) => ` ${name}="${escapedHtml(String(value))}"`)
    .join('')
