import type { FileHandle } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { hostPathWithin, isAtOrIn, isBelow } from '@tesselwick/shared/host-path-within.ts'
import { holdFolder, holdFolderNow, type HeldFolder } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { TEMP_NAMES } from '@tesselwick/workspace/lib/files/open-places.ts'
import { codeOf, openToRead, whereIsOpen } from '@tesselwick/workspace/lib/files/own-file.ts'
import { runProgram } from '../base/run-program.ts'
import { homeFolders } from '../permissions/places/home-folders.ts'
import { seenFrom, THIS_SYSTEM } from '../permissions/places/host-paths.ts'
import { knownFolders } from '../permissions/places/known-folders.ts'
import { appFolderParents, passwordPlaces, signInPlaces } from '../permissions/places/closed-to-agents.ts'
import type { Disk } from './disk/disk.ts'
import { isMarkedAsDownloaded, isSiteFolder } from './page-contents.ts'
import { isRefusedByName, type ViewRule } from './view-rule.ts'

// What a page on this computer may load: files in its own folder and below. Pages may come from strangers, too. So hidden folders and the
// person's keys and passwords stay closed, even to a page in the home folder, and most pages can show files without reading them.

export type LocalPageServices = {
  disk: Disk
  /** Which files are the app's own data. */
  viewRule: () => ViewRule
  /** Folders where browsers save unrelated files. A page in one of them can load only itself, and what was saved with it. */
  downloads?: () => Promise<readonly string[]>
  home?: string
}

/** A page with the folder that it was loaded from. Its files are opened in that very folder, whatever has been put in its place since. */
export type LocalPage = Disposable & {
  real: string
  /** Whether the page was reached through a link in another folder. */
  isElsewhere: boolean
  /** Whether its scripts may read what is in a file that it may load. Takes the file's real path. */
  reads: (place: string) => boolean
  /**
   * Opens the page itself or a file below its folder. Returns undefined for everything else, and for files whose access can't be judged.
   */
  open: (asked: string, mayRead?: (real: string) => boolean) => Promise<FileHandle | undefined>
  /** The page of a frame, which must lie below this page's folder. */
  frame: (asked: string) => LocalPage | undefined
}

/** Keeps hold of the folder of a page that is about to load. Returns undefined if there is no such file. */
export async function holdPage(page: string, services: LocalPageServices): Promise<LocalPage | undefined> {
  const { disk, downloads = theseDownloads } = services
  const dropped = await downloads()
  const places = await Promise.all([page, ...dropped].map((at) => disk.look('realPath', { at }).catch(() => undefined)))
  const [real, ...realDropped] = places
  if (real === undefined) return undefined
  const folder = await holdFolder(path.dirname(page))
  const isAlone = [...dropped, ...realDropped].some((each) => each !== undefined && (isAtOrIn(each, page) || isAtOrIn(each, folder.real)))
  const { home = os.homedir(), viewRule } = services
  const isReader = !isAlone && isSiteFolder(folder.real, { home, viewRule: viewRule() }) && !(await isMarkedAsDownloaded(real))
  return pageIn(folder, { isAlone, isReader, page, personal: personalPlaces(services.home), real }, services)
}

/** Real paths on this computer. */
type PersonalPlaces = {
  /** Keys, passwords and histories of typed commands. */
  secrets: readonly string[]
  /** Folders of apps' data, which some systems hide without a dot in their names. */
  hidden: readonly string[]
}

function personalPlaces(home?: string): PersonalPlaces {
  const found = homeFolders(home).map((each) => {
    const seen = seenFrom(each)
    const real = (places: string[]) => places.map((place) => THIS_SYSTEM.canonical(place, seen) ?? place)
    return {
      secrets: real([...signInPlaces(each, process.platform), ...passwordPlaces(each, process.platform)]),
      hidden: real(appFolderParents(each)),
    }
  })
  return { secrets: found.flatMap(({ secrets }) => secrets), hidden: found.flatMap(({ hidden }) => hidden) }
}

/** Whether a page in this folder may not load a file, wherever links in the folder lead. */
function isPersonal(place: string, folder: string, { hidden, secrets }: PersonalPlaces): boolean {
  const folders = hostPathWithin(folder, path.dirname(place))?.split('/') ?? []
  return (
    folders.some((name) => name.startsWith('.')) ||
    hidden.some((each) => isBelow(folder, each) && isAtOrIn(each, place)) ||
    secrets.some((each) => isAtOrIn(each, place))
  )
}

type Found = { page: string; real: string; isAlone: boolean; isReader: boolean; personal: PersonalPlaces }

function pageIn(folder: HeldFolder, { isAlone, isReader, page, personal, real }: Found, services: LocalPageServices): LocalPage {
  const { disk, viewRule } = services
  const below = (asked: string) => hostPathWithin(path.dirname(page), asked)?.slice(1)
  /** Browsers save a page's pictures and styles in a folder beside it. */
  const own = `${path.parse(page).name}_files`
  const reach = isAlone ? own : '.'
  const isInReach = (name: string) => !isAlone || name.startsWith(`${reach}/`)
  return {
    real,
    isElsewhere: path.dirname(real) !== folder.real,
    reads: (place) => isReader || place === real || isBelow(path.join(folder.now(), own), place),
    async open(asked, mayRead = () => true) {
      const rule = viewRule()
      const requested = asWritten(asked, page, rule)
      const isPage = requested === page
      const name = below(requested)
      if (!name || (!isPage && !isInReach(name)) || isRefusedByName(requested, rule)) return undefined
      try {
        if (!isPage) await whenItAnswers(disk, requested)
        const file = await openToRead(folder.at(name))
        const place = whereIsOpen(file.fd, requested)
        const isOwn = isPage ? place === real : isBelow(path.join(folder.now(), reach), place) && !isPersonal(place, folder.now(), personal)
        if (isOwn && !isRefusedByName(place, rule) && mayRead(place)) return file
        await file.close()
      } catch {
        // The file is missing or can't be read.
      }
      return undefined
    },
    frame(asked) {
      const name = below(asked)
      if (!name || !isInReach(name)) return undefined
      try {
        const held = holdFolderNow(folder.at(path.dirname(name)))
        const place = path.join(held.real, path.basename(name))
        if (isAtOrIn(path.join(folder.now(), reach), held.real))
          return pageIn(held, { isAlone: false, isReader, page: asked, personal, real: place }, services)
        held[Symbol.dispose]()
      } catch {
        // The folder is gone.
      }
      return undefined
    },
    [Symbol.dispose]: () => folder[Symbol.dispose](),
  }
}

/** Waits in another process until a sleeping disk has woken up. Rejects if the disk is gone. */
async function whenItAnswers(disk: Disk, at: string) {
  await disk.look('realPath', { at }).catch((error: unknown) => {
    if (codeOf(error) === 'ETIMEDOUT') throw error
  })
}

/** In a chat's temporary folder, a page names files in the way of the agent that wrote it. */
export function asWritten(asked: string, page: string, { temps = [] }: ViewRule): string {
  const own = temps.flatMap((folder) => {
    const [, chat] = hostPathWithin(folder, page)?.split('/') ?? []
    return chat ? [path.join(folder, chat)] : []
  })[0]
  const name = TEMP_NAMES.find((each) => isAtOrIn(each, asked))
  return own === undefined || !name || isAtOrIn(own, asked) ? asked : path.join(own, path.relative(name, asked))
}

/** Whether a page may load only itself, because it is in a folder of downloads. */
export async function isDroppedPage(
  page: string,
  { disk, downloads = theseDownloads }: Pick<LocalPageServices, 'disk' | 'downloads'>,
): Promise<boolean> {
  const dropped = await downloads()
  const places = [path.dirname(page), ...dropped]
  const [folder, ...real] = await Promise.all(places.map((at) => disk.look('realPath', { at }).catch(() => at)))
  return dropped.some((each) => isAtOrIn(each, page)) || real.some((each) => isAtOrIn(each, folder))
}

let found: Promise<readonly string[]> | undefined
function theseDownloads(): Promise<readonly string[]> {
  const home = os.homedir()
  found ??= knownFolders({ environment: process.env, home, platform: process.platform, run: runProgram }).then((known) => [
    path.join(home, 'Downloads'),
    ...(known?.downloads ? [known.downloads] : []),
  ])
  return found
}
