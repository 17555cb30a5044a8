import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { noTrashIn } from '@tesselwick/shared/no-trash.ts'
import { fail, ok, type Result } from '@tesselwick/shared/result.ts'
import { atPlaceWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { SKILLS_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { getSkillSources, type SkillPlaces } from '../../base/skills/skill-sources.ts'
import { removeTree } from '../../base/files/remove-tree.ts'
import { toSentence } from '../../files/actions/file-actions.ts'
import type { FileIdentity } from '../../base/files/identity.ts'
import { backFromTrash, moveToSystemTrash } from '../../files/actions/trash/system-trash.ts'
import { whyFailed } from '../../files/actions/why-failed.ts'
import { findSkills } from './discovery/find-skills.ts'
import { getSkillProvenance, getWritableSkillsRoot } from './provenance.ts'
import { resolveSkillName } from './skill-names.ts'

/** A skill whose folder went to the trash: where it was, and what identifies it there. */
type DeletedSkill = { folder: string; identity: FileIdentity }

/**
 * Moves a skill's folder to the trash, or deletes it `forGood`, which leaves nothing to put back. Only the workspace's own skills can be
 * deleted.
 */
export async function deleteSkill(
  places: SkillPlaces,
  name: string,
  { forGood = false } = {},
): Promise<Result<DeletedSkill | undefined, TypedError>> {
  const found = resolveSkillName(await findSkills(getSkillSources(places)), name)
  if (!('skill' in found)) return fail(new TypedError.NotFound(`Skill "${name}" was not found`))
  const skillsRoot = await getWritableSkillsRoot(places.rootDir)
  const { editable } = getSkillProvenance(found.skill, skillsRoot)
  if (!editable) {
    const message = `Skill "${name}" is not editable because it lives outside the workspace's ${SKILLS_FOLDER_NAME}/ folder`
    return fail(new TypedError.InvalidInput(message))
  }
  const folder = found.skill.skillDir
  try {
    if (!forGood) return ok({ folder, identity: await atPlaceWithin(path.dirname(skillsRoot), folder, moveToSystemTrash) })
    await removeTree(folder, path.dirname(skillsRoot))
    return ok(undefined)
  } catch (cause) {
    const noTrash = noTrashIn(cause)
    if (noTrash) return fail(new TypedError.NoTrash(toSentence(await whyFailed(noTrash, folder)), { cause }))
    return fail(new TypedError.FileSystem(`Failed to delete skill "${name}"`, { cause }))
  }
}

/** Puts a deleted skill back from the trash. Returns false if it is no longer there, or if another one has taken its place. */
export async function putSkillBack({ rootDir }: Pick<SkillPlaces, 'rootDir'>, { folder, identity }: DeletedSkill): Promise<boolean> {
  if (!isBelow(await getWritableSkillsRoot(rootDir), path.resolve(folder))) return false
  return backFromTrash({ from: folder, identity })
}
