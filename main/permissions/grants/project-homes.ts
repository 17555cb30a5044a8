import path from 'node:path'
import { updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { z } from 'zod'
import { diskOf, keepsFileNumbers } from '../../base/disks/mounts.ts'
import { isOnSilentDisk } from '../../base/disks/silent-disks.ts'
import { FileIdentitySchema, identityNow, isStillSameFile } from '../../base/files/identity.ts'
import type { Move } from '../../base/files/moves.ts'
import { realPathThroughMissing } from '../../base/files/moves/moved-path.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { projectsDir } from '../places/output-folder.ts'
import { NO_HOMES, permissionsFileIn, PROJECT_HOMES, readPermissionsFile, updatePermissionSettings } from '../settings.ts'

// A project's id is in a file that agents can write. So what the person opened to a project also belongs to its folder, which the settings
// note here. A folder that turns up with the same id gets nothing.

const HomeSchema = z.object({
  /** The path for the workspace's folder, and the name for a project's. */
  at: z.string(),
  /** Absent where the disk doesn't keep file numbers. Then the path counts. */
  identity: FileIdentitySchema.optional(),
})
type Home = z.infer<typeof HomeSchema>

const HomesSchema = z.object({ workspace: HomeSchema, projects: z.record(z.string(), HomeSchema) })
type Homes = z.infer<typeof HomesSchema>

const homesIn = (record: Record<string, unknown>): Homes | undefined => HomesSchema.optional().catch(NO_HOMES).parse(record[PROJECT_HOMES])

type Project = { id: string; name: string }

/** Whether a project's folder is the one to which the person opened something. Until this was first noted, the id alone says so. */
export function isAtHome({ id, name }: Project): boolean {
  const homes = homesIn(readPermissionsFile().record)
  if (!homes) return true
  const home = Object.hasOwn(homes.projects, id) ? homes.projects[id] : undefined
  return home !== undefined && isSame(home, homeOf(projectsDir(), name))
}

/**
 * Notes the folders of all projects when the workspace is first opened, and when it lies somewhere else than before. Call this before any
 * agent runs. `list` is only called then.
 */
export async function settleProjectHomes(list: () => readonly Project[]): Promise<void> {
  const { rootDir } = getWorkspaceConfig()
  const workspace = homeOf(path.dirname(rootDir), path.basename(rootDir), rootDir)
  const before = homesIn(readPermissionsFile().record)
  if (before && before.workspace.at === workspace.at && isSame(before.workspace, workspace)) return
  // A folder that had only taken the id doesn't have the project's name.
  const there = list().filter(({ id, name }) => !before || before.projects[id]?.at === name)
  const now = there.map(({ id, name }) => [id, homeOf(projectsDir(), name)] as const)
  await change(() => ({ workspace, projects: { ...before?.projects, ...Object.fromEntries(now) } }))
}

/** Call this before the person opens something to a project. What was opened to another folder with its id is forgotten. */
export const makeAtHome = (project: Project): Promise<void> =>
  inTurn('project homes', async () => {
    if (isAtHome(project)) return
    const { id, name } = project
    await updatePermissionSettings((settings) => {
      const { [id]: held, ...projects } = settings.projects
      return held ? { ...settings, projects } : settings
    })
    const home = homeOf(projectsDir(), name)
    await change((homes) => homes && { ...homes, projects: { ...homes.projects, [id]: home } })
  })

/** Lets the notes follow a project's folder that gets another name. */
export async function followProjectHome({ from, to }: Pick<Move, 'from' | 'to'>): Promise<void> {
  const around = realPathThroughMissing(projectsDir())
  if (path.dirname(from) !== around || path.dirname(to) !== around) return
  const [was, is] = [from, to].map((place) => path.basename(place)) as [string, string]
  await change((homes) => {
    if (!homes || !Object.values(homes.projects).some(({ at }) => at === was)) return undefined
    const projects = Object.entries(homes.projects).map(([id, home]) => [id, home.at === was ? { ...home, at: is } : home])
    return { ...homes, projects: Object.fromEntries(projects) as Homes['projects'] }
  })
}

async function change(how: (homes: Homes | undefined) => Homes | undefined): Promise<void> {
  await updateJsonRecord(permissionsFileIn(getWorkspaceConfig().workspaceMachineDir), (record) => {
    const homes = how(homesIn(record))
    return homes && { [PROJECT_HOMES]: homes }
  })
}

function homeOf(around: string, name: string, at = name): Home {
  const place = path.join(around, name)
  if (isOnSilentDisk(place) || !keepsFileNumbers(diskOf(place))) return { at }
  const identity = identityNow(place)
  return { at, ...(identity && { identity }) }
}

const isSame = (was: Home, is: Home) => (was.identity && is.identity ? isStillSameFile(was.identity, is.identity) : was.at === is.at)
