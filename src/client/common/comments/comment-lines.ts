import { findWords, quoteWords } from './find-words.ts'
import type { QuotedWords } from './quoted-words.ts'

/** The first and last line of a place in a file, counted from 1. */
export type Lines = { first: number; last: number }

export const linesLabel = ({ first, last }: Lines): string => (first === last ? `line ${first}` : `lines ${first}–${last}`)

const LABEL = /\blines? (\d+)(?:–(\d+))?/

/** Returns the lines that a place is described with, if any. */
export function linesNamed(target: string): Lines | undefined {
  const [, first, last = first] = LABEL.exec(target) ?? []
  return first === undefined ? undefined : { first: Number(first), last: Number(last) }
}

/** Describes the same place with other lines. Text that wasn't saved had none before. */
export const atLines = (target: string, lines: Lines): string => target.replace(/\blines? \d+(?:–\d+)?|selected text$/, linesLabel(lines))

/** Longer text isn't needed to find its beginning. */
const MAX_CHARS = 4000

const plainLines = (text: string) => text.replace(/\r\n?/g, '\n')

/** Describes lines of a file, so that they can be found again while no editor has it open. */
export function quoteLines(file: string, { first, last }: Lines): QuotedWords {
  const text = plainLines(file)
  const lines = text.split('\n')
  const from = lines.slice(0, first - 1).reduce((sum, line) => sum + line.length + 1, 0)
  const { length } = lines.slice(first - 1, last).join('\n')
  return quoteWords(text, from, from + Math.min(length, MAX_CHARS))
}

/** Returns the number of the first of these lines, or undefined if they are gone or can't be told from others. */
export function findLines(file: string, lines: QuotedWords): number | undefined {
  const text = plainLines(file)
  const found = findWords(text, lines)
  return found && text.slice(0, found.from).split('\n').length
}
