import { normalized } from './normalized-path.ts'
import type { OperatingSystem } from './os-conventions.ts'

/** What the app keeps for the person in the folders at the top of a workspace, by their names. */
export const KEY_FOLDER_WORDS = { Memory: 'memories', Projects: 'projects', Skills: 'skills' } as const

export type KeyFolderName = keyof typeof KEY_FOLDER_WORDS
export const KEY_FOLDER_NAMES = Object.keys(KEY_FOLDER_WORDS) as KeyFolderName[]

/** Holds a workspace's records. */
const PRIVATE_NAME = '.tesselwick'

/** One of the app's own folders: the workspace, a folder around it, its records, or where it keeps one kind of things. */
export type TesselwickFolder = { kind: 'workspace' | 'around' | 'private' } | { kind: 'key'; name: KeyFolderName }
type WorkspaceFacts = { os: OperatingSystem; workspace: string }

/** By spelling alone; whoever can follow links gives the path as it is reached. */
export function tesselwickFolderOf(path: string, { os, workspace }: WorkspaceFacts): TesselwickFolder | undefined {
  const separator = os === 'windows' ? '\\' : '/'
  const [at, top] = [normalized(path, os), normalized(workspace, os)]
  const inside = (folder: string) => (folder.endsWith(separator) ? folder : folder + separator)
  if (at === top) return { kind: 'workspace' }
  if (top.startsWith(inside(at))) return { kind: 'around' }
  const name = at.startsWith(inside(top)) ? at.slice(inside(top).length) : ''
  if (!name || name.includes(separator)) return undefined
  const isNamed = (one: string) => inside(top) + name === normalized(inside(top) + one, os)
  if (isNamed(PRIVATE_NAME)) return { kind: 'private' }
  const key = KEY_FOLDER_NAMES.find(isNamed)
  return key && { kind: 'key', name: key }
}
