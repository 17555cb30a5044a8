/** Text in lower case whose letters stand where they stood: "İ" is the one letter that would grow. */
export const foldCase = (text: string): string => text.replaceAll('İ', 'i').toLowerCase()

export const wordsOf = (search: string): string[] => foldCase(search).split(/\s+/).filter(Boolean)

/** Where the searched words stand in a text, as flat pairs of start and end; nothing when none does. */
export function wordRanges(text: string, search: string): number[] | undefined {
  const folded = foldCase(text)
  const finds = wordsOf(search)
    .flatMap((word) => placesOf(word, folded))
    .toSorted(([one], [other]) => one - other)
  if (!finds.length) return undefined
  const ranges: number[] = []
  for (const [start, end] of finds) {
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

/** How many letters stand before the first searched word at most, so that it is in view in a narrow row. */
const LEAD = 20

/** The text from shortly before the first searched word on. */
export function fromFirstFind(text: string, search: string): string {
  const [first = 0] = wordRanges(text, search) ?? []
  if (first <= LEAD) return text
  const start = text.indexOf(' ', first - LEAD) + 1
  return `…${text.slice(start > 0 && start <= first ? start : first)}`
}
