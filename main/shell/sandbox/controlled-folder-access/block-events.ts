import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'

/** A write that Windows' protection blocked: the file or folder, and the program that tried to change it. */
export type Block = { path: string; program: string }

/** The log's names for the folders that are always protected, with their places in the home folder. */
const SHELL_FOLDERS: Readonly<Record<string, string>> = {
  desktop: 'Desktop',
  desktopdirectory: 'Desktop',
  documents: 'Documents',
  favorites: 'Favorites',
  music: 'Music',
  mymusic: 'Music',
  mypictures: 'Pictures',
  myvideo: 'Videos',
  personal: 'Documents',
  pictures: 'Pictures',
  videos: 'Videos',
}

type Places = { environment: Record<string, string | undefined>; home: string }

/** Converts a path from the log to a real one. */
export function expandEventPath(logged: string, { environment, home }: Places): string {
  const variables = new Map(Object.entries(environment).map(([name, value]) => [name.toLowerCase(), value]))
  const expanded = logged.replace(/%([^%]+)%/g, (whole, given: string) => {
    const name = given.toLowerCase()
    if (name === 'userprofile') return home
    return Object.hasOwn(SHELL_FOLDERS, name) ? path.win32.join(home, SHELL_FOLDERS[name]) : variables.get(name) || whole
  })
  return expanded.replace(/[\\/]+$/, '')
}

/** Parses the output of the log's reader, which starts with the newest. Returns the blocks oldest first. */
export function parseBlockEvents(xml: string, places: Places): Block[] {
  const blocks = [...xml.matchAll(/<Event[\s>].*?<\/Event>/gs)].flatMap(([event]) => {
    const data = new Map(
      [...event.matchAll(/<Data\s+Name\s*=\s*(["'])(.*?)\1\s*>(.*?)<\/Data>/gs)].map(([, , name, text]) => [name, unescaped(text).trim()]),
    )
    const [blocked, program] = [data.get('Path'), data.get('Process Name')]
    return blocked && program ? [{ path: expandEventPath(blocked, places), program }] : []
  })
  return blocks.toReversed()
}

const ENTITIES: Readonly<Record<string, string>> = { amp: '&', apos: "'", gt: '>', lt: '<', quot: '"' }

const unescaped = (text: string) =>
  text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|(amp|apos|gt|lt|quot));/gi, (whole, decimal?: string, hex?: string, name?: string) => {
    if (name !== undefined) return ENTITIES[name.toLowerCase()]
    const code = decimal === undefined ? Number.parseInt(hex ?? '', 16) : Number(decimal)
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole
  })

/** The protected folder as the person knows it: one of Windows' own, or else the folder around what was blocked. */
export function guardedFolder(blocked: string, { home }: Pick<Places, 'home'>): string {
  const shared = path.win32.join(path.win32.dirname(home), 'Public')
  const folders = [home, shared].flatMap((owner) => Object.values(SHELL_FOLDERS).map((name) => path.win32.join(owner, name)))
  return folders.find((folder) => isAtOrIn(folder, blocked, 'win32')) ?? path.win32.dirname(blocked)
}
