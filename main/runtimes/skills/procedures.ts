import { z } from 'zod'
import { procedure, toProcedureError } from '../../base/procedures.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { FileIdentitySchema } from '../../base/files/identity.ts'
import { findBrokenSkills } from './check/broken-skills.ts'
import { deleteSkill, putSkillBack } from './delete-skill.ts'
import { lookForSkills } from './discovery/find-skills.ts'
import { loadSkillFolder } from './discovery/guarded-folders.ts'
import { getSkillProvenance, getWritableSkillsRoot } from './provenance.ts'
import type { SkillRecord } from '../../base/skills/skill-record.ts'
import { getSkillSources } from '../../base/skills/skill-sources.ts'

/** A skill as listed and offered by windows. */
export type ListedSkill = Pick<
  SkillRecord,
  'aliases' | 'description' | 'id' | 'name' | 'qualifiedName' | 'source' | 'title' | 'userInvocable'
> & {
  /** The skill's folder on this computer. */
  path: string
  /** True for the workspace's own skills, which the person can change and delete. */
  editable: boolean
}

const look = () => lookForSkills(getSkillSources(getWorkspaceConfig()))

export const skillProcedures = {
  list: procedure.handler(async (): Promise<ListedSkill[]> => {
    const [{ skills }, writableRoot] = await Promise.all([look(), getWritableSkillsRoot(getWorkspaceConfig().rootDir)])
    return skills.map((skill) => {
      const { aliases, description, id, name, qualifiedName, skillDir, source, title, userInvocable } = skill
      const { editable } = getSkillProvenance(skill, writableRoot)
      return { aliases, description, editable, id, name, path: skillDir, qualifiedName, source, title, userInvocable }
    })
  }),
  /** Folders that haven't been read yet, because macOS would ask the person about them. */
  skipped: procedure.handler(async () => (await look()).skipped),
  loadFolder: procedure.input(z.object({ folder: z.string().min(1) })).handler(({ input }) => loadSkillFolder(input.folder)),
  /** Folders of the workspace's own skills in which a mistake keeps agents from finding the skill. */
  broken: procedure.handler(() => findBrokenSkills(getWorkspaceConfig())),
  /** Moves a skill to the trash, or deletes it `forGood` after that was refused. Returns what puts it back. */
  delete: procedure
    .input(z.object({ name: z.string(), forGood: z.boolean().optional() }))
    .handler(async ({ errors, input: { forGood, name } }) => {
      const deleted = await deleteSkill(getWorkspaceConfig(), name, { forGood })
      if (!deleted.ok) throw toProcedureError(deleted.error, errors)
      return deleted.value
    }),
  /** Returns false if the skill is no longer in the trash, or another one has taken its place. */
  putBack: procedure
    .input(z.object({ folder: z.string(), identity: FileIdentitySchema }))
    .handler(({ input }) => putSkillBack(getWorkspaceConfig(), input)),
}
