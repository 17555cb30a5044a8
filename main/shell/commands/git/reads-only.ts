/*
 * Judges from the arguments alone whether a git command counts as only reading. What follows the
 * subcommand is split into plain words and option names. Subcommands that can both read and write,
 * such as `branch` or `stash`, have a case of their own that weighs these; the others have to be
 * in a fixed list, so an alias or a new subcommand counts as a change.
 */
import { findSubcommand } from './subcommand.ts'

const READ_SUBCOMMANDS = new Set([
  'annotate',
  'blame',
  'cat-file',
  'check-attr',
  'check-ignore',
  'check-mailmap',
  'check-ref-format',
  'cherry',
  'count-objects',
  'describe',
  'diff',
  'diff-files',
  'diff-index',
  'diff-tree',
  'for-each-ref',
  'grep',
  'help',
  'log',
  'ls-files',
  'ls-remote',
  'ls-tree',
  'merge-base',
  'name-rev',
  'range-diff',
  'rev-list',
  'rev-parse',
  'shortlog',
  'show',
  'show-branch',
  'show-ref',
  'status',
  'var',
  'verify-commit',
  'verify-pack',
  'verify-tag',
  'version',
  'whatchanged',
])

/** Options that turn a listing of branches, tags or remotes into a change. */
const LISTING_WRITE_FLAGS = new Set([
  '-c',
  '-C',
  '-d',
  '-D',
  '-f',
  '-m',
  '-M',
  '-u',
  '--copy',
  '--create-reflog',
  '--delete',
  '--edit-description',
  '--force',
  '--move',
  '--set-upstream-to',
  '--unset-upstream',
])
const CONFIG_READ_FLAGS = new Set([
  '-l',
  '--blob',
  '--default',
  '--get',
  '--get-all',
  '--get-color',
  '--get-colorbool',
  '--get-regexp',
  '--get-urlmatch',
  '--includes',
  '--list',
  '--local',
  '--name-only',
  '--null',
  '--show-origin',
  '--show-scope',
  '--type',
])

/** Whether this git command changes nothing. Anything that isn't known to only read counts as a change. */
export function readsOnly(args: readonly string[]): boolean {
  const at = findSubcommand(args)
  if (at < 0) return true
  const rest = args.slice(at + 1)
  // Values of options given as separate words land here too: in `branch --contains main`, `first`
  // is `main`, so that listing counts as a change.
  const [first, ...others] = rest.filter((arg) => !arg.startsWith('-'))
  // Cut at the equals sign, `--output=x` is compared as `--output`.
  const options = rest.flatMap((arg) => (arg.startsWith('-') ? [arg.split('=', 1)[0]] : []))
  const changesListing = options.some((option) => LISTING_WRITE_FLAGS.has(option))
  switch (args[at]) {
    case 'branch':
    case 'tag':
      return first === undefined && others.length === 0 && !changesListing
    case 'remote':
      return (first === undefined || first === 'show' || first === 'get-url') && !changesListing
    case 'config':
      return (
        options.some((option) => CONFIG_READ_FLAGS.has(option)) &&
        options.every((option) => !option.startsWith('--') || CONFIG_READ_FLAGS.has(option))
      )
    case 'notes':
    case 'stash':
      // A bare `git stash` stores changes, so a missing word doesn't pass here, unlike for
      // `reflog`, which then shows its entries.
      return first === 'list' || first === 'show'
    case 'reflog':
      return first === undefined || first === 'show'
    case 'submodule':
      // Other words, such as `update`, can change working trees or settings.
      return first === 'status'
    case 'worktree':
      return first === 'list'
    default:
      // Many subcommands can also write their output to a file.
      return READ_SUBCOMMANDS.has(args[at]) && !options.includes('--output')
  }
}
