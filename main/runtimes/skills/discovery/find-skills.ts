import path from 'node:path'
import { qualifySkillNames } from '../skill-names.ts'
import { SKILL_NAMES, type FoundSkill, type SkillRecord } from '../../../base/skills/skill-record.ts'
import { BUNDLED_SOURCES, sourceRank } from '../../../../src/shared/skill-sources.ts'
import type { SkillSource } from '../../../base/skills/skill-sources.ts'
import { findSkillsInDir } from './find-skills-in-dir.ts'
import { fingerprintInTime } from './fingerprint-in-time.ts'
import { guardOfThisComputer, skillFolderToSkip, type Guard, type SkippedFolder } from './guarded-folders.ts'

/** These skills configure the programs that they came with, and are of no use here. */
const OUTSIDE_AGENT_SKILLS: ReadonlySet<string> = new Set(['keybindings-help', 'skill-installer', 'statusline-setup', 'update-config'])

/** All skills of this computer and the workspace, without duplicates. Sources that fail are skipped. */
export const findSkills = async (sources: readonly SkillSource[], guard?: Guard): Promise<SkillRecord[]> =>
  (await lookForSkills(sources, guard)).skills

/** Does the same, and also returns the folders that were skipped because macOS would ask the person about them. */
export async function lookForSkills(
  sources: readonly SkillSource[],
  given?: Guard,
): Promise<{ skills: SkillRecord[]; skipped: SkippedFolder[] }> {
  const workspace = sources.find(({ id }) => id === 'workspace')
  const guard = given ?? (await guardOfThisComputer(workspace ? path.dirname(workspace.dir) : ''))
  const skipped = new Map<string, SkippedFolder>()
  // All at the same time, so that several slow sources take no longer than one.
  const found = await Promise.all(
    sources.map(async (source) => {
      if (BUNDLED_SOURCES.has(source.source)) return findSkillsInDir(source)
      const skip = source === workspace ? undefined : await skillFolderToSkip(source.dir, guard)
      if (!skip) return findSkillsInDir(source, { guard, skipped })
      skipped.set(skip.folder, skip)
      return []
    }),
  )
  const ours = eachFolderOnce(found.flat()).filter(
    ({ name, source }) => name !== SKILL_NAMES.agentBrowser && (source === 'workspace' || !OUTSIDE_AGENT_SKILLS.has(name)),
  )
  const skills = qualifySkillNames(await dedupeIdenticalCopies(ours)).map((skill) =>
    BUNDLED_SOURCES.has(skill.source) ? { ...skill, userInvocable: false } : skill,
  )
  return { skills, skipped: Array.from(skipped.values()).toSorted((one, other) => one.folder.localeCompare(other.folder)) }
}

const withAliasesOf = (skill: FoundSkill, other: FoundSkill): FoundSkill => ({
  ...skill,
  aliases: Array.from(new Set([...skill.aliases, ...other.aliases])),
})

/**
 * Several programs often link to the same folder of skills. The first source that finds a folder names its skills. The other sources' names
 * for them also work.
 */
function eachFolderOnce(found: readonly FoundSkill[]): FoundSkill[] {
  const owners = new Map<string, FoundSkill>()
  for (const skill of found) {
    const owner = owners.get(skill.skillDir)
    owners.set(skill.skillDir, owner ? withAliasesOf(owner, skill) : skill)
  }
  return Array.from(owners.values())
}

/** Two copies with different instructions never have the same key. */
const skillManifestKey = ({ compatibility, content, description, modelInvocable, name, title, userInvocable }: FoundSkill) =>
  JSON.stringify([name, title, description, compatibility ?? null, modelInvocable, userInvocable, content])

/** Keeps only one of several identical copies: the one from the best source. */
async function dedupeIdenticalCopies(skills: readonly FoundSkill[]): Promise<FoundSkill[]> {
  const alike = Map.groupBy(skills, skillManifestKey)
  const identities = await Promise.all(
    skills.map(async (skill) => {
      const key = skillManifestKey(skill)
      if (alike.get(key)?.length === 1) return skill.id
      // Reads whole packages only for skills that look the same. One that can't be read counts as different from all others.
      return `${key}\0${(await fingerprintInTime(skill.skillDir)) ?? `unreadable:${skill.id}`}`
    }),
  )
  const kept = new Map<string, FoundSkill>()
  for (const [index, skill] of skills.entries()) {
    const other = kept.get(identities[index])
    const isBetter = other && sourceRank(skill.source) < sourceRank(other.source)
    kept.set(identities[index], !other ? skill : isBetter ? withAliasesOf(skill, other) : withAliasesOf(other, skill))
  }
  return Array.from(kept.values())
}
