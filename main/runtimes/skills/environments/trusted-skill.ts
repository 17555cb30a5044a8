import { readdirSync } from 'node:fs'
import path from 'node:path'
import { hostPathWithin, isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { canonicalizeThroughMissing } from '../../../permissions/places/host-paths.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { workspaceSkillsDir } from '../../../base/skills/skill-sources.ts'
import { environmentsDir, SHIPPED_ENVIRONMENT_PREFIX } from './environment.ts'

/** The folder directly in the root that contains a path, even if links lead there. */
function folderWithin(root: string, hostPath: string): string | undefined {
  const [realRoot, realPath] = [root, hostPath].map((each) => canonicalizeThroughMissing(each))
  const name = firstName(hostPathWithin(root, hostPath)) || (realRoot && realPath && firstName(hostPathWithin(realRoot, realPath)))
  return name ? path.join(root, name) : undefined
}

const firstName = (below: string | null) => below?.split('/')[1]

/** Whether a folder is one of the app's own skills, or the copy of one beside its packages. */
export function shippedSkill(skillDir: string): boolean {
  const { runtimeDir, systemSkillsDir } = getWorkspaceConfig()
  if ([systemSkillsDir, runtimeLayout(runtimeDir).skills].some((root) => folderWithin(root, skillDir))) return true
  const copy = folderWithin(environmentsDir(), skillDir)
  return copy !== undefined && path.basename(copy).startsWith(SHIPPED_ENVIRONMENT_PREFIX)
}

/** The skill that contains a path, if its packages may be installed: only the app's and the workspace's own skills. */
export function trustedSkillFolder(hostPath: string): string | undefined {
  const { rootDir, runtimeDir, systemSkillsDir } = getWorkspaceConfig()
  const own = workspaceSkillsDir({ rootDir })
  for (const root of [own, runtimeLayout(runtimeDir).skills, environmentsDir(), systemSkillsDir]) {
    const folder = folderWithin(root, hostPath)
    if (folder) return folder
  }
  // A skill that is linked into the workspace is recognized by its real path.
  return linksIn(own)
    .flatMap((link) => canonicalizeThroughMissing(link) ?? [])
    .find((folder) => isAtOrIn(folder, hostPath))
}

function linksIn(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (entry.isSymbolicLink() ? [path.join(folder, entry.name)] : []))
  } catch {
    // The workspace has no skills of its own.
    return []
  }
}
