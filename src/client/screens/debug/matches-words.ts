/** Whether a row contains every word, in any order and case. A filter for command lists: 1 keeps the row, 0 removes it. */
export function matchesWords(value: string, search: string): 0 | 1 {
  const text = value.toLowerCase()
  return search
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word))
    ? 1
    : 0
}
