import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import { entriesNow } from '../../../permissions/places/host-paths.ts'

/** Names without special characters, which stand for themselves in a pattern and within brackets. */
const PLAIN_NAME = /^[A-Za-z\d_.-]+$/

/**
 * Patterns, relative to a closed folder, that match everything in it except the ways to open paths inside. The empty pattern stands for the
 * folder itself.
 */
export function leftOutBelow(folder: string, open: readonly string[]): string[] {
  const inside = open.flatMap((place) => hostPathWithin(folder, place) ?? [])
  if (inside.length === 0) return ['']
  if (inside.includes('/')) return []
  const kept = new Set(inside.map((below) => below.split('/')[1]))
  const [only = ''] = kept
  const others = kept.size === 1 && PLAIN_NAME.test(only) ? everyNameBut(only) : namesBut(folder, kept)
  const deeper = [...kept].flatMap((name) => leftOutBelow(path.join(folder, name), open).map((pattern) => `${escapeGlob(name)}/${pattern}`))
  return [...others, ...deeper]
}

/**
 * Two patterns for each letter of the kept name: names that differ from there on, and names that end there or continue after the last
 * letter. This avoids reading the folder, which may hold thousands of chats.
 */
function everyNameBut(kept: string): string[] {
  return Array.from(kept).flatMap((letter, index) => [
    `${kept.slice(0, index)}[!${letter}]*`,
    index < kept.length - 1 ? kept.slice(0, index + 1) : `${kept}?*`,
  ])
}

function namesBut(folder: string, kept: ReadonlySet<string>): string[] {
  // If the folder can't be listed, neither can ripgrep.
  return entriesNow(folder).flatMap(({ name }) => (kept.has(name) ? [] : [escapeGlob(name)]))
}

export const escapeGlob = (text: string): string => text.replace(/[\\*?[\]{}!]/g, '\\$&')

/** What ripgrep puts before the paths that it finds under an argument; undefined if its patterns wouldn't match the argument as written. */
export function printedSpelling(arg: string, platform: NodeJS.Platform = process.platform): string | undefined {
  const slashed = platform === 'win32' ? arg.replaceAll('\\', '/') : arg
  if (slashed === '.' || slashed === './') return ''
  if (slashed === '/') return '/'
  const bare = slashed.startsWith('./') ? slashed.slice(2) : slashed
  const spelled = bare.length > 1 && bare.endsWith('/') ? bare.slice(0, -1) : bare
  const names = spelled.split('/')
  const isLiteral = names.every((name, index) => name !== '.' && (name !== '' || (index === 0 && names.length > 1)))
  return isLiteral ? spelled : undefined
}
