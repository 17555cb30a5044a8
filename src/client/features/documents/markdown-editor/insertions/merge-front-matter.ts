import { fieldText, fieldsOf, frontMatterParts, frontMatterText, type Field } from './front-matter-fields.ts'

/**
 * Merges another writer's front matter with the person's changes since `base`, field by field. If both changed a field, the person's value
 * stays and a conflict is counted.
 */
export function mergeFrontMatter(base: string, ours: string, theirs: string): { conflicts: number; frontMatter: string } {
  if (theirs === base) return { conflicts: 0, frontMatter: ours }
  if (!theirs || !ours) return { conflicts: 1, frontMatter: ours }
  const [before, mine] = [base, ours].map((text) => new Map(fieldsOf(frontMatterParts(text)).map((field) => [field.key, field])))
  const merged = frontMatterParts(theirs)
  const wordsOf = (field: Field | undefined) => field && fieldText(field)
  let conflicts = 0
  for (const key of new Set([...before.keys(), ...mine.keys()])) {
    const own = mine.get(key)
    if (wordsOf(own) === wordsOf(before.get(key))) continue
    const at = merged.lines.findIndex((line) => typeof line === 'object' && line.key === key)
    const other = at < 0 ? undefined : (merged.lines[at] as Field)
    if (wordsOf(other) === wordsOf(own)) continue
    if (wordsOf(other) !== wordsOf(before.get(key))) conflicts++
    merged.lines.splice(at < 0 ? merged.lines.length : at, at < 0 ? 0 : 1, ...(own ? [own] : []))
  }
  return { conflicts, frontMatter: frontMatterText(merged) }
}
