/** The marks with which a line opens a code fence, also one in a quote; nothing for any other line, such as one with "```code```". */
export const fenceMarksOf = (line: string): string | undefined => /^[\s>]*(`{3,}(?![^\n]*`)|~{3,})/.exec(line)?.[1]

/** Whether a line closes the fence that these marks opened: it has at least as many of them and nothing else. */
export function endsFence(line: string, marks: string): boolean {
  const own = line.trim()
  return own.length >= marks.length && own === marks[0].repeat(own.length)
}
