import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { realPathByLinks } from './discovery/real-path-by-links.ts'
import type { SkillRecord } from '../../base/skills/skill-record.ts'
import { BUNDLED_SOURCES } from '../../../src/shared/skill-sources.ts'
import { workspaceSkillsDir } from '../../base/skills/skill-sources.ts'

export type SkillOrigin = 'external' | 'in-repo' | 'tesselwick' | 'workspace'
type SkillProvenance = { editable: boolean; installDependencies: boolean; origin: SkillOrigin }

/** The real path of the workspace's own skills. Only skills in this folder can be edited by the person. */
export const getWritableSkillsRoot = (rootDir: string): Promise<string> => realPathByLinks(workspaceSkillsDir({ rootDir }))

/** Where a skill comes from. Packages for other programs' skills are never installed, since nobody has checked what that would run. */
export function getSkillProvenance({ skillDir, source }: Pick<SkillRecord, 'skillDir' | 'source'>, writableRoot: string): SkillProvenance {
  // A link in the folder that leads to the folder itself must not turn all skills into one.
  const isInside = isAtOrIn(writableRoot, skillDir) && !isAtOrIn(skillDir, writableRoot)
  if (isInside) return { editable: true, installDependencies: true, origin: 'workspace' }
  if (source === 'workspace') return { editable: false, installDependencies: true, origin: 'in-repo' }
  if (BUNDLED_SOURCES.has(source)) return { editable: false, installDependencies: true, origin: 'tesselwick' }
  return { editable: false, installDependencies: false, origin: 'external' }
}
