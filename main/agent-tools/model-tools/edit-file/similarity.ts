/** How alike two lists of lines are, from 0 to 1, line by line from the top. Lines that only one of them has count as different. */
export function similarityOf(lines: readonly string[], others: readonly string[]): number {
  const count = Math.max(lines.length, others.length)
  if (!count) return 1
  let alike = 0
  for (let index = 0; index < Math.min(lines.length, others.length); index++) alike += likeness(lines[index] ?? '', others[index] ?? '')
  return alike / count
}

/** The share of the pairs of neighbouring characters that two texts have in common; its cost grows with their length alone. */
function likeness(text: string, other: string): number {
  if (text === other) return 1
  if (text.length < 2 || other.length < 2) return 0
  const pairs = new Map<string, number>()
  for (let at = 0; at < text.length - 1; at++) {
    const pair = text.slice(at, at + 2)
    pairs.set(pair, (pairs.get(pair) ?? 0) + 1)
  }
  let common = 0
  for (let at = 0; at < other.length - 1; at++) {
    const pair = other.slice(at, at + 2)
    const left = pairs.get(pair) ?? 0
    if (!left) continue
    common++
    pairs.set(pair, left - 1)
  }
  return (2 * common) / (text.length + other.length - 2)
}
