import { existsSync } from 'node:fs'
import path from 'node:path'
import { noTrashIn } from '@tesselwick/shared/no-trash.ts'
import { atPlaceWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { mkdir, readdir, readFile, rename } from '../../base/files/own-data.ts'
import { removeTree } from '../../base/files/remove-tree.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { moveToSystemTrash } from '../../files/actions/trash/system-trash.ts'
import { apartFromCalls } from '../../runtimes/python/run-uv.ts'
import { watchingPrograms } from '../../shell/commands/git/made-repositories.ts'
import { credentialOrigin } from '../connections/credentials.ts'
import { removePackages } from './node-package.ts'
import { serverLayout, serverReach } from './server-reach.ts'

/** Holds everything that an app's server installs and stores on this computer. */
export const localServerDir = (slug: string): string =>
  path.join(getWorkspaceConfig().workspaceMachineDir, WORKSPACE_MACHINE_ENTRIES.appServers, slug)

/**
 * Names the package that the server's folder belongs to. The file is next to the folder, because the server can write anything inside it.
 */
const ownerFile = (slug: string) => `${localServerDir(slug)}.owner`

const inTurnOf = <Answer>(slug: string, change: () => Promise<Answer>) => inTurn(`server folder ${localServerDir(slug)}`, change)

/**
 * Returns the folder for an app's server. What another package stored under the same app name leaves the folder first, so that it doesn't
 * become this server's settings or program.
 */
export const claimServerDir = (slug: string, manifest: AppManifestOf<'mcp-local'>): Promise<string> =>
  inTurnOf(slug, async () => {
    const [folder, own] = [localServerDir(slug), credentialOrigin(manifest)]
    const owner = await readFile(ownerFile(slug), 'utf8').catch(() => undefined)
    if (owner !== own) {
      // Earlier builds wrote no owner.
      if (owner !== undefined && !(await emptyServerDir(folder))) await rename(folder, `${folder} ${Date.now()}`)
      await mkdir(folder, { recursive: true, mode: 0o700 })
      writeWholeFile(ownerFile(slug), own)
    }
    return folder
  })

/**
 * Call when an app is removed. What its server stored goes to the trash. Returns the folder where it stays if there is no trash. From both
 * places, the same package finds it again under this name.
 */
export const removeServerDir = (slug: string): Promise<string | undefined> =>
  inTurnOf(slug, async () => ((await emptyServerDir(localServerDir(slug))) ? undefined : localServerDir(slug)))

/** Deletes what was installed, and moves what the server stored to the trash. Returns false if that is still there. */
async function emptyServerDir(folder: string): Promise<boolean> {
  if (!existsSync(folder)) return true
  const layout = await serverLayout()
  await apartFromCalls(() => watchingPrograms(layout, () => removePackages(folder, serverReach(folder, layout))))
  if (await holdsNothing(folder)) {
    await removeTree(folder)
    return true
  }
  try {
    await atPlaceWithin(path.dirname(folder), folder, moveToSystemTrash)
    return true
  } catch (error) {
    if (!noTrashIn(error)) captureFor('apps')(error)
    return false
  }
}

async function holdsNothing(folder: string): Promise<boolean> {
  for (const entry of await readdir(folder, { withFileTypes: true }))
    if (!entry.isDirectory() || !(await holdsNothing(path.join(folder, entry.name)))) return false
  return true
}
