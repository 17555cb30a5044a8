import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { hasWorkspaceConfig } from '../base/workspace-config.ts'
import { outputFolderPath } from '../permissions/places/output-folder.ts'
import { toldFolders } from '../permissions/places/told-folders.ts'
import type { ViewRule } from './view-rule.ts'

// Every page shows the files beside it. What is in them it may read only where the files belong together, as in a site.

/** Folders where people keep things that have nothing to do with each other, whatever page lies there too. */
const gatheringPlaces = (home: string) => {
  const { earlier, now } = (hasWorkspaceConfig() && toldFolders(home)) || {}
  return [
    home,
    ...(['desktop', 'documents'] as const).flatMap((id) => [now?.[id] ?? [], earlier?.[id] ?? []].flat()),
    ...['Desktop', 'Documents'].map((name) => path.join(home, name)),
  ]
}

/** Whether pages in a folder may read the contents of files in it and below. Takes its real path, on a disk that has just answered. */
export function isSiteFolder(folder: string, { home, viewRule }: { home: string; viewRule: ViewRule }): boolean {
  // These are the workspace's folders and the chats'.
  const own = [...viewRule.viewable, ...(hasWorkspaceConfig() ? [outputFolderPath()] : [])]
  if (own.some((each) => isAtOrIn(each, folder))) return true
  const gathering = gatheringPlaces(home)
  const isSite = (at: string): boolean => {
    if (gathering.some((each) => isAtOrIn(at, each))) return false
    return existsSync(path.join(at, 'index.html')) || (path.dirname(at) !== at && isSite(path.dirname(at)))
  }
  return isSite(folder)
}

/** The marks that browsers and mail programs put on what they save. */
const MARKS = ['user.xdg.origin.url', 'com.apple.quarantine']

/** Whether a file carries the mark of a download. */
export async function isMarkedAsDownloaded(file: string): Promise<boolean> {
  if (process.platform === 'win32') return /^ZoneId=[34]/m.test(await readFile(`${file}:Zone.Identifier`, 'utf8').catch(() => ''))
  try {
    // The package finds its machine code beside itself, so it can't be part of the bundle.
    const { listAttributesSync } = createRequire(import.meta.url)('@napi-rs/xattr') as typeof import('@napi-rs/xattr')
    return listAttributesSync(file).some((name) => MARKS.includes(name))
  } catch {
    return false // The disk keeps no marks.
  }
}

/** The browser lets scripts read these in any case. Judge them by the real path: a link may give a letter the name of a script. */
const CODE = /\.(?:css|[cm]?js|jsx|woff2?|ttf|otf|eot|vtt|xslt?)$/i
export const isPageCode = (place: string): boolean => CODE.test(place)
