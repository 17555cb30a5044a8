import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { forEachCommandName } from '../../../shell/commands/path-programs/command-names.ts'
import { hostPathOf } from '../../../shell/paths/spelling.ts'
import type { ParsedCommand } from '../shell-parser.ts'
import { wordText } from '../word-text.ts'
import { isTheWork } from './the-work.ts'

// Guesses which places a command's words refer to. A wrong guess costs one look at the disk.

/** The most places that are checked for each kind of guess. */
export const NAMED_PATHS_CHECKED = 50
const MAX_WORD_LENGTH = 512

/** Shell variables that hold folders, with their paths on this computer. */
type Variables = Readonly<Record<string, string>>

const QUOTED = /"([^"\n]*)"|'([^'\n]*)'|`([^`\n]*)`/g
const BARE = /[^\s"'`<>|;&()=,:*?[\]]+/g
/** Has a slash with something beside it, or ends like a file name. */
const LOOKS_LIKE_A_PATH = /\/[^\s/]|[^\s/]\/|^[^\s/][^/]*\.[A-Za-z\d]{1,8}$/
/** Punctuation that ends a sentence. A match starts only at the first sign of a run, so that long runs are scanned once. */
const CLOSING_SIGNS = /(?<![.!])[.!]+$/
const WEB_ADDRESS = /^(?:[a-z]+:)?\/\//
const LONE_VARIABLE = /(?<=^|[\s"'=])\$(?:\{(\w+)\}|(\w+))(?=$|[\s"';&|)])/g

/** A quoted text like this is a script, which may contain names itself. */
const IS_SCRIPT = /["'`]|\s[/~$]/

/** Returns every word of a text that looks like a path, quoted ones first, since these may contain spaces. */
export function pathsNamedIn(text: string): string[] {
  const quoted = Array.from(text.matchAll(QUOTED), ([, ...each]) => (each.find((word) => word !== undefined) ?? '').trim())
  const inScripts = quoted.filter((word) => IS_SCRIPT.test(word)).flatMap(pathsNamedIn)
  const bare = text.replace(QUOTED, ' ').match(BARE) ?? []
  const words = [
    ...quoted.filter((word) => word.length < MAX_WORD_LENGTH),
    ...inScripts,
    ...bare.map((word) => word.replace(CLOSING_SIGNS, '')),
  ]
  return [...new Set(words.filter((word) => LOOKS_LIKE_A_PATH.test(word) && !WEB_ADDRESS.test(word)))]
}

/** Returns the places that a word can refer to: one for each folder that it may be relative to. */
export function placesOf(
  word: string,
  { bases, home, meant, variables }: Omit<NamingFrom, 'work'> & { bases: readonly string[] },
): string[] {
  const named = word.replace(
    /^\$(?:\{(\w+)\}|(\w+))/,
    (variable, braced?: string, bare?: string) => variables[braced ?? bare ?? ''] ?? variable,
  )
  if (named === '' || named.startsWith('$')) return []
  if (named === '~' || named.startsWith('~/')) return [path.join(home, named.slice(1))]
  const hostPath = hostPathOf(named)
  const places = path.isAbsolute(hostPath) ? [path.resolve(hostPath)] : bases.map((base) => path.resolve(base, hostPath))
  return meant ? places.map(meant) : places
}

export type NamingFrom = {
  home: string
  variables: Variables
  work: string
  /** Resolves a place that the chat knows by another name. */
  meant?: ((place: string) => string) | undefined
}

/** Returns the folders that a command changes into, in order. */
export function foldersEntered({ script }: ParsedCommand, from: NamingFrom): string[] {
  const entered: string[] = []
  forEachCommandName(script, (name, { args }) => {
    if (name !== 'cd' && name !== 'pushd') return
    const word = args.map((arg) => wordText(arg)).find((text) => !text?.startsWith('-'))
    if (word !== undefined) entered.push(...placesOf(word, { ...from, bases: [from.work, ...entered].slice(-2) }))
  })
  return [...new Set(entered)].slice(0, NAMED_PATHS_CHECKED)
}

/** Returns the places that the command names in shared folders. A change there counts as its own only if it names the place. */
export function sharedPlacesNamed(command: string, from: NamingFrom & { entered: readonly string[]; shared: readonly string[] }): string[] {
  const { entered, shared, variables, work } = from
  const alone = Array.from(command.matchAll(LONE_VARIABLE), ([, braced, bare]) => variables[braced ?? bare ?? ''])
  const named = pathsNamedIn(command).flatMap((word) => placesOf(word, { ...from, bases: [work, ...entered] }))
  const places = [...entered, ...alone.filter((folder) => folder !== undefined), ...named]
    .map((place) => path.resolve(place))
    .filter((place) => !isAtOrIn(work, place) && shared.some((folder) => isAtOrIn(folder, place)) && isTheWork(place))
  const apart: string[] = []
  // Sorting puts a folder before its contents.
  for (const place of [...new Set(places)].toSorted()) {
    if (apart.length === NAMED_PATHS_CHECKED) break
    if (!apart.some((folder) => isAtOrIn(folder, place))) apart.push(place)
  }
  return apart
}
