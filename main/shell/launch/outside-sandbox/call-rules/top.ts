import { optionTable } from './letter-cluster.ts'
import { quoted, withoutValue } from './verdict.ts'

// Outside the sandbox, `top` has to end by itself, after a given number of updates.

const INTERACTIVE = 'interactive mode'
const endsByItself = (looks: string | undefined) => /^[1-9]\d*$/.test(looks ?? '')

const DARWIN_LETTERS = optionTable('adeFfhkRrSuX', 'cilnoOsU')
const DARWIN_WORDS = new Set(['-ncols', '-pid', '-stats', '-user'])

/** What is refused in the arguments of macOS's `top`; undefined if nothing is. */
export function classifyDarwinTop(args: readonly string[]): string | undefined {
  let samples: string | undefined
  for (let at = 0; at < args.length; at++) {
    const argument = args[at]
    const next = args[at + 1] as string | undefined
    if (DARWIN_WORDS.has(argument)) {
      if (next === undefined) return withoutValue(argument)
      at++
      continue
    }
    const letter = argument.charAt(1)
    const kind = argument.startsWith('-') ? DARWIN_LETTERS.get(letter) : undefined
    const joined = argument.slice(2)
    if (!kind || (kind === 'flag' && joined)) return quoted(argument)
    if (kind === 'flag') continue
    const value = joined || next
    if (value === undefined) return withoutValue(argument)
    if (!joined) at++
    if (letter === 'l') samples = value
  }
  return endsByItself(samples) ? undefined : INTERACTIVE
}

const LINUX_LETTERS = optionTable('1bcHiSs', 'dEenopuUw')

/**
 * Strict, because some versions continue to read letters after a value. Also, sorting by environment is refused: by starting processes of
 * one's own, one could find out the environment of the others from their order.
 */
const LINUX_VALUES: Readonly<Record<string, RegExp>> = {
  d: /^\d*\.?\d+$/,
  E: /^[kmgtpe]$/,
  e: /^[kmgtp]$/,
  o: /^[+-]?(?:%CPU|%MEM|COMMAND|DATA|GID|GROUP|NI|nTH|PGRP|PID|PPID|PR|RES|S|SHR|SID|SWAP|TIME\+?|TTY|UID|USED|USER|VIRT)$/i,
  p: /^\d+(?:,\d+)*$/,
  U: /^!?[A-Za-z\d_][\w.-]*$/,
  u: /^!?[A-Za-z\d_][\w.-]*$/,
  w: /^\d*$/,
}

/** What is refused in the arguments of Linux's `top`; undefined if nothing is. */
export function classifyLinuxTop(args: readonly string[]): string | undefined {
  let isBatch = false
  let isEnding = false
  for (let at = 0; at < args.length; at++) {
    const argument = args[at]
    if (!/^-[^-]/.test(argument)) return quoted(argument)
    for (let position = 1; position < argument.length; position++) {
      const letter = argument.charAt(position)
      const kind = LINUX_LETTERS.get(letter)
      if (!kind) return quoted(`-${letter}`)
      if (letter === 'b') isBatch = true
      if (kind === 'flag') continue
      const joined = argument.slice(position + 1)
      const next = args[at + 1] as string | undefined
      const takesNext = !joined && (letter === 'w' ? /^\d+$/.test(next ?? '') : next !== undefined)
      if (!joined && !takesNext && letter !== 'w') return withoutValue(`-${letter}`)
      const value = joined || (takesNext && next) || ''
      if (letter === 'n') {
        if (!endsByItself(value)) return INTERACTIVE
        isEnding = true
      } else if (!LINUX_VALUES[letter].test(value)) return quoted(`-${letter} ${value}`)
      if (takesNext) at++
      break
    }
  }
  return isBatch && isEnding ? undefined : INTERACTIVE
}
