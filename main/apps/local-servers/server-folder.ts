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

/** Holds all that an app's server brings and keeps on this computer. */
export const localServerDir = (slug: string): string =>
  path.join(getWorkspaceConfig().workspaceMachineDir, WORKSPACE_MACHINE_ENTRIES.appServers, slug)

/** Tells the package whose server the folder is. It lies beside it: inside, a server writes whatever it wants. */
const ownerFile = (slug: string) => `${localServerDir(slug)}.owner`

const inTurnOf = <Answer>(slug: string, change: () => Promise<Answer>) => inTurn(`server folder ${localServerDir(slug)}`, change)

/** The folder for an app's server. What another package's left under the app's name goes: it would be this one's settings, or its program. */
export const claimServerDir = (slug: string, manifest: AppManifestOf<'mcp-local'>): Promise<string> =>
  inTurnOf(slug, async () => {
    const [folder, own] = [localServerDir(slug), credentialOrigin(manifest)]
    const owner = await readFile(ownerFile(slug), 'utf8').catch(() => undefined)
    if (owner !== own) {
      // Earlier builds noted no owner.
      if (owner !== undefined) await removeTree(folder)
      await mkdir(folder, { recursive: true, mode: 0o700 })
      writeWholeFile(ownerFile(slug), own)
    }
    return folder
  })

/** For an app that is removed. Its server may still run and write there once more: from now on that is nobody's. */
export const removeServerDir = (slug: string): Promise<void> =>
  inTurnOf(slug, async () => {
    if (!existsSync(localServerDir(slug))) return
    writeWholeFile(ownerFile(slug), '')
    await removeTree(localServerDir(slug))
  })
