const DEFAULT_COUNT = 8

/** The number of pieces that a text falls into at its single spaces. */
export const wordCount = (text: string): number => text.split(' ').length

/** A text as it grows by whole words, in at most `count` pieces. The last is all of it. */
export function growingChunks(text: string, count = DEFAULT_COUNT): string[] {
  const words = text.split(' ')
  const ends = Array.from({ length: count }, (_, at) => Math.ceil((words.length * (at + 1)) / count))
  return [...new Set(ends)].map((end) => words.slice(0, end).join(' '))
}
