import path from 'node:path'
import { pathOutOfSandbox } from '../../paths/sandbox-paths.ts'
import { findSubcommand } from './subcommand.ts'

const PATH_OPTIONS = new Set(['--git-dir', '--output', '--reference', '--separate-git-dir', '--work-tree'])
/** Options whose value is text that may look like a path. */
const TEXT_OPTIONS = new Set(['-F', '-G', '-L', '-S', '-e', '-m', '--author', '--date', '--format', '--grep', '--message', '--pretty'])
/** Subcommands that create a folder named in their arguments. */
const MAKING = new Set(['clone', 'init', 'worktree'])

type PathValue = {
  /** The value as written. */
  value: string
  /** The host path that the value stands for. */
  hostPath: string
  /** Whether git works in this folder or creates it. */
  isFolder: boolean
  /** Set for the source of a clone, which is only read. */
  isSource?: boolean
}

export type GitPlaces = {
  /** Where git works, after applying every `-C`. */
  folder: string
  values: PathValue[]
}

/** The paths in a command line, resolved in the same way as git does. */
export function pathValuesOf(args: readonly string[], hostCwd: string, isThere: (hostPath: string) => boolean): GitPlaces {
  const subcommandAt = findSubcommand(args)
  const subcommand = args[subcommandAt] ?? ''
  const makes = MAKING.has(subcommand)
  const values: PathValue[] = []
  let folder = hostCwd
  let [isPathspec, hasWord] = [false, false]
  const placeOf = (value: string) => pathOutOfSandbox(path.resolve(folder, value))
  const add = (value: string, isFolder = false) => values.push({ value, hostPath: placeOf(value), isFolder })

  for (let index = 0; index < args.length; index++) {
    const arg = args[index]
    const isBefore = subcommandAt < 0 || index < subcommandAt
    if (arg === '--') isPathspec = true
    else if (isBefore && arg === '-C') {
      const value = args[++index]
      if (value) {
        folder = placeOf(value)
        values.push({ value, hostPath: folder, isFolder: true })
      }
    } else if (!isPathspec && arg.startsWith('-')) {
      const [name] = arg.split('=', 1)
      const attached = name === arg ? undefined : arg.slice(name.length + 1)
      if (PATH_OPTIONS.has(name)) add(attached ?? args[++index] ?? '.')
      else if (TEXT_OPTIONS.has(name) && attached === undefined) index++
      else if (isBefore && (name === '-c' || name === '--config-env') && attached === undefined) index++
    } else if (index > subcommandAt && isAddress(arg)) hasWord = true
    else if (index > subcommandAt) {
      const isFirst = !isPathspec && !hasWord
      const isPattern = subcommand === 'grep' && isFirst
      hasWord = true
      if (subcommand === 'clone' && isFirst) {
        values.push({ value: arg, hostPath: placeOf(arg), isFolder: true, isSource: true })
        continue
      }
      // A word that is neither created nor exists on disk is the name of a branch or the like.
      if (makes || (!isPattern && isThere(placeOf(arg)))) add(arg, makes)
    }
  }
  return { folder, values }
}

/** `https://host/x`, or `host:x` as used for ssh. */
const isAddress = (word: string) => /^[a-z][a-z\d+.-]*:\/\//i.test(word) || /^[^/\\]{2,}:/.test(word)
