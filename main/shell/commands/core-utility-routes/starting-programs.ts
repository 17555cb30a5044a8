import { linkSync, mkdirSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { runProgram } from '../../../base/run-program.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { pathsOf } from '../../../permissions/places/host-paths.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { RG_DISK_PATH } from '../rg/rg-disk-path.ts'

type Env = Record<string, string | undefined>
type StartingOptions = { platform?: NodeJS.Platform; links?: string | undefined; rgProgram?: string | undefined }

/**
 * The environment of `xargs`, and of a `find` that starts programs: the app's utilities are found first by their names,
 * and its ripgrep not at all, since only the shell's own `rg` keeps it from starting others.
 */
export function startingProgramsEnv(env: Env, { links, platform = process.platform, rgProgram = RG_DISK_PATH }: StartingOptions = {}): Env {
  const paths = pathsOf(platform)
  const name = Object.keys(env).find((given) => given.toUpperCase() === 'PATH') ?? 'Path'
  const { uutilsDir } = getWorkspaceConfig()
  const isRipgreps = (folder: string) => rgProgram !== undefined && paths.relative(paths.dirname(rgProgram), folder) === ''
  const own = (env[name] ?? '').split(paths.delimiter).filter((folder) => folder && !isRipgreps(folder))
  const folders = [...(links ? [links] : []), ...(uutilsDir ? [uutilsDir] : []), ...own]
  return pathSeparatorEnv({ ...env, [name]: folders.join(paths.delimiter) }, name, platform)
}

/** Programs of Windows take a PATH apart that is spelled with its own separator only. */
const pathSeparatorEnv = (env: Env, name: string, platform: NodeJS.Platform): Env =>
  platform === 'win32' ? { ...env, [name]: env[name]?.replaceAll('/', '\\') } : env

/** Programs of Windows's own, for which scripts may mean just these. */
const ALSO_IN_SYSTEM32 = new Set(['expand', 'hostname', 'more', 'sort', 'timeout', 'whoami'])
const LIST_TIMEOUT_MS = 10_000

let links: Promise<string | undefined> | undefined

/**
 * A folder with a program for each name of the core utilities, which Windows has none of. Made once in each launch;
 * nothing where it can't be made.
 */
export function coreutilsLinks(run: RunProgram = runProgram): Promise<string | undefined> {
  // A link leads to no other disk, for one.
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
