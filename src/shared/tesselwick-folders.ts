import { hostPathWithin, isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { PLATFORM_OF, type OperatingSystem } from './os-conventions.ts'

/** What the app stores for the person in each of the top folders of a workspace. */
export const KEY_FOLDER_WORDS = { Memory: 'memories', Projects: 'projects', Skills: 'skills' } as const

export type KeyFolderName = keyof typeof KEY_FOLDER_WORDS
export const KEY_FOLDER_NAMES = Object.keys(KEY_FOLDER_WORDS) as KeyFolderName[]

/** The folder with a workspace's records. The one in the home folder has the chats' work. */
const PRIVATE_NAME = '.tesselwick'

/** The folder for the work of all chats, in the home folder. */
export const chatWorkFolderIn = (home: string) => `${home}/${PRIVATE_NAME}/work`

/** One of the app's own folders: the workspace, a folder that contains it, its records, or the folder for one kind of content. */
export type TesselwickFolder = { kind: 'workspace' | 'around' | 'private' } | { kind: 'key'; name: KeyFolderName }
type WorkspaceFacts = { os: OperatingSystem; workspace: string }

/** Only looks at the text of the path. If you can resolve links, do so first. */
export function tesselwickFolderOf(path: string, { os, workspace }: WorkspaceFacts): TesselwickFolder | undefined {
  const platform = PLATFORM_OF[os]
  const below = hostPathWithin(workspace, path, platform)
  if (below === '/') return { kind: 'workspace' }
  if (isAtOrIn(path, workspace, platform)) return { kind: 'around' }
  if (below === null || below.includes('/', 1)) return undefined
  const isNamed = (name: string) => hostPathWithin(`${workspace}/${name}`, path, platform) === '/'
  if (isNamed(PRIVATE_NAME)) return { kind: 'private' }
  const key = KEY_FOLDER_NAMES.find(isNamed)
  return key && { kind: 'key', name: key }
}
