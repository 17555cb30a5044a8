export const markdownCell = (text: string): string =>
  text
    // Otherwise a backslash before a pipe would cancel the pipe's escape, and the pipe would split the cell.
    .replace(/\\(?=\\*\|)/g, '\\\\')
    .replaceAll('|', '\\|')
    .replace(/\r\n|\r|\n/g, '<br>')

/** Makes a Markdown table of rows of texts. The first row is its header. */
export function markdownTable([head = [], ...rows]: readonly (readonly string[])[]): string {
  const line = (cells: readonly string[]) => `| ${cells.join(' | ')} |`
  return [line(head.map(markdownCell)), line(head.map(() => '---')), ...rows.map((row) => line(row.map(markdownCell)))].join('\n')
}
