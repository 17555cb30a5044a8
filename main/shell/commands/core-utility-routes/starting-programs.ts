import { statSync } from 'node:fs'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { linkSync, mkdirSync, rmSync } from '../../../base/files/own-data.ts'
import { runProgram } from '../../../base/run-program.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { pathModuleFor } from '../../../permissions/places/host-paths.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { RG_DISK_PATH } from '../rg/rg-disk-path.ts'

type Env = Record<string, string | undefined>
type StartingOptions = { platform?: NodeJS.Platform; links?: string | undefined; rgProgram?: string | undefined }

/**
 * The environment for `xargs`, and for a `find` that starts programs. The app's utilities are found first by their names. Its ripgrep is
 * not found at all, since only the shell's own `rg` stops it from starting other programs.
 */
export function startingProgramsEnv(env: Env, { links, platform = process.platform, rgProgram = RG_DISK_PATH }: StartingOptions = {}): Env {
  const paths = pathModuleFor(platform)
  const name = Object.keys(env).find((given) => given.toUpperCase() === 'PATH') ?? 'Path'
  const { uutilsDir } = getWorkspaceConfig()
  const isRipgreps = (folder: string) => rgProgram !== undefined && paths.relative(paths.dirname(rgProgram), folder) === ''
  const own = (env[name] ?? '').split(paths.delimiter).filter((folder) => folder && !isRipgreps(folder))
  const folders = [...(links ? [links] : []), ...(uutilsDir ? [uutilsDir] : []), ...own]
  return pathSeparatorEnv({ ...env, [name]: folders.join(paths.delimiter) }, name, platform)
}

/** Windows programs can only read a PATH with Windows' own separator. */
const pathSeparatorEnv = (env: Env, name: string, platform: NodeJS.Platform): Env =>
  platform === 'win32' ? { ...env, [name]: env[name]?.replaceAll('/', '\\') } : env

/** Windows has its own programs with these names, and scripts may mean those. */
const ALSO_IN_SYSTEM32 = new Set(['expand', 'hostname', 'more', 'sort', 'timeout', 'whoami'])
const LIST_TIMEOUT_MS = 10_000

let links: Promise<string | undefined> | undefined

/** A folder with a program for each core utility, because Windows has none. Created once per launch; undefined if that fails. */
export function coreutilsLinks(run: RunProgram = runProgram): Promise<string | undefined> {
  // For example, a hard link can't lead to another disk.
  links ??= makeLinks(run).catch(() => undefined)
  return links
}

async function makeLinks(run: RunProgram): Promise<string | undefined> {
  const { runtimeDir, uutilsDir } = getWorkspaceConfig()
  const program = uutilsDir && path.join(uutilsDir, process.platform === 'win32' ? 'coreutils.exe' : 'coreutils')
  const size = program ? statSync(program, { throwIfNoEntry: false })?.size : undefined
  if (!program || size === undefined) return undefined
  const folder = path.join(runtimeLayout(runtimeDir).bin, 'uutils-links')
  mkdirSync(folder, { recursive: true })
  const { code, stdout } = await run(program, ['--list'], { timeoutMs: LIST_TIMEOUT_MS })
  if (code !== 0) return undefined
  for (const name of stdout.split(/\s+/)) {
    if (!/^[\w-]+$/.test(name) || ALSO_IN_SYSTEM32.has(name)) continue
    const link = path.join(folder, `${name}.exe`)
    if (statSync(link, { throwIfNoEntry: false })?.size === size) continue
    rmSync(link, { recursive: true, force: true })
    linkSync(program, link)
  }
  return folder
}
