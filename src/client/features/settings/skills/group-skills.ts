import type { ListedSkill } from '../../../../../main/runtimes/skills/procedures.ts'
import { sourceRank } from '../../../../shared/skill-sources.ts'
import { skillSourceLabel } from '../../chat/skills/composer-skills.ts'

type SkillGroup = {
  label: string
  skills: ListedSkill[]
  /** The folders that contain them, without duplicates. */
  dirs: string[]
}

/** Groups skills by source, with the person's own first. Sources with the same name are combined. */
export function groupSkills(skills: readonly ListedSkill[]): SkillGroup[] {
  const groups = Array.from(
    Map.groupBy(skills, ({ source }) => skillSourceLabel(source)),
    ([label, members]) => ({
      label,
      rank: sourceRank(members[0].source),
      skills: members.toSorted((one, other) => one.name.localeCompare(other.name)),
      dirs: Array.from(new Set(members.map(({ path }) => path.replace(/[\\/][^\\/]*$/, '')))).toSorted(),
    }),
  )
  return groups
    .toSorted((one, other) => one.rank - other.rank || one.label.localeCompare(other.label))
    .map(({ rank: _rank, ...group }) => group)
}
