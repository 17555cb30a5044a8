import { foldText, placesIn } from './folding.ts'

/** The words of a search, folded. */
export const wordsOf = (search: string): string[] => foldText(search).split(/\s+/).filter(Boolean)

/** The positions of the searched words in a text, as flat pairs of start and end. Undefined if none of them occurs. */
export function wordRanges(text: string, search: string): number[] | undefined {
  const searched = foldText(text)
  const finds = wordsOf(search)
    .flatMap((word) => placesOf(word, searched))
    .toSorted(([one], [other]) => one - other)
  if (!finds.length) return undefined
  const { endOf, startOf } = placesIn(text)
  const ranges: number[] = []
  for (const [from, to] of finds) {
    const [start, end] = [startOf(from), endOf(to)]
    const last = ranges.at(-1)
    if (last !== undefined && start <= last) ranges[ranges.length - 1] = Math.max(last, end)
    else ranges.push(start, end)
  }
  return ranges
}

function placesOf(word: string, text: string): [start: number, end: number][] {
  const places: [number, number][] = []
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + word.length)) places.push([at, at + word.length])
  return places
}

/** How many characters may precede the first match, so that the match is visible in a narrow row. */
const LEAD = 20

/** A text from shortly before its first match. */
export function fromFirstFind(text: string, search: string): string {
  const [first = 0] = wordRanges(text, search) ?? []
  if (first <= LEAD) return text
  const start = text.indexOf(' ', first - LEAD) + 1
  return `…${text.slice(start > 0 && start <= first ? start : first)}`
}
