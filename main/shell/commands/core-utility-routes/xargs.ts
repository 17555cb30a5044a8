type XargsLine = {
  /** It would run its commands side by side. */
  parallel: boolean
  command?: string
  commandAt?: number
}

const LONG_WITH_VALUE = new Set(['--arg-file', '--delimiter', '--max-args', '--max-chars', '--process-slot-var'])

/** Reads an `xargs` line up to the program that it starts. */
export function scanXargs(args: readonly string[]): XargsLine {
  for (let at = 0; at < args.length; at++) {
    const argument = args[at]
    if (argument === '--') return commandIn(args, at + 1)
    if (!/^-./s.test(argument)) return commandIn(args, at)
    if (/^--max-procs(?:=|$)/.test(argument)) return { parallel: true }
    if (argument.startsWith('--')) {
      if (LONG_WITH_VALUE.has(argument)) at++
      continue
    }
    // The first letter that may have a value ends the cluster.
    const [, letter, rest] = /^-[^PadEILnseil]*(.)(.*)$/s.exec(argument) ?? []
    if (letter === 'P') return { parallel: true }
    if (letter && 'adEILns'.includes(letter) && !rest) at++
  }
  return { parallel: false }
}

const commandIn = (args: readonly string[], at: number): XargsLine =>
  at < args.length ? { parallel: false, command: args[at], commandAt: at } : { parallel: false }
