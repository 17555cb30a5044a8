export type LineEnding = '\n' | '\r\n'

export const detectLineEnding = (text: string): LineEnding => (text.includes('\r\n') ? '\r\n' : '\n')

export const normalizeLineEndings = (text: string): string => text.replaceAll('\r\n', '\n')

export const convertToLineEnding = (text: string, ending: LineEnding): string =>
  ending === '\n' ? text : normalizeLineEndings(text).replaceAll('\n', ending)
