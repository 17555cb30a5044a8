import type { CoreUtilityRoute } from '../../launch/outside-sandbox/core-utilities.ts'

/** The options of a program that take the next argument as their value, as single letters and as full names. */
type ValueOptions = { letters: string; names: readonly string[] }

/** The arguments that are neither options nor their values. */
function operandsOf(args: readonly string[], { letters, names }: ValueOptions): string[] {
  const operands: string[] = []
  const firstValue = new RegExp(`^-[^${letters}]*[${letters}](.*)$`, 's')
  for (let at = 0; at < args.length; at++) {
    const argument = args[at]
    if (argument === '--') return [...operands, ...args.slice(at + 1)]
    if (argument === '-' || !argument.startsWith('-')) operands.push(argument)
    else if (argument.startsWith('--')) at += Number(names.includes(argument.slice(2)))
    else if (!/^-\d+$/.test(argument)) at += Number(firstValue.exec(argument)?.[1] === '')
  }
  return operands
}

/** The values of `-o` and `--output`, also in combined or abbreviated form, as the programs accept them. */
function outputsOf(args: readonly string[], valueLetters: string): string[] {
  const letter = new RegExp(`^-[^-o${valueLetters}]*o(.*)$`, 's')
  const end = args.indexOf('--')
  const options = end < 0 ? args : args.slice(0, end)
  return options.flatMap((argument, at) => {
    const match = letter.exec(argument) ?? /^--o[utp]{0,5}(?:=(.*))?$/s.exec(argument)
    return match ? match[1] || (args[at + 1] ?? []) : []
  })
}

/** The paths that `sort` writes to. */
export const sortOutput = (args: readonly string[]): string[] => outputsOf(args, 'kStT')

const SPLIT_VALUES: ValueOptions = {
  letters: 'abClnt',
  names: ['additional-suffix', 'bytes', 'filter', 'line-bytes', 'lines', 'number', 'separator', 'suffix-length'],
}

/** The prefix of the files that `split` writes. All of them are in one folder. */
export const splitPrefix = (args: readonly string[]): string => operandsOf(args, SPLIT_VALUES)[1] ?? 'x'

const UNIQ_VALUES: ValueOptions = { letters: 'fsw', names: ['check-chars', 'skip-chars', 'skip-fields'] }

const coreutils = (names: string, more: Partial<CoreUtilityRoute> = {}): CoreUtilityRoute[] =>
  names.split(' ').map((name) => ({ name, binary: 'coreutils', ...more }))

/**
 * The commands for which the app's core utilities are used, if it has them. Those that copy, move or remove files remain the shell's own,
 * because these keep the earlier contents.
 */
export const CORE_UTILITY_ROUTES: readonly CoreUtilityRoute[] = [
  ...coreutils('arch basename dirname expr factor nproc numfmt seq tr uname whoami', { opensNothing: true }),
  ...coreutils('base32 base64 basenc cat comm cut date expand fold head join md5sum nl od paste sha1sum sha256sum sha512sum tac tail'),
  ...coreutils('tsort unexpand wc'),
  ...coreutils('shuf', { writes: (args) => outputsOf(args, 'in') }),
  ...coreutils('sort', { writes: sortOutput }),
  ...coreutils('split', { writes: (args) => [splitPrefix(args)] }),
  ...coreutils('uniq', { writes: (args) => operandsOf(args, UNIQ_VALUES).slice(1, 2) }),
  { name: 'cmp', binary: 'diffutils' },
  { name: 'diff', binary: 'diffutils' },
  { name: 'find', binary: 'find' },
  { name: 'grep', binary: 'grep' },
  { name: 'xargs', binary: 'xargs' },
]
