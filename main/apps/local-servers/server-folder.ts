import { existsSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { WORKSPACE_MACHINE_ENTRIES } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { AppManifestOf } from '../../../src/shared/apps/manifest.ts'
import { removeTree } from '../../base/files/remove-tree.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { credentialOrigin } from '../connections/credentials.ts'

/** Holds everything that an app's server installs and stores on this computer. */
export const localServerDir = (slug: string): string =>
  path.join(getWorkspaceConfig().workspaceMachineDir, WORKSPACE_MACHINE_ENTRIES.appServers, slug)

/**
 * Names the package that the server's folder belongs to. The file is next to the folder, because the server can write anything inside it.
 */
const ownerFile = (slug: string) => `${localServerDir(slug)}.owner`

const inTurnOf = <Answer>(slug: string, change: () => Promise<Answer>) => inTurn(`server folder ${localServerDir(slug)}`, change)

/**
 * Returns the folder for an app's server. If another package used it under the same app name, its content is deleted first, so that it
 * doesn't become this server's settings or program.
 */
export const claimServerDir = (slug: string, manifest: AppManifestOf<'mcp-local'>): Promise<string> =>
  inTurnOf(slug, async () => {
    const [folder, own] = [localServerDir(slug), credentialOrigin(manifest)]
    const owner = await readFile(ownerFile(slug), 'utf8').catch(() => undefined)
    if (owner !== own) {
      // Earlier builds wrote no owner.
      if (owner !== undefined) await removeTree(folder)
      await mkdir(folder, { recursive: true, mode: 0o700 })
      writeWholeFile(ownerFile(slug), own)
    }
    return folder
  })

/**
 * Call when an app is removed. Its server may still be running and write to the folder again: the empty owner has the next app under this
 * name delete that.
 */
export const removeServerDir = (slug: string): Promise<void> =>
  inTurnOf(slug, async () => {
    if (!existsSync(localServerDir(slug))) return
    writeWholeFile(ownerFile(slug), '')
    await removeTree(localServerDir(slug))
  })
