/**
 * Turns the arguments of `du` into settings and operands in one pass from left to right. Each
 * option changes the same record, so the later of two conflicting ones counts: `-h -k` prints KiB,
 * `-k -h` human sizes. An unknown option or a bad depth gives up the whole line, and the
 * half-filled record is dropped.
 */
export type DuOptions = {
  all: boolean
  /** Whether to add up the files' nominal sizes instead of the space that they take. */
  apparent: boolean
  grandTotal: boolean
  human: boolean
  maxDepth: number
  /** How many bytes make one printed unit. */
  unit: number
}

const KIB = 1024
const MIB = 1024 * 1024
const DIGITS = /^\d+$/

/**
 * `summarize` stays apart until the end, because it beats a depth on either side of it: `-s -d 2`
 * and `-d 2 -s` both end with `maxDepth` 0.
 */
type Reading = DuOptions & { summarize: boolean }

const SHORT: Record<string, (options: Reading) => void> = {
  a: (options) => void (options.all = true),
  b: (options) => void Object.assign(options, { apparent: true, human: false, unit: 1 }),
  c: (options) => void (options.grandTotal = true),
  h: (options) => void (options.human = true),
  k: (options) => void Object.assign(options, { human: false, unit: KIB }),
  m: (options) => void Object.assign(options, { human: false, unit: MIB }),
  s: (options) => void (options.summarize = true),
  x: () => {},
}
const LONG: Record<string, (options: Reading) => void> = {
  '--all': SHORT['a'],
  '--apparent-size': (options) => void (options.apparent = true),
  '--bytes': SHORT['b'],
  '--human-readable': SHORT['h'],
  '--one-file-system': SHORT['x'],
  '--summarize': SHORT['s'],
  '--total': SHORT['c'],
}

/** Parses the forms of GNU's `du` that agents use; undefined for all others, which the interpreter's own `du` handles. */
export function parseDuArgs(args: readonly string[]): { options: DuOptions; operands: string[] } | undefined {
  const reading: Reading = { all: false, apparent: false, grandTotal: false, human: false, maxDepth: Infinity, unit: KIB, summarize: false }
  const operands: string[] = []
  for (let index = 0; index < args.length; index++) {
    const arg = args[index]
    if (arg === '--') {
      operands.push(...args.slice(index + 1))
      break
    }
    if (!arg.startsWith('-') || arg === '-') {
      operands.push(arg)
      continue
    }
    let depth: string | undefined
    if (arg.startsWith('--')) {
      const [name, attached] = splitAt(arg, '=')
      const apply = Object.hasOwn(LONG, name) ? LONG[name] : undefined
      // Takes `--max-depth=2` as well as `--max-depth 2`. If the value is missing, the empty
      // string fails the digit check below, so the line is given up.
      if (name === '--max-depth') depth = attached ?? args[++index] ?? ''
      else if (apply && attached === undefined) apply(reading)
      else return undefined
    } else {
      for (let at = 1; at < arg.length; at++) {
        const letter = arg[at]
        if (letter === 'd') {
          // The rest of the cluster is the value, or else the next argument: `-hd2` and `-hd 2`
          // both set `human` and then depth 2. The loop must stop here, or the digits would be
          // read as letters.
          depth = arg.slice(at + 1) || (args[++index] ?? '')
          break
        }
        if (!Object.hasOwn(SHORT, letter)) return undefined
        SHORT[letter](reading)
      }
    }
    if (depth === undefined) continue
    if (!DIGITS.test(depth)) return undefined
    reading.maxDepth = Number(depth)
  }
  const { summarize, ...options } = reading
  return { options: summarize ? { ...options, maxDepth: 0 } : options, operands }
}

/**
 * `after` is undefined without a sign but empty for `--all=`, which is how the caller can turn
 * down a value on an option that takes none.
 */
function splitAt(text: string, sign: string): [before: string, after: string | undefined] {
  const at = text.indexOf(sign)
  return at < 0 ? [text, undefined] : [text.slice(0, at), text.slice(at + sign.length)]
}
