import { optionTable, readCluster, type ValueCheck } from './letter-cluster.ts'
import { quoted, withoutValue } from './verdict.ts'

// `ps` as the person sees it lists all of their processes. These tables exclude every way to show the processes' environment, which
// contains keys: the letter `e` of the old forms, and `-E` on macOS.

/** All other columns are refused, as are all other options, since a later `ps` may show more. */
const COLUMNS = new Set(
  (
    '%cpu %mem args bsdstart bsdtime c class cls comm command cmd cp cpu cputime cputimes drs egid egroup etime etimes euid euser f flag flags ' +
    'fname gid group jobc lstart lwp majflt maj_flt minflt min_flt ni nice nlwp pcpu pgid pgrp pid pmem policy ppid pri psr rgid rgroup rss rssize ' +
    'rsz rtprio ruid ruser s sched sess session sid size start start_time stat state stime sz thcount tid time tname tpgid tt tty ucmd ucomm uid uname ' +
    'user vsize vsz wchan'
  ).split(' '),
)

const isColumn = (column: string) => COLUMNS.has(column.toLowerCase())

function refusedColumn(value: string, pattern: RegExp): string | undefined {
  const pieces = value.split(/[\s,]+/).filter(Boolean)
  if (pieces.length === 0) return quoted(value)
  const refused = pieces.find((piece) => !isColumn(pattern.exec(piece)?.[1] ?? ''))
  return refused === undefined ? undefined : `the column ${quoted(refused)}`
}

/** A column with its width and heading. Some versions read a heading with commas or blanks as more columns, so neither is allowed. */
const SHOWN_COLUMN = /^([%\w]+)(?::\d+)?(?:=[\w.%-]*)?$/
const SORTED_COLUMN = /^[+-]?([%\w]+)$/

const refusedName = (value: string) => (/^[\w.@/+][\w.@/+,-]*$/.test(value) ? undefined : quoted(value))

const refusedNumber = (value: string) => (/^\d+(?:[\s,]+\d+)*$/.test(value) ? undefined : quoted(value))

const checkValue: ValueCheck = (option, value) => {
  if (['o', 'O', 'format'].includes(option)) return refusedColumn(value, SHOWN_COLUMN)
  if (['k', 'sort'].includes(option)) return refusedColumn(value, SORTED_COLUMN)
  if (['C', 'g', 'G', 't', 'u', 'U', 'group', 'Group', 'tty', 'user', 'User'].includes(option)) return refusedName(value)
  return refusedNumber(value)
}

const DARWIN_OLD = optionTable('AaCcfhjLlMmrSTuvwXx', 'OoptU')
const DARWIN_DASHED = optionTable('AaCcdefhjLlMmrSTvwXx', 'gGOoptUu')

/** What is refused in the arguments of macOS's `ps`; undefined if nothing is. */
export function classifyDarwinPs(args: readonly string[]): string | undefined {
  const isOldForm = args[0] !== undefined && !args[0].startsWith('-')
  const letters = isOldForm ? DARWIN_OLD : DARWIN_DASHED
  for (let at = 0; at < args.length; at++) {
    const argument = args[at]
    const isDashed = argument.startsWith('-') && argument !== '-' && argument !== '--'
    if (!isDashed && !(isOldForm && at === 0 && argument)) return quoted(argument)
    const { consumed, refused } = readCluster({ letters, checkValue }, argument, args[at + 1])
    if (refused !== undefined) return refused
    at += consumed
  }
  return undefined
}

const LINUX_LONG = optionTable(
  ['cumulative', 'deselect', 'forest', 'headers', 'no-heading', 'no-headers', 'noheading', 'noheadings', 'version'],
  [
    'cols',
    'columns',
    'format',
    'group',
    'Group',
    'lines',
    'pid',
    'ppid',
    'quick-pid',
    'rows',
    'sid',
    'sort',
    'tty',
    'user',
    'User',
    'width',
  ],
)
const LINUX_UNIX_FLAGS = 'AacdefFHjlLmNPTVwxy'
const LINUX_UNIX = optionTable(LINUX_UNIX_FLAGS, 'CgGopqstuU')
/** Digits stand for a process id. */
const LINUX_BSD = optionTable('0123456789acfghHjlLmnrsSTuvVwxX', 'kopqU')

/** What is refused in the arguments of Linux's `ps`, or else the same call in an unambiguous form. */
export function readLinuxPs(args: readonly string[]): { refused?: string; told: string[] } {
  const told: string[] = []
  for (let at = 0; at < args.length; at++) {
    const argument = args[at]
    const next = args[at + 1] as string | undefined
    if (argument === '' || argument === '-') return { refused: quoted(argument), told }
    const { consumed, refused } = argument.startsWith('--')
      ? readLinuxLong(argument, next)
      : argument.startsWith('-')
        ? readCluster({ letters: LINUX_UNIX, checkValue }, argument, next)
        : readCluster({ letters: LINUX_BSD, checkValue, joinsValues: false }, argument, next)
    if (refused !== undefined) return { refused, told }
    told.push(...withOneMeaning(argument, consumed ? next : undefined))
    at += consumed
  }
  return { told }
}

export const classifyLinuxPs = (args: readonly string[]): string | undefined => readLinuxPs(args).refused

const UNIX_CLUSTER = new RegExp(`^-([${LINUX_UNIX_FLAGS}]*)(.?)(.*)$`, 's')

/**
 * If `ps` can't make sense of a command line, it reads it again as if no letter had its `-`. The `e` of `ps -e -ax` then shows the
 * environment of every process. Letters in a joined value, or in a value that no option has taken, can do the same.
 */
function withOneMeaning(argument: string, value: string | undefined): string[] {
  if (argument.startsWith('--')) return [value === undefined ? argument : `${argument}=${value}`]
  if (!argument.startsWith('-')) {
    if (value === undefined) return [argument]
    const flags = argument.slice(0, -1)
    return argument.endsWith('k') ? [...(flags ? [flags] : []), `--sort=${value}`] : [argument, value]
  }
  const [, letters = '', option, joined = ''] = UNIX_CLUSTER.exec(argument) ?? []
  const flags = letters.replaceAll('e', 'A').replaceAll('N', '')
  return [
    ...(flags ? [`-${flags}`] : []),
    ...(letters.includes('N') ? ['--deselect'] : []),
    ...(option ? [`-${option}`, joined || (value ?? '')] : []),
  ]
}

function readLinuxLong(argument: string, next: string | undefined) {
  const [, name = '', joined] = /^--([^=]*)(?:=(.*))?$/s.exec(argument) ?? []
  const kind = LINUX_LONG.get(name)
  if (!kind || (kind === 'flag' && joined !== undefined)) return { consumed: 0, refused: quoted(argument) }
  if (kind === 'flag') return { consumed: 0 }
  const value = joined ?? next
  if (value === undefined) return { consumed: 0, refused: withoutValue(argument) }
  return { consumed: joined === undefined ? 1 : 0, refused: checkValue(name, value) }
}
