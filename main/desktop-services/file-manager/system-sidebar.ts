import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { z } from 'zod'

export type SidebarSystem = { platform: NodeJS.Platform; home: string; run: RunProgram }

const READ_TIMEOUT_MS = 30_000

/** The paths pinned to the sidebar of the system's file manager, in order. Some may not be folders. */
export async function systemSidebarFolders({ home, platform, run }: SidebarSystem): Promise<string[]> {
  switch (platform) {
    case 'darwin':
      return printedPaths(await run('/usr/bin/osascript', ['-l', 'JavaScript', '-e', FINDER_FAVORITES_SCRIPT], HOW))
    case 'win32':
      return printedPaths(await run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', QUICK_ACCESS_SCRIPT], HOW)).filter(
        path.win32.isAbsolute,
      )
    case 'linux': {
      const gtk = gtkBookmarkFolders(await textOf(path.join(home, '.config/gtk-3.0/bookmarks')))
      return gtk.length ? gtk : kdePlaceFolders(await textOf(path.join(home, '.local/share/user-places.xbel')))
    }
    default:
      return []
  }
}
const HOW = { inBackground: true, timeoutMs: READ_TIMEOUT_MS }

const textOf = (file: string) => readFile(file, 'utf8').catch(() => '')

function printedPaths({ code, stderr, stdout }: Awaited<ReturnType<RunProgram>>): string[] {
  if (code !== 0) throw new Error(stderr.trim() || `It ended with ${code}`)
  return z.array(z.string()).parse(JSON.parse(stdout))
}

const paths = (addresses: readonly string[]) => Array.from(new Set(addresses.flatMap((address) => hostPathOfFileUrl(address) ?? [])))

/** Parses the file that most Linux file managers share: one address per line, with an optional label. */
const gtkBookmarkFolders = (text: string): string[] => paths(text.split(/\r?\n/).map((line) => line.split(' ', 1)[0]))

/** Parses KDE's own file, without the places that KDE adds by itself. */
function kdePlaceFolders(text: string): string[] {
  const bookmarks = text.split('<bookmark ').slice(1)
  const own = bookmarks.filter((bookmark) => !/<(?:isSystemItem|IsHidden)>true</.test(bookmark))
  return paths(own.map((bookmark) => (/\bhref="([^"]*)"/.exec(bookmark)?.[1] ?? '').replaceAll('&amp;', '&')))
}

/** The Finder's list also contains things that aren't files: AirDrop, searches, other computers. */
const FINDER_FAVORITES_SCRIPT = `ObjC.import('CoreServices')
ObjC.bindFunction('LSSharedFileListCreate', ['id', ['id', 'id', 'id']])
ObjC.bindFunction('LSSharedFileListCopySnapshot', ['id', ['id', 'void *']])
ObjC.bindFunction('LSSharedFileListItemCopyResolvedURL', ['id', ['id', 'unsigned int', 'void *']])
function run() {
  const list = $.LSSharedFileListCreate($(), $('com.apple.LSSharedFileList.FavoriteItems'), $())
  const items = $.LSSharedFileListCopySnapshot(list, null)
  const askNobodyAndMountNothing = 3
  const urls = Array.from({ length: Number(items.count) }, (_, index) =>
    $.LSSharedFileListItemCopyResolvedURL(items.objectAtIndex(index), askNobodyAndMountNothing, null))
  return JSON.stringify(urls.filter((url) => !url.isNil() && url.isFileURL).map((url) => url.path.js))
}`

/** The shell folder with Quick Access also lists recently used folders. */
const QUICK_ACCESS_SCRIPT = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
$items = (New-Object -ComObject Shell.Application).Namespace('shell:::{679f85cb-0220-4080-b29b-5540cc05aab6}').Items()
$pinned = @($items | Where-Object { $_.IsFolder -and $_.ExtendedProperty('System.Home.IsPinned') } | ForEach-Object { $_.Path })
ConvertTo-Json -Compress -InputObject $pinned`
