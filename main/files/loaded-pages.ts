import type { Stats } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import type { GuestRequest } from '@tesselwick/desktop/types/partitions.ts'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { whereIsOpen } from '@tesselwick/workspace/lib/files/own-file.ts'
import { fileVersionOf } from '../../src/shared/app-files.ts'
import type { BrowserTargetId } from '../../src/shared/browser/targets.ts'
import { pageRules, type ChatReach } from '../guests/page-rules.ts'
import { guests } from '../guests/registry.ts'
import type { Disk } from './disk/disk.ts'
import { agentsPage, type AgentsPage } from './agents-pages.ts'
import { holdPage, type LocalPage, type LocalPageServices } from './local-pages.ts'
import { isPageCode } from './page-contents.ts'

// The local pages shown in the built-in browser, and their frames. Each is kept with its folder and with the access rules that apply to it.

type Loaded = {
  address: string
  page: LocalPage
  /** The guest's top page that contains this one, or the page itself. */
  main: {
    id: string
    real: string
    /** The versions of all other files that it has loaded. */
    files: Map<string, string>
    /** Some of its scripts or frames can be written by agents, even if the page can't. */
    agentsCode?: AgentsPage
  }
  /** The access rules under which it was loaded. */
  bound: ChatReach | undefined
  /** The rules that applied to its tab before. An agent that came since has new ones. */
  before: ChatReach | undefined
}

const LOOK_INTERVAL_MS = 1000

const byGuest = new Map<string, Map<string, Loaded>>()

type Asking = Pick<GuestRequest, 'address' | 'guest' | 'document' | 'documentId' | 'pageId'>

const versionOfOpen = ({ ctimeMs, mtimeMs, size }: Stats) => fileVersionOf({ changedAt: ctimeMs, modifiedAt: mtimeMs, size })
const withoutHash = (address = '') => address.replace(/#.*/s, '')
/** Some callers know only the address of a page. */
const idOfAsking = ({ document, documentId, guest }: Asking) =>
  documentId ?? Array.from(byGuest.get(guest.targetId) ?? []).findLast(([, { address }]) => address === withoutHash(document))?.[0] ?? ''
const idOfAsked = ({ address, pageId }: Asking) => pageId ?? withoutHash(address)
const tabOf = ({ guest }: Asking) => guests.get(guest.targetId)?.entry.targetId ?? ''

function pagesOf({ guest }: Asking): Map<string, Loaded> {
  const known = byGuest.get(guest.targetId)
  if (known) return known
  const pages = new Map<string, Loaded>()
  byGuest.set(guest.targetId, pages)
  guest.on('gone', () => {
    byGuest.delete(guest.targetId)
    for (const { page } of pages.values()) page[Symbol.dispose]()
  })
  return pages
}

/**
 * The access rules that apply to a page. An agent that may not read the page's file can do nothing in it, so such a page stays the
 * person's.
 */
function ruleOn({ before, bound, main }: Loaded, tab: string): ChatReach | undefined {
  const { mayRead } = pageRules.of(tab)
  return bound ?? (mayRead && mayRead !== before && mayRead(main.real) ? mayRead : undefined)
}

function shownIn(guest: GuestRequest['guest']): Loaded | undefined {
  return byGuest.get(guest.targetId)?.get(idOfAsking({ address: '', guest, document: guests.documentOf(guest.targetId) }))
}

/** The access rules that apply to what a guest shows now. */
export function ruleOfShown(guest: GuestRequest['guest']): ChatReach | undefined {
  const page = shownIn(guest)
  const tab = tabOf({ address: '', guest })
  return page ? ruleOn(page, tab) : pageRules.inForce(tab)
}

/** What has changed since a page loaded it. `version` is another one after each change. */
type NewerFiles = { modifiedAt: number; version: string }

/**
 * Tells when files change that the page of a tab has loaded, such as its styles and pictures. Null as long as the page shows them as they
 * are. The page's own file isn't included.
 */
export async function* newerThanPage(tab: BrowserTargetId, disk: Disk, signal: AbortSignal): AsyncGenerator<NewerFiles | null, void, void> {
  while (!signal.aborted) {
    const guest = guests.contentsOf(tab)
    let newest = 0
    const changed: string[] = []
    for (const [at, loaded] of (guest && shownIn(guest)?.main.files) ?? []) {
      // A missing file may be about to be replaced.
      const found = await disk.look('regularFile', { at }).catch(() => null)
      const version = found && fileVersionOf(found)
      if (!version || version === loaded) continue
      newest = Math.max(newest, found.modifiedAt)
      changed.push(`${at} ${version}`)
    }
    yield changed.length ? { modifiedAt: newest, version: changed.join('\n') } : null
    await pause(LOOK_INTERVAL_MS, undefined, { signal }).catch(() => {}) // Nobody listens any more.
  }
}

/** `page` is undefined if there is no such file. `mayRead` holds the access rules that apply, if any. */
type LoadedPage = { page: LocalPage | undefined; mayRead: ChatReach | undefined }

/** Keeps the page that a guest is about to show, with its folder. The page before it is kept until the new one shows. */
export async function loadPage(request: Asking, services: LocalPageServices): Promise<LoadedPage> {
  const file = hostPathOfFileUrl(request.address)
  const page = file === undefined ? undefined : await holdPage(file, services)
  const tab = tabOf(request)
  const pages = pagesOf(request)
  const from = pages.get(idOfAsking(request))
  const { isWorkedIn, mayRead } = pageRules.of(tab)
  const bound = pageRules.isLedTo(tab, request.address) ? undefined : from ? ruleOn(from, tab) : pageRules.inForce(tab)
  const id = idOfAsked(request)
  for (const [each, { main, page: old }] of pages) {
    if (main.id === from?.main.id && each !== id) continue
    pages.delete(each)
    old[Symbol.dispose]()
  }
  if (page) {
    const main = { id, real: page.real, files: new Map<string, string>() }
    pages.set(id, { address: withoutHash(request.address), before: isWorkedIn ? undefined : mayRead, bound, main, page })
  }
  return { page, mayRead: bound }
}

/** `isReadable` says whether the page's scripts may read the content. Otherwise the browser may only show it. */
type FileForPage = { file: FileHandle; isReadable: boolean; place: string }

/** Opens a file that a local page asks for. If it is the page of a frame, its folder is kept as well. */
export async function openForPage(request: Asking & Pick<GuestRequest, 'kind'>, asked: string): Promise<FileForPage | undefined> {
  const pages = pagesOf(request)
  const from = pages.get(idOfAsking(request))
  if (!from) return undefined
  const { main, page } = from
  const rule = ruleOn(from, tabOf(request))
  const isOwn = (place: string) => place === page.real
  // A frame's scripts can work in the page around it.
  const limits = [...new Set([main.real, page.real])].flatMap((code) => agentsPage(code) ?? [])
  const mayShow = (place: string) => isOwn(place) || limits.every((limit) => limit.mayShow(place))
  const file = await page.open(asked, (place) => (rule?.(place) ?? true) && mayShow(place))
  if (!file) return undefined
  const place = whereIsOpen(file.fd, asked)
  main.files.set(place, versionOfOpen(await file.stat()))
  const isReadable =
    isOwn(place) || (page.reads(place) && limits.every((limit) => limit.mayRead(place)) && !main.agentsCode?.isClosed(place))
  const code = isPageCode(place) || (isReadable && request.kind === 'subFrame') ? agentsPage(place) : undefined
  if (code) main.agentsCode = code
  const frame = request.kind === 'subFrame' ? page.frame(asked) : undefined
  if (frame) {
    const id = idOfAsked(request)
    pages.get(id)?.page[Symbol.dispose]()
    pages.set(id, { ...from, address: withoutHash(request.address), page: frame })
  }
  return { file, isReadable, place }
}
