import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { folderHref } from '../../../src/shared/screen-routes.ts'
import type { ShowRequest } from '../../../src/shared/window-requests.ts'
import { runProgram } from '../../base/run-program.ts'
import { thisDisk } from '../../files/disk/disk.ts'
import { isDroppedPage } from '../../files/local-pages.ts'
import { hostPathOfUrlPath, isRefusedFile } from '../../files/view-rule.ts'
import { appViewRule } from '../app-view-rule.ts'
import { askOfFile } from './ask-of-file.ts'

/** Files that can run scripts when they are shown. */
const PAGE = /\.(?:x?html?|xht|mhtml?|svgz?|xml)$/i
const MARK_TIMEOUT_MS = 2000
/** No system accepts longer paths, and following every folder in one would block the app. */
const MAX_PATH_LENGTH = 4096

export type PathChecks = {
  home: string
  /** Returns nothing for a path that doesn't clearly belong to this computer. */
  hostPathOf: (urlPath: string) => string | undefined
  isRefused: (hostPath: string) => boolean
  isDownloaded: (hostPath: string) => Promise<boolean>
}

const pathChecks = (): PathChecks => ({
  home: homedir(),
  hostPathOf: (urlPath) => hostPathOfUrlPath(urlPath, appViewRule()),
  isRefused: (hostPath) => isRefusedFile(hostPath, appViewRule()),
  isDownloaded: isFromInternet,
})

/**
 * Returns what the window should do with a path from a link. Nothing that could run is opened unless the person clicks on it themselves.
 */
export async function askOfPath(given: string, checks: PathChecks = pathChecks()): Promise<ShowRequest | undefined> {
  const { home, hostPathOf, isRefused, isDownloaded } = checks
  if (given.length > MAX_PATH_LENGTH) return undefined
  const isFromHome = given === '~' || given.startsWith('~/')
  const hostPath = hostPathOf(isFromHome ? urlPathOf(home) + given.slice(1) : given)
  if (hostPath === undefined || (process.platform === 'win32' && !/^[a-z]:\\/i.test(hostPath))) return undefined

  const ask = await askOfFile(hostPath)
  // What this account can't reach is refused too, but the person hears why.
  if (ask.type !== 'fileNotOpened' && isRefused(hostPath)) return undefined
  if (ask.type !== 'openFile' || !PAGE.test(hostPath) || !(await isDownloaded(hostPath))) return ask
  return { type: 'openScreen', href: folderHref(path.dirname(hostPath), path.basename(hostPath)) }
}

const urlPathOf = (hostPath: string) => (process.platform === 'win32' ? `/${hostPath.replaceAll('\\', '/')}` : hostPath)

/** Whether a page came from the internet, as far as its browser or mail program marked it, or its place tells. */
async function isFromInternet(hostPath: string): Promise<boolean> {
  const isMarked = async (program: string, args: string[]) => (await runProgram(program, args, { timeoutMs: MARK_TIMEOUT_MS })).code === 0
  if (process.platform === 'darwin') return isMarked('/usr/bin/xattr', ['-p', 'com.apple.quarantine', hostPath])
  if (process.platform === 'win32') return /^ZoneId=[34]/m.test(await readFile(`${hostPath}:Zone.Identifier`, 'utf8').catch(() => ''))
  // Many programs on Linux set no mark, and the tool that reads it may be missing.
  const real = await thisDisk.look('realPath', { at: hostPath }).catch(() => hostPath)
  const areDropped = await Promise.all([hostPath, real].map((page) => isDroppedPage(page, { disk: thisDisk })))
  return areDropped.includes(true) || isMarked('getfattr', ['-n', 'user.xdg.origin.url', '--', hostPath])
}
