import { statSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { aroundPrograms } from '@tesselwick/shared/processes/start-program.ts'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { chatTempsDirIn, chatToolsDirIn } from '@tesselwick/workspace/lib/files/open-places.ts'
import { homeDataLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { isOnSilentDisk } from '../../base/disks/silent-disks.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { appDataFolders } from '../grants/folder-access.ts'
import { givenPaths } from '../grants/given.ts'
import { rulesFor } from '../rules/folder-rules.ts'
import { reachOf } from '../rules/reach.ts'
import { permissionSettingsOf, permissionsFileIn, readPermissionSettings, UnreadablePermissionsError } from '../settings.ts'
import { canonicalizeThroughMissing, entriesNow, THIS_SYSTEM } from './host-paths.ts'
import { outputFolderPath, projectsDir } from './output-folder.ts'
import { skillSourceRoots } from './skill-folders.ts'

/**
 * Whether the agent of any chat can write to a file or folder, or swap something on the way there, or once could: what it left is still
 * there. Also true if a file directly in the folder is open to one.
 */
export function agentsMayWrite(place: string): boolean {
  if (isOnSilentDisk(place)) return true
  const real = canonicalizeThroughMissing(place)
  if (real === null) return true
  // At the first start, there are no chats, and the browser that is to show the setup can be among the person's own programs.
  if (!hasWorkspaceConfig()) return [place, real].some((each) => isAtOrIn(homeDataLayout().workDir, each))
  return (
    [place, real].some(isOpen) ||
    THIS_SYSTEM.linksOn(place).some(mayBeAgentsLink) ||
    rulesOfAllChats().now.rules.some(({ file, level, path: at }) => file && level === 'allow' && path.dirname(at) === real)
  )
}

/**
 * Whether the agent of any chat could have made this link, given its path without other links on the way. Inside an open folder, a place with
 * a rule of its own, such as the one for documents, can't be replaced.
 */
export const mayBeAgentsLink = (link: string): boolean =>
  (isOpen(path.dirname(link)) && isOpen(link)) || rulesOfAllChats().now.rules.some(({ file, path: at }) => file && at === link)

function isOpen(place: string): boolean {
  const { homeDataDir, userDataDir, workspaceDataDir } = appDataFolders()
  const { workFoldersDir, workspaceMachineDir } = getWorkspaceConfig()
  if ([workFoldersDir, chatTempsDirIn(workspaceMachineDir), chatToolsDirIn(workspaceMachineDir)].some((own) => isAtOrIn(own, place)))
    return true
  if ([homeDataDir, userDataDir, workspaceDataDir].some((data) => isAtOrIn(data, place))) return false
  return Object.values(rulesOfAllChats()).some((rules) => reachOf(rules, place, 'write').level === 'allow')
}

/** The rules of all chats together, and those for what was open earlier or in another workspace, whatever the person has closed since. */
type Rules = { now: RuleSet; once: RuleSet }
/** For as long as the settings and the PATH are the same. */
let known: { stamp: string; rules: Rules } | undefined

function rulesOfAllChats(): Rules {
  const { tempFolders, workspaceMachineDir } = getWorkspaceConfig()
  const file = statSync(permissionsFileIn(workspaceMachineDir), { bigint: true, throwIfNoEntry: false })
  // Folders with the person's programs have rules of their own.
  const stamp = [workspaceMachineDir, file?.ino, file?.ctimeNs, process.env['PATH']].join()
  if (known?.stamp === stamp) return known.rules
  const settings = currentSettings()
  const skills = skillSourceRoots()
  // On Linux, each chat has its own temporary folder.
  const temp = tempFolders ?? (process.platform === 'linux' ? [] : [os.tmpdir()])
  const now = rulesFor({
    settings,
    grants: Object.values(settings.chats).flatMap(({ grants }) => grants),
    extraAllows: [
      outputFolderPath(),
      projectsDir(),
      ...temp,
      ...Object.values(settings.projects).flatMap(({ folders }) => folders.map((folder) => folder.path)),
      ...skills.flatMap(({ dir, readOnly }) => (readOnly ? [] : dir)),
    ],
    extraReadOnly: skills.flatMap(({ dir, readOnly }) => (readOnly ? dir : [])),
  })
  const once = rulesFor({ settings: permissionSettingsOf({}), extraAllows: [...(settings.onceOpen ?? []), ...openedElsewhere()] })
  known = { stamp, rules: { now, once } }
  return known.rules
}

/** The folders that the agents of this computer's other workspaces can or could change. */
function openedElsewhere(): string[] {
  const { workspaceMachineDir } = getWorkspaceConfig()
  const machines = path.dirname(workspaceMachineDir)
  return entriesNow(machines).flatMap(({ name }) => {
    const read = readJsonRecordSync(permissionsFileIn(path.join(machines, name)))
    if (name === path.basename(workspaceMachineDir) || read.kind !== 'read') return []
    try {
      const settings = permissionSettingsOf(read.record)
      const folders = settings.folders.flatMap((rule) => (rule.level === 'allow' ? rule.path : []))
      return [...givenPaths(settings), ...folders, ...(settings.onceOpen ?? [])]
    } catch {
      return [] // That workspace's agents get nothing either until the person has mended its settings.
    }
  })
}

function currentSettings() {
  try {
    return readPermissionSettings()
  } catch (error) {
    // The person can only mend them in the app, which has to start.
    if (error instanceof UnreadablePermissionsError) return permissionSettingsOf({})
    throw error
  }
}

/** What the app has to know to start programs safely. */
export const programsOfApp: ReturnType<typeof aroundPrograms> = {
  agentsMayWrite,
  ownFolder: () => (hasWorkspaceConfig() ? runtimeLayout(getWorkspaceConfig().runtimeDir).bin : undefined),
}
