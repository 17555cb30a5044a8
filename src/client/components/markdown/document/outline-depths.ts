/**
 * How deep each heading lies, from 0, and how far its words are set in: the headings under a single title stand as far out as the
 * title itself.
 */
export function outlineDepths(levels: readonly number[]): { depth: number; indent: number }[] {
  const highest = Math.min(...new Set(levels))
  const isTitled = levels[0] === highest && !levels.includes(highest, 1)
  return levels.map((level) => ({ depth: level - highest, indent: Math.max(0, level - highest - Number(isTitled)) }))
}
