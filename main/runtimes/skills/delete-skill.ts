import path from 'node:path'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { SKILLS_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { removeTree } from '../../base/files/remove-tree.ts'
import { findSkills } from './discovery/find-skills.ts'
import { getSkillProvenance, getWritableSkillsRoot } from './provenance.ts'
import { resolveSkillName } from './skill-names.ts'
import { getSkillSources, type SkillPlaces } from '../../base/skills/skill-sources.ts'

/** Deletes a skill with its folder. Only the workspace's own skills can be deleted. */
export async function deleteSkill(places: SkillPlaces, name: string): Promise<Result<void, TypedError>> {
  const found = resolveSkillName(await findSkills(getSkillSources(places)), name)
  if (!('skill' in found)) return fail(new TypedError.NotFound(`Skill "${name}" was not found`))
  const skillsRoot = await getWritableSkillsRoot(places.rootDir)
  const { editable } = getSkillProvenance(found.skill, skillsRoot)
  if (!editable) {
    const message = `Skill "${name}" is not editable because it lives outside the workspace's ${SKILLS_FOLDER_NAME}/ folder`
    return fail(new TypedError.InvalidInput(message))
  }
  try {
    await removeTree(found.skill.skillDir, path.dirname(skillsRoot))
    return ok()
  } catch (cause) {
    return fail(new TypedError.FileSystem(`Failed to delete skill "${name}"`, { cause }))
  }
}
