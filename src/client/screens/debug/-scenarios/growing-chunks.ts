const DEFAULT_COUNT = 8

/** The number of pieces of a text that is split at its spaces. */
export const wordCount = (text: string): number => text.split(' ').length

/** A text that grows by whole words, in at most `count` pieces. The last piece is the complete text. */
export function growingChunks(text: string, count = DEFAULT_COUNT): string[] {
  const words = text.split(' ')
  const ends = Array.from({ length: count }, (_, at) => Math.ceil((words.length * (at + 1)) / count))
  return [...new Set(ends)].map((end) => words.slice(0, end).join(' '))
}
