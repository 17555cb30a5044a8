/*
 * Answers what sessions ask about skills: which there are, whether a name leads to one, how the
 * list reads for the agent, and what state the workspace's own skills are in. The installed skills
 * are searched for anew on each call, with the configuration of that moment.
 */
import type { SkillsSource } from '../../base/turns/setup-sources.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { findSkills } from './discovery/find-skills.ts'
import { findSkillsInDir } from './discovery/find-skills-in-dir.ts'
import { fingerprintInTime } from './discovery/fingerprint-in-time.ts'
import { guardOfThisComputer } from './discovery/guarded-folders.ts'
import { renderSkillCatalog } from './skill-catalog.ts'
import { resolveSkillName } from './skill-names.ts'
import { getSkillSources, workspaceSkillsDir } from '../../base/skills/skill-sources.ts'

const installed = () => findSkills(getSkillSources(getWorkspaceConfig()))

/** What sessions are told about skills. */
export const skillsForAgents: SkillsSource = {
  listSkills: installed,
  // A name that several skills share counts as missing here, because resolving it then gives
  // suggestions and no skill.
  hasSkill: async (name) => 'skill' in resolveSkillName(await installed(), name),
  workspaceSkills,
  renderSkillCatalog(skills) {
    const { omitted, shortened, xml } = renderSkillCatalog(skills)
    return { omitted, shortened, text: xml }
  },
}

async function workspaceSkills(): Promise<Record<string, string>> {
  const config = getWorkspaceConfig()
  const source = { dir: workspaceSkillsDir(config), id: 'workspace', source: 'workspace' }
  const guard = await guardOfThisComputer(config.rootDir)
  const skills = await findSkillsInDir(source, { guard, skipped: new Map() })
  // A skill without a fingerprint gives an empty list, which `flat` drops below, so its name is
  // absent from the result.
  const prints = await Promise.all(
    skills.map(async ({ name, skillDir }) => {
      const print = await fingerprintInTime(skillDir)
      // If a skill is just being written or removed, the next message reports it.
      return print === undefined ? [] : [[name, print] as const]
    }),
  )
  return Object.fromEntries(prints.flat())
}
