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

/** Rows of texts as a table. Programs that take HTML then get a table and not lines with tabs. Cells of a spreadsheet have no lines. */
export function tableHtml(
  rows: readonly (readonly string[])[],
  attributes: Readonly<Record<string, number | string>> = { cellpadding: CELL_PADDING },
): string {
  const written = Object.entries(attributes).map(([name, value]) => ` ${name}="${value}"`)
  const cells = (row: readonly string[]) => row.map((text) => `<td>${escapedHtml(text).replaceAll('\n', '<br>')}</td>`).join('')
  return `<table${written.join('')}>${rows.map((row) => `<tr>${cells(row)}</tr>`).join('')}</table>`
}
