/*
 * Lists the workspace's skill folders that discovery did not turn into a skill, with the first
 * error found in each. The folder names on disk are compared with the names of the found skills,
 * and what is left over is validated in parallel under one time limit. A folder for which
 * validation reports no error, or doesn't finish, is left out of the result.
 */
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { getSkillSources, workspaceSkillsDir, type SkillPlaces } from '../../../base/skills/skill-sources.ts'
import { lookForSkills } from '../discovery/find-skills.ts'
import { SKILL_READ_MS } from '../discovery/find-skills-in-dir.ts'
import { realPathByLinks } from '../discovery/real-path-by-links.ts'
import { validateSkill } from './validate-skill.ts'

/** A folder of the workspace's own skills in which no skill is found, and why. */
type BrokenSkill = { name: string; path: string; reason: string }

export async function findBrokenSkills(places: SkillPlaces): Promise<BrokenSkill[]> {
  const folder = workspaceSkillsDir(places)
  // A skills folder that can't be read counts as empty, so the caller gets an empty list and no
  // failure.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const { skills: installed, skipped } = await lookForSkills(getSkillSources(places))
  // Aliases are compared, not names, because a copy merged with another source's skill still keeps
  // its "workspace:" alias.
  const known = new Set(installed.flatMap(({ aliases }) => aliases))
  const signal = AbortSignal.timeout(SKILL_READ_MS)
  const check = async (name: string): Promise<BrokenSkill | undefined> => {
    const skillDir = await realPathByLinks(path.join(folder, name))
    // Discovery did not look into these places, so their skills are unread, not broken. Returning
    // here also keeps validation from reading them.
    if (skipped.some((unread) => isAtOrIn(unread.folder, skillDir))) return undefined
    // What can't be read in time is looked at again when Settings next asks.
    const report = await validateSkill({ installed, name, signal, skillDir }).catch(() => undefined)
    const mistake = report?.findings.find(({ level }) => level === 'error')
    return mistake && { name, path: skillDir, reason: mistake.message }
  }
  const unknown = entries.filter(
    (entry) => (entry.isDirectory() || entry.isSymbolicLink()) && !entry.name.startsWith('.') && !known.has(`workspace:${entry.name}`),
  )
  const broken = await Promise.all(unknown.map(({ name }) => check(name)))
  return broken.filter((skill) => skill !== undefined).toSorted((one, other) => one.name.localeCompare(other.name))
}
