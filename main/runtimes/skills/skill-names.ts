import { foldCase } from '@tesselwick/shared/folder-names.ts'
import type { FoundSkill, SkillRecord } from '../../base/skills/skill-record.ts'
import { sourceRank } from '../../../src/shared/skill-sources.ts'

/** Gives each skill a unique name. If the best source has two skills with the same name, neither keeps the short form. */
export function qualifySkillNames(skills: readonly FoundSkill[]): SkillRecord[] {
  const namesakes = Map.groupBy(skills, ({ name }) => foldCase(name))
  return skills.map((skill) => {
    const group = namesakes.get(foldCase(skill.name)) ?? [skill]
    const best = Math.min(...group.map(({ source }) => sourceRank(source)))
    const [holder, ...rivals] = group.filter(({ source }) => sourceRank(source) === best)
    return { ...skill, qualifiedName: holder === skill && !rivals.length ? skill.name : `${skill.source}:${skill.name}` }
  })
}

type ResolvedSkill<Skill> = { skill: Skill } | { suggestions: string[] }
type Named = Pick<SkillRecord, 'aliases' | 'id' | 'name' | 'qualifiedName' | 'title'>

/** The skill that was asked for. If several have the name, doesn't guess but suggests their ids. */
export function resolveSkillName<Skill extends Named>(skills: readonly Skill[], requested: string): ResolvedSkill<Skill> {
  const exact = skills.find(({ aliases, qualifiedName }) => aliases.includes(requested) || qualifiedName === requested)
  if (exact) return { skill: exact }
  const wanted = requested.toLowerCase()
  const passes: ((skill: Skill) => readonly string[])[] = [
    ({ aliases }) => aliases,
    ({ qualifiedName }) => [qualifiedName],
    ({ name }) => [name],
    ({ title }) => [title],
  ]
  for (const namesOf of passes) {
    const matches = skills.filter((skill) => namesOf(skill).some((name) => name.toLowerCase() === wanted))
    if (matches.length === 1) return { skill: matches[0] }
    if (matches.length) return { suggestions: matches.map(({ id }) => id) }
  }
  return { suggestions: [] }
}
