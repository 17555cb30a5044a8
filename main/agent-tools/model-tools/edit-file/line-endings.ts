export type LineEnding = '\n' | '\r\n'

export const detectLineEnding = (text: string): LineEnding => (text.includes('\r\n') ? '\r\n' : '\n')

export const normalizeLineEndings = (text: string): string => text.replaceAll('\r\n', '\n')

/** Takes a normalized text back. Normalizing it once more would take from lines that end in more than one return. */
export const convertToLineEnding = (text: string, ending: LineEnding): string => text.replaceAll('\n', ending)
