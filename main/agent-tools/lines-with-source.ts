import { lineChanges } from '../../src/shared/text-merge/line-diff.ts'

/** The lines that a program has written into a text, each with the line that it was before, if the program has only changed some of its words. */
export function linesWithSource(before: string, text: string): [line: string, source: string | undefined][] {
  const [had, has] = [before, text].map((each) => each.replaceAll('\r\n', '\n'))
  const found: [string, string | undefined][] = []
  lineChanges(had, has, '\n').iterChangedRanges((from, to, start, end) => {
    const gone = trimmedLines(had.slice(from, to))
    for (const [index, line] of trimmedLines(has.slice(start, end)).entries()) {
      const source = gone[index]
      if (line && line !== source) found.push([line, source && isChanged(source, line) ? source : undefined])
    }
  })
  return found
}

const trimmedLines = (text: string) => text.split('\n').map((line) => line.trim())

function isChanged(source: string, line: string): boolean {
  const words = source.match(WORDS) ?? []
  const kept = new Set(line.match(WORDS))
  return words.filter((word) => kept.has(word)).length * 2 >= words.length
}
const WORDS = /[\p{L}\p{N}]+/gu
