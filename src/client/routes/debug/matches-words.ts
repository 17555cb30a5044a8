/** Keeps a row that holds every word somewhere, in any order and case. The filter of command lists: 1 keeps, 0 drops. */
export function matchesWords(value: string, search: string): 0 | 1 {
  const text = value.toLowerCase()
  return search
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word))
    ? 1
    : 0
}
