import path from 'node:path'
import { pathOutOfSandbox } from '../../paths/sandbox-paths.ts'
import { isAllowedSetting } from './settings/allowed-settings.ts'
import { CHANGING, READING, valueOptionsOf } from './subcommands.ts'

// The only place where the words of a git command are judged. Everything else works with the answer.

/**
 * What a command does. `settings` are changed by the app itself. `other` covers what needs no right to change the repository, or must not
 * have it.
 */
type Kind = 'changes' | 'other' | 'reads' | 'settings'

export type PathValue = {
  /** The value as written. */
  value: string
  /** The host path that the value stands for. */
  hostPath: string
  /** Whether git works in this folder or creates it. */
  isFolder: boolean
  /** Set for a repository that git only copies from. */
  isSource?: boolean
}

type Option = { name: string; value?: string }

export type GitLine = {
  kind: Kind
  /** Why git may not run like this. */
  refusal?: string
  /** Where git works, after applying every `-C`. */
  folder: string
  /** The value of `--git-dir`, as a host path. */
  gitDir?: string
  paths: PathValue[]
  subcommand: string
  /** The subcommand's options and its other words. Letters are options of their own, and long names are complete. */
  options: Option[]
  words: string[]
  /** The arguments before the subcommand and after it. */
  before: string[]
  rest: string[]
}

type Sight = { cwd: string; isThere: (hostPath: string) => boolean }

export function readGitLine(args: readonly string[], { cwd, isThere }: Sight): GitLine {
  const before = globalOptions(args)
  const subcommand = args[before.length] ?? ''
  const rest = args.slice(before.length + 1)
  const global = optionsAndWords(before, valueOptionsOf(''))
  const { options, pathspecs, words } = optionsAndWords(rest, valueOptionsOf(subcommand))
  let folder = cwd
  const placeOf = (value: string) => pathOutOfSandbox(path.resolve(folder, value))
  const paths: PathValue[] = []
  const add = (value: string, more: Partial<PathValue> = {}) => paths.push({ value, hostPath: placeOf(value), isFolder: false, ...more })
  for (const { name, value } of global.options)
    if (name === '-C' && value) {
      folder = placeOf(value)
      add('.', { value, isFolder: true })
    }
  const gitDir = valueOf(global.options, '--git-dir')
  if (gitDir !== undefined) add(gitDir, { isFolder: true, isSource: true })
  for (const { name, value = '.' } of [...global.options, ...options]) if (PATH_OPTIONS.has(name)) add(value)

  const kind = kindOf(subcommand, options, words)
  const [first, second] = words
  const isPattern = subcommand === 'grep' && !has(options, '-e', '-f')
  if (subcommand === 'clone') {
    if (first !== undefined && !isAddress(first)) add(first, { isFolder: true, isSource: true })
    if (second !== undefined) add(second, { isFolder: true })
  } else if (subcommand === 'init' || (subcommand === 'worktree' && first === 'add')) {
    const made = subcommand === 'init' ? first : second
    if (made !== undefined) add(made, { isFolder: true })
  } else
    // A word that doesn't exist on disk is the name of a branch or the like.
    for (const [index, word] of [...(isPattern ? words.slice(1) : words), ...pathspecs].entries())
      if (!isAddress(word) && isThere(placeOf(word))) add(word, { isSource: index === 0 && COPIES_FROM.has(subcommand) })
  const refusal = unsafeOption(args, before.length, subcommand) ?? unsafeSetting(global.options, subcommand, options)
  return {
    kind,
    ...(refusal !== undefined && { refusal }),
    folder,
    ...(gitDir !== undefined && { gitDir: placeOf(gitDir) }),
    paths,
    subcommand,
    options,
    words: [...words, ...pathspecs],
    before,
    rest,
  }
}

export const has = (options: readonly Option[], ...names: string[]): boolean => options.some(({ name }) => names.includes(name))
export const valueOf = (options: readonly Option[], ...names: string[]): string | undefined =>
  options.findLast(({ name }) => names.includes(name))?.value

const PATH_OPTIONS = new Set(['--output', '--output-directory', '--reference', '--separate-git-dir', '--work-tree'])
/** Their first word is a repository that they only read. */
const COPIES_FROM = new Set(['fetch', 'ls-remote', 'pull'])

/** `https://host/x`, or `host:x` as used for ssh. */
export const isAddress = (word: string) => /^[a-z][a-z\d+.-]*:\/\//i.test(word) || /^[^/\\]{2,}:/.test(word)

function globalOptions(args: readonly string[]): string[] {
  const { letters, names } = valueOptionsOf('')
  for (let index = 0; index < args.length; index++) {
    const arg = args[index]
    if (!arg.startsWith('-')) return args.slice(0, index)
    if (names.includes(arg) || (arg.length === 2 && letters.includes(arg[1]))) index++
  }
  return [...args]
}

function optionsAndWords(args: readonly string[], { letters, names }: ReturnType<typeof valueOptionsOf>) {
  const [options, words]: [Option[], string[]] = [[], []]
  for (let index = 0; index < args.length; index++) {
    const arg = args[index]
    const next = () => (index + 1 < args.length ? { value: args[++index] } : {})
    if (arg === '--') return { options, words, pathspecs: args.slice(index + 1) }
    if (arg.startsWith('--')) {
      const [written] = arg.split('=', 1)
      // git accepts every abbreviation that fits only one option.
      const fitting = names.filter((each) => each.startsWith(written))
      const name = names.includes(written) || fitting.length !== 1 ? written : fitting[0]
      options.push({ name, ...(written !== arg ? { value: arg.slice(written.length + 1) } : names.includes(name) ? next() : {}) })
    } else if (arg.length > 1 && arg.startsWith('-')) {
      for (let at = 1; at < arg.length; at++) {
        const takesValue = letters.includes(arg[at])
        options.push({ name: `-${arg[at]}`, ...(takesValue && (at + 1 < arg.length ? { value: arg.slice(at + 1) } : next())) })
        if (takesValue) break
      }
    } else words.push(arg)
  }
  return { options, words, pathspecs: [] }
}

/** Options that turn a listing of branches, tags or remotes into a change. */
const LISTING_WRITE_FLAGS =
  '-c -C -d -D -f -m -M -u --copy --create-reflog --delete --edit-description --force --move --set-upstream-to --unset-upstream'.split(' ')
const CONFIG_WRITE_FLAGS =
  '--add --replace-all --unset --unset-all --rename-section --remove-section --edit -e --append --all --value --fixed-value --comment'.split(
    ' ',
  )
const CONFIG_READ_FLAGS = /^(?:-l|--(?:get.*|list|blob))$/
const CONFIG_WORDS = new Set(['edit', 'remove-section', 'rename-section', 'set', 'unset'])

/** Anything that isn't known to only read counts as a change. */
function kindOf(subcommand: string, options: readonly Option[], words: readonly string[]): Kind {
  const [first, second] = words
  const changesListing = has(options, ...LISTING_WRITE_FLAGS)
  const readsIf = (isRead: boolean): Kind => (isRead ? 'reads' : 'changes')
  switch (subcommand) {
    case '':
      return 'reads'
    case 'branch':
      if (has(options, '-u', '--set-upstream-to', '--unset-upstream', '--edit-description')) return 'settings'
      return readsIf((first === undefined || has(options, '-l', '--list')) && !changesListing)
    case 'tag':
      return readsIf((first === undefined || has(options, '-l', '--list')) && !changesListing)
    case 'remote':
      if (first === undefined || first === 'show' || first === 'get-url') return 'reads'
      return ['prune', 'set-head', 'update'].includes(first) ? 'changes' : 'settings'
    case 'config':
      if (has(options, '-f', '--file', '--blob')) return 'other'
      if (CONFIG_WORDS.has(first) && second !== undefined) return 'settings'
      if (has(options, ...CONFIG_WRITE_FLAGS)) return 'settings'
      if (options.some(({ name }) => CONFIG_READ_FLAGS.test(name)) || first === 'get' || first === 'list') return 'reads'
      return second === undefined ? 'reads' : 'settings'
    case 'notes':
    case 'stash':
      return readsIf(first === 'list' || first === 'show')
    case 'reflog':
      return readsIf(first === undefined || first === 'show')
    case 'submodule':
      return readsIf(first === undefined || first === 'status' || first === 'summary')
    case 'worktree':
      return readsIf(first === 'list')
    case 'apply':
      // Without the index, a patch can name files anywhere.
      return has(options, '--index', '--cached', '--3way', '-3') && !has(options, '--unsafe-paths') ? 'changes' : 'other'
    case 'read-tree':
      return has(options, '--index-output') ? 'other' : 'changes'
    default:
      // Many subcommands can also write their output to a file.
      if (READING.has(subcommand)) return has(options, '--output') ? 'other' : 'reads'
      return CHANGING.has(subcommand) ? 'changes' : 'other'
  }
}

/** Options that make git start a program, or copy programs from a template. */
const BLOCKED_FLAGS = [
  '--exec',
  '--exec-path',
  '--extcmd',
  '--open-files-in-pager',
  '--receive-pack',
  '--template',
  '--upload-archive',
  '--upload-pack',
]
/** Their short forms. In other subcommands, these letters mean something else. */
const BLOCKED_LETTERS: Readonly<Record<string, string>> = { clone: 'u', difftool: 'x', grep: 'O', rebase: 'x' }

/** Judges every word, whether git would take it as an option or as the value of one. */
function unsafeOption(args: readonly string[], subcommandAt: number, subcommand: string): string | undefined {
  const blockedLetter = BLOCKED_LETTERS[subcommand]
  for (const [index, arg] of args.entries()) {
    const name = arg.split('=', 1)[0]
    const isBlocked = /^--\w/.test(name) && BLOCKED_FLAGS.some((flag) => flag.startsWith(name))
    const hasLetter = blockedLetter && index > subcommandAt && new RegExp(`^-[a-zA-Z]*${blockedLetter}`).test(arg)
    if (isBlocked || hasLetter)
      return `${hasLetter ? `-${blockedLetter}` : name} is not allowed; it would let git run a binary from outside the task.`
  }
  return undefined
}

/** Settings for this run, or for the repository that a clone creates. */
function unsafeSetting(global: readonly Option[], subcommand: string, options: readonly Option[]): string | undefined {
  const own = subcommand === 'clone' ? options.filter(({ name }) => name === '-c' || name === '--config') : []
  for (const { name, value } of [...global.filter((option) => option.name === '-c' || option.name === '--config-env'), ...own]) {
    const [key, set] = /^([^=]*)=?([^]*)$/.exec(value ?? '')?.slice(1) ?? []
    // The value itself is in a variable.
    if (key && !isAllowedSetting(key, name === '--config-env' ? '\x01' : set)) return settingRefusal(key)
  }
  return undefined
}

export const settingRefusal = (key: string): string =>
  `setting ${key} is not allowed. git runs with an isolated configuration: no credential helpers, no user config, and no helper commands from outside the task.`
