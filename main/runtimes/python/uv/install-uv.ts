import { existsSync, readdirSync } from 'node:fs'
import { mkdir, readdir, rename } from 'node:fs/promises'
import path from 'node:path'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { windowsTool } from '../../../shell/sandbox/windows-tools.ts'
import { linkProgram } from '../../bin-folder.ts'
import { tryToRemoveFolder } from '../../build-once.ts'
import { installRelease, type Progress, type ReleaseInstall } from '../../releases/install-release.ts'
import { isVersionFolder, type Release } from '../../releases/release.ts'
import { runTool, systemRun } from '../../releases/system-tool.ts'
import { UV_RELEASE } from './uv-release.ts'

const PROGRAM = process.platform === 'win32' ? 'uv.exe' : 'uv'

type UvInstall = Pick<ReleaseInstall, 'onPlaced' | 'progress' | 'root' | 'signal'> & { release?: Release }

const uvIn = (root: string, { version }: Pick<Release, 'version'>) => path.join(root, version, PROGRAM)

/** Puts the pinned uv into a folder for its version, and returns the program. Rejects with the reason. */
export async function installUv({ release = UV_RELEASE, root, ...install }: UvInstall): Promise<string> {
  const program = uvIn(root, release)
  await installRelease({ ...install, release, root, isInstalled: () => existsSync(program), unpack: unpackUv })
  return program
}

/** The program is at the top of some archives, and in a folder in others. */
async function unpackUv(file: string, folder: string): Promise<void> {
  const packed = path.join(folder, 'packed')
  await mkdir(packed, { recursive: true })
  // Windows' own reads both kinds of archive.
  await runTool(systemRun, process.platform === 'win32' ? windowsTool('tar.exe') : 'tar', ['-xf', file, '-C', packed])
  const found = (await readdir(packed, { recursive: true })).find((name) => path.basename(name) === PROGRAM)
  if (!found) throw new Error('the archive has no uv in it')
  await rename(path.join(packed, found), path.join(folder, PROGRAM))
  await tryToRemoveFolder(packed)
}

/** Fetches uv for all chats, in place of an earlier version. */
export async function fetchUv(progress: Progress, release = UV_RELEASE): Promise<void> {
  const { bin, uv: root } = runtimeLayout(getWorkspaceConfig().runtimeDir)
  await installUv({
    progress,
    release,
    root,
    onPlaced: () => linkProgram({ binDir: bin, name: 'uv', targetPath: uvIn(root, release) }),
  })
}

/** The uv that was fetched; undefined if there is none. An earlier version serves until the pinned one is there. */
export const fetchedUv = (root: string): string | undefined =>
  [UV_RELEASE.version, ...versionsIn(root)].map((version) => uvIn(root, { version })).find((file) => existsSync(file))

function versionsIn(root: string): string[] {
  try {
    return readdirSync(root).filter(isVersionFolder)
  } catch {
    // Nothing was fetched yet.
    return []
  }
}
