import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { replaceOwnFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { z } from 'zod'
import { entriesScript, type EntriesAsked } from '../../../page-editor/guest/entries.ts'
import type { BrowserTargetId } from '../../../src/shared/browser/targets.ts'
import type { BoundGuest } from '../../guests/guest-binders.ts'
import { pageEdits } from '../../guests/page-edits.ts'
import { guests } from '../../guests/registry.ts'
import { isAwaitedAt, withAddress, withNews, withNextPage, withPageGone, type TabEntries } from './tab-entries.ts'

/** For each page. A long book has about as many. */
const MOST_CHARS = 500_000
const KEPT_FOR_MS = 24 * 60 * 60 * 1000
/** How long a window may take to store that a tab was closed. */
const CLOSED_WITHIN_MS = 3000

const FieldsSchema = z.array(
  z.object({ label: z.string(), before: z.string(), value: z.string().optional(), markup: z.string().optional() }),
)
const NewsSchema = z.object({ fields: FieldsSchema, asksSignIn: z.boolean(), name: z.string().optional() })
const TabSchema = z.object({
  /** When something was last entered, in milliseconds since 1970. */
  at: z.number(),
  page: z.object({ address: z.string(), fields: FieldsSchema }).optional(),
  unsent: z
    .object({
      address: z.string(),
      text: z.string(),
      markup: z.string().optional(),
      signIn: z.object({ site: z.string(), name: z.string().optional() }),
    })
    .optional(),
})
const KeptSchema = z.object({ tabs: z.record(z.string(), TabSchema), names: z.record(z.string(), z.string()) })

type KeptEntriesServices = {
  /** Closed to agents. */
  file: () => string
  isOpenTab: (targetId: BrowserTargetId) => boolean
  /** Called when `offers` may return something else. */
  changed: () => void
  logger: Logger
}

/**
 * Keeps what the person has entered in a page and hasn't sent, for a day and as long as its tab is open. A page that is there again after it
 * ended gets it back by itself if it has the same fields. If somebody had to sign in first, they can only copy longer texts.
 */
export function createKeptEntries({ changed, file, isOpenTab, logger }: KeptEntriesServices) {
  const tabs = new Map<BrowserTargetId, TabEntries & { at: number }>()
  /** The last name with which somebody signed in, by site. Only to be compared, so it isn't readable. */
  const names = new Map<string, string>()
  const nameAt = (site: string) => names.get(site)
  let lastWrite: Promise<unknown> = Promise.resolve()

  function read() {
    // Earlier builds kept what was written in a folder. It may be private, and nobody reads it any more.
    void rm(file().replace(/\.json$/, ''), { recursive: true, force: true }).catch((error: unknown) =>
      logger.warn('old entries stay', error),
    )
    try {
      const kept = KeptSchema.parse(JSON.parse(readFileSync(file(), 'utf8')))
      for (const [site, name] of Object.entries(kept.names)) names.set(site, name)
      for (const [targetId, tab] of Object.entries(kept.tabs)) if (isOpenTab(targetId)) tabs.set(targetId, tab)
    } catch {
      // Nothing was entered yet.
    }
  }
  function store() {
    for (const [targetId, { at }] of tabs) if (Date.now() - at > KEPT_FOR_MS) tabs.delete(targetId)
    changed()
    // What was left is only of use while the app runs.
    const kept = { tabs: Object.fromEntries(tabs), names: Object.fromEntries(names) }
    const text = JSON.stringify(kept, (key, value: unknown) => (key === 'left' || key === 'behind' ? undefined : value))
    const write = async () => {
      await mkdir(path.dirname(file()), { recursive: true })
      await replaceOwnFile(file(), text, { like: { mode: 0o600 } })
    }
    lastWrite = lastWrite.then(write).catch((error: unknown) => logger.warn('what was entered in a page could not be kept', error))
  }
  function change(targetId: BrowserTargetId, next: (tab: TabEntries) => TabEntries, at = tabs.get(targetId)?.at ?? Date.now()) {
    const before = tabs.get(targetId)
    const tab = { ...next(before ?? {}), at }
    if (tab.page || tab.unsent || tab.left || tab.behind?.length) tabs.set(targetId, tab)
    else tabs.delete(targetId)
    if (!isDeepStrictEqual(before, tabs.get(targetId))) store()
  }
  function forget(targetId: BrowserTargetId) {
    if (tabs.delete(targetId)) store()
  }

  let script: ReturnType<Partition['guestScript']> | undefined
  function ask(targetId: BrowserTargetId, guest: Guest) {
    const tab = tabs.get(targetId)
    if (!tab || !isAwaitedAt(tab, guest.state().address)) return
    const asked: EntriesAsked = { fields: (tab.page?.gone && tab.page.fields) || [] }
    script?.send(guest, asked, { id: guest.targetId, isMain: true })
  }

  return {
    watchSession(session: Pick<Partition, 'guestScript'>): void {
      if (!script) read()
      script = session.guestScript({ source: entriesScript(MOST_CHARS) })
      script.onMessage(({ frame, guest, value }) => {
        const { targetId } = guests.get(guest.targetId)?.entry ?? {}
        const { data: news } = NewsSchema.safeParse(value)
        // The page editor keeps its own text.
        if (!news || !frame.isMain || targetId === undefined || pageEdits.of(guest)) return
        // The page itself has another address if it is a file of this computer.
        const { address } = guest.state()
        change(targetId, (tab) => withNews(tab, { address, nameAt, news }), news.fields.length ? Date.now() : undefined)
        const site = URL.parse(address)?.origin
        if (!site || !news.name) return
        names.set(site, createHash('sha256').update(`${site} ${news.name.trim().toLowerCase()}`).digest('hex'))
        store()
      })
    },
    watchGuest({ entry, guest }: BoundGuest): void {
      const { targetId } = entry
      const end = () => change(targetId, (tab) => withPageGone(tab, 'ended'))
      end()
      guest.on('crashed', end)
      guest.on('failed', ({ isMainFrame }) => isMainFrame && change(targetId, (tab) => withPageGone(tab, 'unsent')))
      let asked: string | undefined
      let way: string | undefined
      let isFromHistory = false
      guest.onCommandEvent((method, params) => {
        const { frameId, navigationType, reason } = params as { frameId?: string; navigationType?: string; reason?: string }
        if (frameId !== guest.targetId) return
        if (method === 'Page.frameRequestedNavigation') asked = reason
        if (method !== 'Page.frameStartedNavigating' || navigationType?.toLowerCase().includes('samedocument')) return
        way = navigationType?.startsWith('reload') ? 'reload' : asked
        isFromHistory = navigationType === 'historyDifferentDocument'
        asked = undefined
      })
      guest.on('navigated', ({ address, isWithinPage }) => {
        change(targetId, (tab) => (isWithinPage ? withAddress(tab, address) : withNextPage(tab, { address, isFromHistory, way })))
        ask(targetId, guest)
      })
      entry.destructionListeners.add(() => {
        setTimeout(() => isOpenTab(targetId) || forget(targetId), CLOSED_WITHIN_MS).unref()
      })
    },
    /** The texts that can be copied above the open pages. */
    offers: () =>
      Array.from(tabs).flatMap(([targetId, { at, unsent }]) =>
        unsent?.isOffered && Date.now() - at < KEPT_FOR_MS ? [{ targetId, text: unsent.text, markup: unsent.markup }] : [],
      ),
    dismiss: (targetId: BrowserTargetId): void => change(targetId, (tab) => ({ ...tab, unsent: undefined })),
    forgetAll(): void {
      tabs.clear()
      names.clear()
      store()
    },
  }
}
