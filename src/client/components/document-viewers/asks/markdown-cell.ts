/** A text as a cell of a Markdown table. */
export const markdownCell = (text: string): string =>
  text
    // Otherwise a backslash before a pipe would let the pipe part two cells again.
    .replace(/\\(?=\\*\|)/g, '\\\\')
    .replaceAll('|', '\\|')
    .replace(/\r\n|\r|\n/g, '<br>')

/** Rows of texts as a Markdown table; the first one is its head. */
export function markdownTable([head = [], ...rows]: readonly (readonly string[])[]): string {
  const line = (cells: readonly string[]) => `| ${cells.join(' | ')} |`
  return [line(head.map(markdownCell)), line(head.map(() => '---')), ...rows.map((row) => line(row.map(markdownCell)))].join('\n')
}
