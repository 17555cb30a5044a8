import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import type { Layout, Mount, ShellFileSystem } from '../contracts.ts'
import { hostPathIn, resolveHostPath } from '../paths/layout.ts'
import { linkedFs, mountRoots } from '../paths/mount-roots.ts'
import { outsideFolderRefusal } from '../paths/refusals.ts'
import { hostPathOf, shellPath } from '../paths/spelling.ts'
import { ReadOnlyBaseFs } from './read-only-base-fs.ts'
import { NOWHERE, RulesFs } from './rules-fs.ts'
import { notingInstructions } from './standing-instructions.ts'
import { wrapCalls } from './wrap-calls.ts'

/** The largest file that can be read as a whole. */
export const SANDBOX_MAX_BYTES = 100 * 1024 * 1024
/** How many entries of the home folder a command may list outside the chat's folders. */
const HOME_MAX_TRAVERSAL = 50_000

type ShellFs = {
  fs: ShellFileSystem
  homeWalkBudget: WalkBudget
  /**
   * The number of folders listed so far. A file tool sets it to 0 before a listing for the agent, and to 1 before looking around for
   * itself.
   */
  listings: { count: number }
  /** The messages of the rules during the call, each one once. */
  refusals: Set<string>
}

/** The disk for one call of the shell or of a file tool, within the chat's rules. */
export async function shellFs(layout: Layout): Promise<ShellFs> {
  const homeWalkBudget = createWalkBudget(HOME_MAX_TRAVERSAL)
  const listings = { count: 0 }
  const refusals = new Set<string>()
  const fs = await buildBashFs(layout, {
    homeWalkBudget,
    listings,
    onRefusal: (note) => refusals.add(note),
    readLimit: SANDBOX_MAX_BYTES,
  })
  return { fs, homeWalkBudget, listings, refusals }
}

type BashFsOptions = Pick<ShellFs, 'homeWalkBudget' | 'listings'> & {
  onRefusal: (note: string) => void
  readLimit: number
}

/** Mounts each folder that the chat can reach at its own path, over a read-only base. */
async function buildBashFs(layout: Layout, { homeWalkBudget, listings, onRefusal, readLimit }: BashFsOptions): Promise<ShellFileSystem> {
  const { links, roots } = await mountRoots(layout)
  const disk = new RulesFs({ layout, listings, onRefusal, readLimit })
  const base = new ReadOnlyBaseFs({
    disk,
    onWrite: (path) => {
      // The interpreter puts the output of `<(…)` there, and removes it after each command.
      const note = path.startsWith('/dev/fd/') ? undefined : outsideFolderRefusal(layout, path, 'write')
      if (note) onRefusal(note)
    },
  })
  const hostPathOf = (path: string) => hostPathIn(layout, path)
  const noted = wrapCalls(disk, {
    around: ({ args, name, run }) =>
      WRITES[name]
        ? notingInstructions(
            WRITES[name].map((index) => hostPathOf(String(args[index]))),
            async () => run(),
          )
        : run(),
  })
  const mounted = mountedOver(base, noted, (path) => isMounted(layout, roots, path))
  const home = layout.rules.home
  const isOutsideWalk = (folder: string) => {
    const hostPath = hostPathIn(layout, folder)
    const worksIn = [layout.chat, ...layout.folders, ...layout.temp].some(
      ({ hostRoot }) => hostRoot !== home && hostPathWithin(hostRoot, hostPath) !== null,
    )
    return worksIn || hostPathWithin(home, hostPath) === null
  }
  return linkedFs(homeWalkBudget.wrap(mounted, shellPath(home), isOutsideWalk), links)
}

/** A single file that was granted is in no mount, but can still be written. */
function isMounted(layout: Layout, roots: Mount[], path: string) {
  const hostPath = hostPathOf(path)
  return (
    path === NOWHERE ||
    resolveHostPath(roots, path) !== null ||
    layout.rules.rules.some((rule) => rule.file && rule.level === 'allow' && hostPathWithin(rule.path, hostPath) === '/')
  )
}

/** The positions of the arguments that name what is written. */
const WRITES: Partial<Record<keyof ShellFileSystem, number[]>> = {
  appendFile: [0],
  chmod: [0],
  cp: [1],
  createExclusive: [0],
  link: [1],
  mkdir: [0],
  mv: [0, 1],
  replaceFile: [0],
  rm: [0],
  symlink: [1],
  utimes: [0],
  writeFile: [0],
}

function mountedOver(base: ShellFileSystem, mounted: ShellFileSystem, isIn: (path: string) => boolean): ShellFileSystem {
  return wrapCalls(mounted, {
    around: ({ args, name, run }) => {
      const outside = WRITES[name]?.find((index) => !isIn(String(args[index])))
      return outside === undefined
        ? run()
        : Reflect.apply(base[name] as (...args: unknown[]) => unknown, base, outside === 0 ? [args[0], args[0]] : args)
    },
  })
}

type WalkBudget = {
  reset: () => void
  /** Counts what is listed through the returned file system, except in folders for which `isExempt` returns true. */
  wrap: (fs: ShellFileSystem, root: string, isExempt?: (folder: string) => boolean) => ShellFileSystem
}

/** After this many listed entries, ends a walk through a huge tree with a piece of advice. */
export function createWalkBudget(limit: number): WalkBudget {
  let listed = 0
  return {
    reset: () => {
      listed = 0
    },
    wrap: (fs, root, isExempt = () => false) =>
      wrapCalls(fs, {
        around: ({ args, name, run }) => {
          const isListing = name === 'readdir' || name === 'readdirWithFileTypes'
          return isListing && !isExempt(String(args[0])) ? counted(run() as Promise<unknown[]>, root) : run()
        },
      }),
  }

  async function counted(listing: Promise<unknown[]>, root: string) {
    const entries = await listing
    listed += entries.length
    if (listed <= limit) return entries
    throw new Error(
      `stopped walking ${root} after ${limit.toLocaleString('en-US')} entries: it is too large to walk this way. Search it with \`rg --files -g '<glob>' <folder>\` or \`rg -l '<pattern>' <folder>\`, which finish in seconds, or walk one folder inside it.`,
    )
  }
}
