import { notAvailable, quoted, verdictOf, withoutValue, type Verdict } from './verdict.ts'

type LogOption = {
  long: string
  short?: string
  kind: 'flag' | 'value'
  /** Returns what is wrong with its value; undefined if it is fine. */
  check?: (value: string) => string | undefined
}

const flags = (...names: string[]): LogOption[] => names.map((long) => ({ long, kind: 'flag' }))
const values = (...names: string[]): LogOption[] => names.map((long) => ({ long, kind: 'value', check: refusedText }))
const refusedText = (value: string) => (value.startsWith('-') ? quoted(value) : undefined)

/**
 * The words allowed in a filter outside of quoted text. In the system's filters, a name can call any method of any object. So only fields
 * of log entries and operators are allowed.
 */
const FILTER_WORDS = new Set(
  (
    'activityidentifier category composedmessage eventmessage eventtype logtype messagetype process processid processidentifier ' +
    'processimagepath sender senderimagepath subsystem threadidentifier timestamp ' +
    'activitycreateevent debug default error fault info logevent signpostevent stateevent traceevent useractionevent ' +
    'and beginswith between contains endswith false in like matches not or true'
  ).split(' '),
)

function refusedFilter(value: string): string | undefined {
  const bare = value.replace(/"[^"\\]*"|'[^'\\]*'/g, ' ')
  const words = bare.split(/[\s=<>!&|(){},]+/).filter(Boolean)
  const refused = words.find((word) => !/^\d+$/.test(word) && !FILTER_WORDS.has(word.toLowerCase().replace(/\[[cdn]{1,3}\]$/, '')))
  return refused === undefined ? undefined : `${quoted(refused)} in its filter`
}

const FILTER: LogOption = { long: 'predicate', kind: 'value', check: refusedFilter }

/** Leaves out all options that read a file other than the computer's own log. */
const OPTIONS: ReadonlyMap<string, readonly LogOption[]> = new Map([
  [
    'show',
    [
      ...flags('backtrace', 'debug', 'info', 'loss', 'no-backtrace', 'no-debug', 'no-info', 'no-loss', 'no-pager', 'no-signpost'),
      ...flags('signpost', 'source'),
      ...values('color', 'end', 'last', 'process', 'start', 'style', 'timezone'),
      FILTER,
    ],
  ],
  ['stats', [...flags('overview', 'per-book', 'per-file'), ...values('count', 'process', 'sender', 'sort', 'style'), FILTER]],
  ['stream', [...flags('backtrace', 'source'), ...values('color', 'level', 'process', 'style', 'timeout', 'type', 'user'), FILTER]],
])

const HELP_TOPICS = new Set(['collect', 'config', 'erase', 'predicates', 'show', 'stats', 'stream'])

/** Whether a call of macOS's `log` may run outside the sandbox. It never works inside. */
export function classifyLog(args: readonly string[], platform: NodeJS.Platform = process.platform): Verdict {
  return platform === 'darwin' ? verdictOf('log', refusedPiece(args), platform) : notAvailable('log')
}

function refusedPiece([verb, ...args]: readonly string[]): string | undefined {
  if (verb === undefined) return `${quoted('log')} alone`
  if (verb === 'help') {
    const isKnown = args.length === 0 || (args.length === 1 && HELP_TOPICS.has(args[0]))
    return isKnown ? undefined : quoted(`help ${args.join(' ')}`)
  }
  const options = OPTIONS.get(verb)
  return options ? refusedOption(args, options) : quoted(verb)
}

/** What is refused in the arguments after the subcommand; undefined if nothing is. */
export function refusedOption(args: readonly string[], options: readonly LogOption[]): string | undefined {
  for (let at = 0; at < args.length; at++) {
    const argument = args[at]
    const [, name, ofLong] = /^--([^=]+)(?:=(.*))?$/s.exec(argument) ?? []
    const isMisspelled = /^-[a-z][a-z-]+(?:=|$)/i.test(argument)
    const letter = !name && !isMisspelled && /^-[^-]/.test(argument) ? argument.charAt(1) : undefined
    const option = options.find(({ long, short }) => (name ? long === name : letter !== undefined && short === letter))
    const joined = name ? ofLong : argument.slice(2) || undefined
    if (!option || (option.kind === 'flag' && joined !== undefined)) return quoted(argument)
    if (option.kind === 'flag') continue
    const value = joined ?? args[at + 1]
    if (value === undefined) return withoutValue(argument)
    const refused = option.check?.(value)
    if (refused !== undefined) return refused
    if (joined === undefined) at++
  }
  return undefined
}
