import { classifyDarwinPs, classifyLinuxPs } from './ps.ts'
import { classifyDarwinTop, classifyLinuxTop } from './top.ts'
import { notAvailable, quoted, type Verdict, verdictOf, withoutValue } from './verdict.ts'

export type ProcessLister = 'ps' | 'tasklist' | 'top'

const READERS: Partial<Record<NodeJS.Platform, Partial<Record<ProcessLister, (args: readonly string[]) => string | undefined>>>> = {
  darwin: { ps: classifyDarwinPs, top: classifyDarwinTop },
  linux: { ps: classifyLinuxPs, top: classifyLinuxTop },
  win32: { tasklist: classifyTasklist },
}

/** Whether a call that lists the computer's processes may run outside the sandbox. */
export function classifyProcessList(name: ProcessLister, args: readonly string[], platform: NodeJS.Platform = process.platform): Verdict {
  const refusedPiece = READERS[platform]?.[name]
  return refusedPiece ? verdictOf(name, refusedPiece(args), platform) : notAvailable(name)
}

const OPTION = /^[/-][a-z?]+$/i

/** Leaves out options that ask another computer, with a name and password. `optional` means that the value can be omitted. */
const OPTIONS: ReadonlyMap<string, 'flag' | 'value' | 'optional'> = new Map([
  ['?', 'flag'],
  ['apps', 'flag'],
  ['fi', 'value'],
  ['fo', 'value'],
  ['m', 'optional'],
  ['nh', 'flag'],
  ['svc', 'flag'],
  ['v', 'flag'],
])
const FORMATS = new Set(['csv', 'list', 'table'])

/** What is refused in the arguments of `tasklist`; undefined if nothing is. */
function classifyTasklist(args: readonly string[]): string | undefined {
  for (let at = 0; at < args.length; at++) {
    const argument = args[at]
    const name = argument.slice(1).toLowerCase()
    const kind = OPTION.test(argument) ? OPTIONS.get(name) : undefined
    if (!kind) return quoted(argument)
    if (kind === 'flag') continue
    const next = args[at + 1] as string | undefined
    if (kind === 'optional' && (next === undefined || OPTION.test(next))) continue
    if (next === undefined) return withoutValue(argument)
    if (name === 'fo' && !FORMATS.has(next.toLowerCase())) return `the format ${quoted(next)}`
    at++
  }
  return undefined
}
