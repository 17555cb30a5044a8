import { findSubcommand } from './subcommand.ts'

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

/** Settings that name a program, or make git read somebody else's settings. `*` stands for one or more names. */
const BLOCKED_KEYS = [
  'alias.*',
  'browser.*',
  'core.alternaterefscommand',
  'core.askpass',
  'core.editor',
  'core.fsmonitor',
  'core.gitproxy',
  'core.hookspath',
  'core.pager',
  'core.sshcommand',
  'credential.*',
  'diff.*.command',
  'diff.*.textconv',
  'diff.external',
  'difftool.*',
  'filter.*',
  'gpg.*program',
  'gpg.*command',
  'guitool.*',
  'imap.*',
  'include.*',
  'includeif.*',
  'init.templatedir',
  'interactive.difffilter',
  'man.*',
  'merge.*.driver',
  'mergetool.*',
  'pager.*',
  'protocol.*',
  'remote.*.receivepack',
  'remote.*.uploadpack',
  'remote.*.vcs',
  'sendemail.*',
  'sequence.editor',
  'submodule.*.update',
  'tar.*.command',
  'trailer.*.cmd',
  'trailer.*.command',
  'uploadpack.packobjectshook',
  'web.browser',
]
const BLOCKED_KEY = new RegExp(`^(?:${BLOCKED_KEYS.map((key) => key.replaceAll('.', '\\.').replaceAll('*', '.*')).join('|')})$`, 's')

/** Case doesn't matter in the first and last part of a key. */
export const isBlockedConfigKey = (key: string): boolean => BLOCKED_KEY.test(key.trim().toLowerCase())

/** Why git may not run with these arguments; undefined if it may. */
export function rejectUnsafeArgs(args: readonly string[]): string | undefined {
  const write = rejectUnsafeConfigWrite(args)
  if (write) return write
  const subcommandAt = findSubcommand(args)
  const blockedLetter = BLOCKED_LETTERS[args[subcommandAt] ?? '']
  for (const [index, arg] of args.entries()) {
    const name = arg.split('=', 1)[0]
    // git accepts any unambiguous abbreviation of an option.
    const isBlocked = /^--\w/.test(name) && BLOCKED_FLAGS.some((flag) => flag.startsWith(name))
    const hasLetter = blockedLetter && index > subcommandAt && subcommandAt >= 0 && new RegExp(`^-[a-zA-Z]*${blockedLetter}`).test(arg)
    if (isBlocked || hasLetter)
      return `${hasLetter ? `-${blockedLetter}` : name} is not allowed; it would let git run a binary from outside the task.`
    const key = parseConfigKey(args, index)
    if (key !== undefined && isBlockedConfigKey(key)) return settingRefusal(key)
  }
  return undefined
}

const settingRefusal = (key: string) =>
  `setting ${key} is not allowed. git runs with an isolated configuration: no credential helpers, no user config, and no helper commands from outside the task.`

/**
 * The key of a setting that an argument makes for this run or for a cloned repository. It can follow `-c`, also combined with other
 * letters, `--config-env`, and every abbreviation of `--config`.
 */
function parseConfigKey(args: readonly string[], at: number): string | undefined {
  const arg = args[at]
  const upToEquals = (text: string | undefined) => text?.split('=', 1)[0]
  if (arg.startsWith('--')) {
    const [name] = arg.split('=', 1)
    if (!name.startsWith('--c') || !'--config-env'.startsWith(name)) return undefined
    return upToEquals(name === arg ? args[at + 1] : arg.slice(name.length + 1))
  }
  const [, attached] = /^-[abd-zA-Z]*c(.*)$/s.exec(arg) ?? []
  if (attached === undefined) return undefined
  return upToEquals(attached === '' ? args[at + 1] : attached)
}

/** A setting written to the repository affects every later run. */
function rejectUnsafeConfigWrite(args: readonly string[]): string | undefined {
  const at = findSubcommand(args)
  if (args[at] !== 'config') return undefined
  const words = args.slice(at + 1)
  const isRemoval = words.some((word) => /^(?:--unset|--remove|unset$|remove-section$|get$|list$)/.test(word))
  const key = words.find((word) => !word.startsWith('-') && isBlockedConfigKey(word))
  const hasValue = key !== undefined && words.indexOf(key) < words.length - 1
  return hasValue && !isRemoval ? settingRefusal(key) : undefined
}
