import type { ShellFileSystem } from '../contracts.ts'
import { wrapCalls } from './wrap-calls.ts'

export type WalkBudget = {
  reset: () => void
  /** Counts what is listed through the answered file system, but for folders that `isExempt` names. */
  wrap: (fs: ShellFileSystem, root: string, isExempt?: (folder: string) => boolean) => ShellFileSystem
}

/** Ends a walk of a huge tree with advice, after so many entries listed. */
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
