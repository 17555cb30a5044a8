import { existsSync, realpathSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn, wayBelow } from '@tesselwick/shared/host-path-within.ts'
import type { Layout } from '../../contracts.ts'
import { shellPath } from '../../paths/spelling.ts'
import { operandRefusal, walkBounds } from '../operands.ts'
import { optionLettersOf } from './denied-flags.ts'
import { escapeGlob, leftOutBelow, printedSpelling } from './left-out.ts'
import { operandsOf } from './past-closed-folders.ts'

// If no sandbox restricts ripgrep, its arguments have to: the paths in them are checked, and closed folders are excluded from every search.

type Bridged = { args: string[]; leftOut: string[] } | { error: string }

/** Removes the paths that the rules close, and returns what to tell the agent about each. */
export function withoutClosedOperands(args: readonly string[], layout: Layout, hostCwd: string): Bridged {
  const refusalOf = (value: string) => {
    const hostPath = path.resolve(hostCwd, value)
    return existsSync(hostPath) ? operandRefusal(layout, shellPath(hostPath), { follow: true }) : undefined
  }
  if (args.some((arg) => arg === '--follow' || optionLettersOf(arg).includes('L')))
    return { error: 'rg: --follow is not available here: no sandbox holds the search to the folders that are open to you.' }
  const pattern = patternWord(args)
  const kept: string[] = []
  const leftOut: string[] = []
  const end = args.indexOf('--')
  let hasPath = false
  for (const [index, arg] of args.entries()) {
    const isOption = arg.startsWith('-') && (end < 0 || index <= end)
    const value = isOption ? valueOf(arg) : arg
    const refusal = value && index !== pattern ? refusalOf(value) : undefined
    if (refusal === undefined) {
      kept.push(arg)
      hasPath ||= !isOption && index !== pattern && existsSync(path.resolve(hostCwd, arg))
    }
    // This is the value of an option. Removing it would change the search.
    else if (isOption || takesNext(args[index - 1])) return { error: `rg: ${value}: Permission denied\n${refusal}` }
    else leftOut.push(`rg: ${arg}: Permission denied\n${refusal}`)
  }
  // Without any path left, ripgrep would search the working folder instead.
  return leftOut.length > 0 && !hasPath ? { error: leftOut.join('\n') } : { args: kept, leftOut }
}

/** Options that read a file. */
const takesNext = (arg: string | undefined) =>
  arg === '--file' || arg === '--ignore-file' || (arg !== undefined && optionLettersOf(arg).at(-1) === 'f' && arg.endsWith('f'))

function valueOf(arg: string): string | undefined {
  if (arg.startsWith('--')) return /^--(?:file|ignore-file)=(.*)$/s.exec(arg)?.[1]
  const letters = optionLettersOf(arg)
  return letters.at(-1) === 'f' ? arg.slice(1 + letters.length) : undefined
}

/** The position of the search text; -1 if an option gives it. */
function patternWord(args: readonly string[]): number {
  const isGiven = args.some(
    (arg) => /^--(?:file|files|regexp|type-list)(?:=|$)/.test(arg) || ['e', 'f'].includes(optionLettersOf(arg).at(-1) ?? ''),
  )
  return isGiven ? -1 : args.findIndex((arg, index) => !arg.startsWith('-') || args[index - 1] === '--')
}

/** Adds patterns that exclude closed folders from the search. */
export function withClosedDataLeftOut(args: readonly string[], layout: Layout, hostCwd: string): { args: string[] } | { error: string } {
  const { closed, open, unmentioned } = walkBounds(layout)
  const pattern = patternWord(args)
  const named = operandsOf(args.filter((_arg, index) => index !== pattern)).filter((word) => existsSync(path.resolve(hostCwd, word)))
  const patterns = new Set<string>()
  for (const operand of named.length > 0 ? named : ['.']) {
    const walk = realpathSync.native(path.resolve(hostCwd, operand))
    const inWalk = [...closed, ...unmentioned].filter((folder) => folder !== walk && isAtOrIn(walk, folder))
    if (inWalk.length === 0) continue
    const spelled = printedSpelling(operand)
    if (spelled === undefined) return { error: `rg: ${operand}: write this path without "." in it and without doubled slashes.` }
    const prefix = prefixOf(spelled, hostCwd)
    for (const folder of inWalk) {
      const below = path.relative(walk, folder).replaceAll(path.sep, '/')
      for (const left of leftOutBelow(folder, open))
        patterns.add(`!/${escapeGlob(prefix + below)}${left === '' ? '' : `/${left}`}`.replace(/\/$/, ''))
    }
  }
  // Put these after all other patterns, because the last match decides.
  const end = args.indexOf('--')
  const before = end < 0 ? args : args.slice(0, end)
  return { args: [...before, ...[...patterns].flatMap((each) => ['--iglob', each]), ...(end < 0 ? [] : args.slice(end))] }
}

/** ripgrep removes the working folder from paths before matching, but only if they start with exactly that text. */
function prefixOf(spelled: string, hostCwd: string): string {
  const shown = wayBelow(hostCwd.replaceAll(path.sep, '/'), spelled, '/') ?? spelled
  return shown === '' || shown.endsWith('/') ? shown : `${shown}/`
}
