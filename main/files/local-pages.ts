import os from 'node:os'
import path from 'node:path'
import { hostPathWithin, isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { TEMP_NAMES } from '@tesselwick/workspace/lib/files/open-places.ts'
import { runProgram } from '../base/run-program.ts'
import { thisDisk, type Disk } from './disk/disk.ts'
import { knownFolders } from './places/known-folders.ts'
import { isRefusedByName, type ViewRule } from './view-rule.ts'

// What a page that lies on this computer may load: its own folder and all below it, as from a server of that folder. Strangers
// write such pages too.

export type LocalPageServices = {
  disk: Disk
  /** Which files are the app's own data. */
  viewRule: () => ViewRule
  /** Where browsers drop what has nothing to do with each other: a page in there reaches only itself. */
  downloads?: () => Promise<readonly string[]>
}

/**
 * Where a file that a page may load really lies, by which it is to be read: its name may lead elsewhere a moment later. Nothing for all
 * others, and for what nothing can be said about.
 */
export async function sitsBesidePage(asked: string, page: string, services: LocalPageServices): Promise<string | undefined> {
  const { disk, downloads = theseDownloads, viewRule } = services
  const rule = viewRule()
  const folder = path.dirname(page)
  const requested = asWritten(asked, page, rule)
  const dropped = await downloads()
  const isDropped = (at: string) => dropped.some((each) => isAtOrIn(each, at))
  const isPage = requested === page
  if (isRefusedByName(requested, rule) || (!isPage && (isDropped(page) || !isIn(folder, requested)))) return undefined
  const [realFile, realFolder, ...realDropped] = await Promise.all(
    [requested, folder, ...dropped].map((at) => disk.look('realPath', { at }).catch(() => undefined)),
  )
  if (realFile === undefined || realFolder === undefined || isRefusedByName(realFile, rule)) return undefined
  const isBeside = isIn(realFolder, realFile) && !realDropped.some((each) => each !== undefined && isAtOrIn(each, realFolder))
  return isPage || isBeside ? realFile : undefined
}

/** In a chat's temporary folder, a page names files as the agent does that wrote it. */
export function asWritten(asked: string, page: string, { temps = [] }: ViewRule): string {
  const own = temps.flatMap((folder) => {
    const [, chat] = hostPathWithin(folder, page)?.split('/') ?? []
    return chat ? [path.join(folder, chat)] : []
  })[0]
  const name = TEMP_NAMES.find((each) => isAtOrIn(each, asked))
  return own === undefined || !name || isAtOrIn(own, asked) ? asked : path.join(own, path.relative(name, asked))
}

/** Whether a page reaches nothing but itself, as all do that lie where browsers drop things. */
export async function isDroppedPage(page: string, { disk, downloads = theseDownloads }: LocalPageServices): Promise<boolean> {
  const dropped = await downloads()
  const places = [path.dirname(page), ...dropped]
  const [folder, ...real] = await Promise.all(places.map((at) => disk.look('realPath', { at }).catch(() => at)))
  return dropped.some((each) => isAtOrIn(each, page)) || real.some((each) => isAtOrIn(each, folder))
}

const isIn = (folder: string, file: string) => folder !== file && isAtOrIn(folder, file)

let found: Promise<readonly string[]> | undefined
function theseDownloads(): Promise<readonly string[]> {
  const home = os.homedir()
  found ??= knownFolders({ disk: thisDisk, home, platform: process.platform, run: runProgram }).then(
    ({ downloads }) => [path.join(home, 'Downloads'), ...(downloads ? [downloads] : [])],
    () => [path.join(home, 'Downloads')],
  )
  return found
}
