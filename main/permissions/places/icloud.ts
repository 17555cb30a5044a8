import os from 'node:os'
import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { z } from 'zod'
import { runProgram } from '../../base/run-program.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'

const ICloudAppFoldersSchema = z.object({
  /** `refused` until macOS lets the app into iCloud Drive. */
  access: z.enum(['granted', 'refused']),
  /** Each app's name as the Finder shows it, and the Documents folder in the app's own container. */
  folders: z.array(z.object({ name: z.string(), path: z.string() })),
})
type ICloudAppFolders = z.infer<typeof ICloudAppFoldersSchema>

const NO_FOLDERS: ICloudAppFolders = { access: 'granted', folders: [] }
const APP_FOLDERS_TTL_MS = 60_000
const HELPER_TIMEOUT_MS = 120_000

export const iCloudDrivePath = () => path.join(os.homedir(), 'Library/Mobile Documents/com~apple~CloudDocs')

type Mac = { platform: NodeJS.Platform; helper: string | undefined; run: RunProgram }
const thisMac = (): Mac => ({ platform: process.platform, helper: getWorkspaceConfig().macHelperBinPath, run: runProgram })

let held: { helper: string; at: number; answer: Promise<ICloudAppFolders> } | undefined

/** The apps' folders that the Finder shows in iCloud Drive, though they lie elsewhere. */
export async function iCloudAppFolders({ platform, helper, run }: Mac = thisMac()): Promise<ICloudAppFolders> {
  if (platform !== 'darwin' || !helper) return NO_FOLDERS
  if (held?.helper === helper && Date.now() - held.at < APP_FOLDERS_TTL_MS) return held.answer
  const asked = { helper, at: Date.now(), answer: askHelper(helper, run) }
  held = asked
  const answer = await asked.answer
  // While macOS asks the person, every answer is a refusal. Don't keep it, so that the next caller asks again.
  if (answer.access === 'refused' && held === asked) held = undefined
  return answer
}

async function askHelper(helper: string, run: RunProgram): Promise<ICloudAppFolders> {
  const { code, stdout } = await run(helper, ['icloud-folders'], { timeoutMs: HELPER_TIMEOUT_MS })
  if (code !== 0) return NO_FOLDERS
  try {
    return ICloudAppFoldersSchema.parse(JSON.parse(stdout))
  } catch {
    // The helper is of another version. iCloud Drive's own folders can still be read.
    return NO_FOLDERS
  }
}

/**
 * The path on disk behind a path in iCloud Drive. An item of iCloud Drive itself takes precedence over an app's folder with the same name.
 */
export async function resolveICloudPath(
  hostPath: string,
  isPresent: (hostPath: string) => Promise<boolean>,
  mac: Mac = thisMac(),
): Promise<string> {
  if (mac.platform !== 'darwin') return hostPath
  const [name, ...rest] = hostPathWithin(iCloudDrivePath(), hostPath, mac.platform)?.split('/').filter(Boolean) ?? []
  if (!name || (await isPresent(path.join(iCloudDrivePath(), name)))) return hostPath
  const found = (await iCloudAppFolders(mac)).folders.find((folder) => folder.name === name)
  return found ? path.join(found.path, ...rest) : hostPath
}
