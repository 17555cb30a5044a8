import { existsSync } from 'node:fs'
import { getCommandNames, type WordNode } from 'just-bash'
import type { ShellCommand } from '../../contracts.ts'
import { SHELL_PATH_DIRS } from '../../paths/refusals.ts'
import type { CommandKind, KindOf } from './rewrite.ts'
import { literalTextOf, mentionsAnyOf } from './syntax.ts'

/** Commands that the interpreter runs before it looks at any list. */
const BUILTINS = new Set(
  '. : [ alias bg break builtin cd command compgen complete compopt continue declare dirs disown eval exec exit export false getopts hash help history let local mapfile popd pushd read readarray readonly return set shift shopt source test times trap true type typeset ulimit umask unalias unset wait'.split(
    ' ',
  ),
)

const INTERPRETERS_OWN = new Set<string>(getCommandNames())

/** Commands that process their input as it arrives. The interpreter's versions first read all of it, which never ends for some programs. */
const FILTERS = new Set(
  'awk base64 cat column comm cut egrep expand fgrep fold grep gunzip gzip head join md5sum nl od paste rev sed sha1sum sha256sum sort strings tac tail tee tr unexpand uniq wc zcat'.split(
    ' ',
  ),
)

/** Builtins of bash that work the same in the interpreter. */
const AS_IN_BASH = new Set(['alias', 'echo', 'false', 'history', 'printf', 'pwd', 'true', 'unalias'])

/** Binary data, and fractions, which the interpreter rounds differently. */
const writesOtherwise = (args: readonly WordNode[]) =>
  literalTextOf(args[0] ?? null) !== '-v' &&
  args.some((arg) => /\\x[89a-f]|\\0?[23][0-7]{2}|%[-+ #0-9.*]*[aefg]/i.test(literalTextOf(arg) ?? ''))

/** Commands of the interpreter that work like the computer's programs as long as only these options are used. */
const QUICK: Readonly<Record<string, RegExp>> = {
  basename: /^[^-]/,
  cat: /^[^-]/,
  cd: /^[^-]/,
  dirname: /^[^-]/,
  echo: /^(?!-[neE]+$)/,
  false: /^/,
  mkdir: /^(?:-p$|[^-])/,
  pwd: /^[^-]/,
  sleep: /^[^-]/,
  true: /^/,
}

export const isQuick = (name: string, args: readonly WordNode[]): boolean =>
  Object.hasOwn(QUICK, name) &&
  args.every((arg) => QUICK[name].test(literalTextOf(arg) ?? (arg.parts[0]?.type === 'DoubleQuoted' ? 'x' : '-')))

/** Commands that run others, which may be the app's. */
export const RUNNERS = new Set(['bash', 'env', 'find', 'sh', 'timeout', 'xargs'])

/** The commands that exist only in this shell. */
export const namesOfApp = (commands: ReadonlyMap<string, ShellCommand>): string[] =>
  Array.from(commands.values()).flatMap(({ name, program }) => (program ? [] : [name]))

/**
 * Returns a function that says how each name is run in a shell with these commands of the app. Many options of the interpreter's own
 * commands differ from the computer's programs without any error. So they are used only if there is no such program.
 */
export function commandKinds(commands: ReadonlyMap<string, ShellCommand>, isHeld: boolean): KindOf {
  const namesApps = mentionsAnyOf(namesOfApp(commands))
  const runsNoApp = (name: string, args: readonly WordNode[]) => {
    const texts = args.map(literalTextOf)
    // A shell may be given a file to read. Only the interpreter reads it with the app's commands.
    return name === 'bash' || name === 'sh' ? /^-\w*[nx]/.test(texts[0] ?? '') : !texts.some((text) => text && namesApps(text))
  }
  return (name, args = []): CommandKind => {
    if (name.includes('/')) return 'program'
    if (BUILTINS.has(name)) return 'shell'
    if (AS_IN_BASH.has(name)) return isHeld && (name === 'echo' || name === 'printf') && writesOtherwise(args) ? 'program' : 'shell'
    const own = commands.get(name)
    if (own) return own.acceptsPipeHandoff ? 'program' : 'shell'
    if (!INTERPRETERS_OWN.has(name)) return 'program'
    if (!systemProgram(name)) return 'shell'
    const asItself = FILTERS.has(name) ? 'filter' : 'shell'
    if (!isHeld) return name === 'yes' ? 'program' : asItself
    // Only the interpreter can read a process substitution.
    if (args.some(({ parts }) => parts.some(({ type }) => type === 'ProcessSubstitution'))) return 'shell'
    if (RUNNERS.has(name)) return runsNoApp(name, args) ? 'program' : 'shell'
    return args.length > 0 && isQuick(name, args) ? asItself : 'program'
  }
}

export const isShells = (name: string, commands: ReadonlyMap<string, ShellCommand>): boolean =>
  BUILTINS.has(name) || commands.has(name) || INTERPRETERS_OWN.has(name)

const known = new Map<string, string | undefined>()

/** The system's own program for a command that the interpreter also has. */
export function systemProgram(name: string): string | undefined {
  if (process.platform === 'win32') return undefined
  if (!known.has(name))
    known.set(
      name,
      SHELL_PATH_DIRS.map((folder) => `${folder}/${name}`).find((file) => existsSync(file)),
    )
  return known.get(name)
}
