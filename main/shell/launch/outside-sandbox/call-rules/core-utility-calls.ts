import { UNSANDBOXED_RULES, type CoreOption, type CoreUtilityRule, type Fixup } from './core-utility-rules.ts'

/**
 * Where a call of a core utility may run. `A` means outside the sandbox, unchanged. `B` means outside too, but the shell opens the one file
 * that the call names and passes it as input.
 */
type CallTier = { tier: 'sandbox' } | { tier: 'A' } | { tier: 'B'; argv: string[]; fixup: Fixup; operand: string }

const SANDBOX: CallTier = { tier: 'sandbox' }
const OUTSIDE: CallTier = { tier: 'A' }

type Operand = { text: string; at: number }
/** Undefined if the option isn't accepted. */
type OptionRead = { ids: string[]; consumed: number } | undefined

export function classifyUnsandboxed(name: string, argv: readonly string[]): CallTier {
  const rule = UNSANDBOXED_RULES.get(name)
  const read = rule && readCall(rule, argv)
  if (!read) return SANDBOX
  const { operands, seen } = read
  const positionals = rule.switches?.find(({ ids }) => ids.some((id) => seen.has(id)))?.positionals ?? rule.positionals
  switch (positionals) {
    case 'values':
      return OUTSIDE
    case 'none':
      return operands.length === 0 ? OUTSIDE : SANDBOX
    case 'formats':
      return operands.every(({ text }) => text.startsWith('+')) ? OUTSIDE : SANDBOX
    case 'files':
      return tierForFiles(rule, argv, seen, operands)
    case 'patternThenFiles':
      return tierForFiles(rule, argv, seen, operands.slice(1))
  }
}

function tierForFiles(rule: CoreUtilityRule, argv: readonly string[], seen: ReadonlySet<string>, files: readonly Operand[]): CallTier {
  // Some programs read such a word as an old form of option.
  if (files.some(({ text }) => text.startsWith('+'))) return SANDBOX
  if (files.every(({ text }) => text === '-')) return OUTSIDE
  const { notInB = [], oneOf, tierB: fixup } = rule
  const [file, ...others] = files
  if (!fixup || others.length > 0 || file.text === '') return SANDBOX
  // The line break in the name would split the line of counts.
  if (fixup === 'wcAppendName' && /[\r\n]/.test(file.text)) return SANDBOX
  if (notInB.some((id) => seen.has(id)) || (oneOf && oneOf.filter((id) => seen.has(id)).length !== 1)) return SANDBOX
  const rest = argv.filter((_, at) => at !== file.at)
  return { tier: 'B', argv: fixup === 'grepLabel' ? [`--label=${file.text}`, ...rest] : rest, fixup, operand: file.text }
}

function readCall(
  { anyOption, leadingCount, options }: CoreUtilityRule,
  argv: readonly string[],
): { operands: Operand[]; seen: Set<string> } | undefined {
  const operands: Operand[] = []
  const seen = new Set<string>()
  let isPastOptions = false
  for (let at = 0; at < argv.length; at++) {
    const text = argv[at]
    if (isPastOptions || text === '-' || !text.startsWith('-')) operands.push({ text, at })
    else if (text === '--') isPastOptions = true
    else if (!anyOption && !(leadingCount && at === 0 && /^-\d+$/.test(text))) {
      const read = (text.startsWith('--') ? readLong : readShortCluster)(options, text, argv[at + 1])
      if (!read) return undefined
      read.ids.forEach((id) => seen.add(id))
      at += read.consumed
    }
  }
  return { operands, seen }
}

/** Whether the program could take the next argument as the value of an option that may have one. */
const mayTake = (next: string | undefined) => next !== undefined && !next.startsWith('-')

/** Reads an option such as `--lines=5`. Abbreviated names aren't accepted. */
function readLong(options: readonly CoreOption[], argument: string, next: string | undefined): OptionRead {
  const end = argument.indexOf('=')
  const name = argument.slice(2, end < 0 ? undefined : end)
  const option = options.find(({ long }) => long.includes(name))
  if (!option) return undefined
  const read = { ids: [option.id], consumed: 0 }
  if (end >= 0) return option.takes === 'nothing' ? undefined : read
  if (option.takes === 'value') return next === undefined ? undefined : { ...read, consumed: 1 }
  return option.takes === 'maybeNext' && mayTake(next) ? undefined : read
}

/** Reads combined letters such as `-rn5`. */
function readShortCluster(options: readonly CoreOption[], argument: string, next: string | undefined): OptionRead {
  const ids: string[] = []
  for (let at = 1; at < argument.length; at++) {
    const option = options.find(({ short }) => short === argument.charAt(at))
    if (!option) return undefined
    ids.push(option.id)
    if (option.takes === 'nothing') continue
    const rest = argument.slice(at + 1)
    if (option.takes === 'value') {
      if (!rest && next === undefined) return undefined
      return { ids, consumed: rest ? 0 : 1 }
    }
    const isAccepted = rest ? rest.startsWith('=') : option.takes === 'joined' || !mayTake(next)
    return isAccepted ? { ids, consumed: 0 } : undefined
  }
  return { ids, consumed: 0 }
}
