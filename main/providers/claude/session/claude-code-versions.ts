/** The oldest Claude Code version that accepts a replayed conversation in the right order. */
export const OLDEST_CLAUDE_CODE = '2.1.285'

/** Negative if `first` is older. Parts are compared as numbers, and missing ones count as 0. */
export function compareClaudeCodeVersions(first: string, second: string): number {
  const [one, other] = [first, second].map((version) => version.split('.').map((part) => Number.parseInt(part, 10) || 0))
  for (let index = 0; index < Math.max(one.length, other.length); index++) {
    const difference = (one[index] ?? 0) - (other[index] ?? 0)
    if (difference) return difference
  }
  return 0
}

export function runsClaudeCode(version: string): boolean {
  return compareClaudeCodeVersions(version, OLDEST_CLAUDE_CODE) >= 0
}
