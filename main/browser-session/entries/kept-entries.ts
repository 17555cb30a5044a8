import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { replaceOwnFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { z } from 'zod'
import {
  entriesScript,
  type EntriesAsked,
  type EntriesLeft,
  type FieldEntry,
  type PageEntries,
  type SignInAsked,
} from '../../../page-editor/guest/entries.ts'
import type { KeptEntries } from '../../../src/shared/browser/kept-entries.ts'
import type { BrowserTargetId } from '../../../src/shared/browser/targets.ts'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { BoundGuest } from '../../guests/guest-binders.ts'
import { pageEdits } from '../../guests/page-edits.ts'
import { guests } from '../../guests/registry.ts'

/** For each page. A long book has about as many. */
const MOST_CHARS = 500_000
/** For each tab. */
const MOST_WAITING = 20
/** How long a window may take to store that a tab was closed. */
const CLOSED_WITHIN_MS = 3000
const PUT_BACK_WITHIN_MS = 5000
const ENDING = '.json'
/** Whoever leaves a page in which they entered no more than this and no text of several lines has only searched, and is quick to do so again. */
const A_FEW_FIELDS = 3
const HOLDS_LINES = /^(?:textarea |\S+ formatted )/
/** The site says that something is wrong, other than with the entries themselves. Those it shows again. */
const isRefused = (status: number) => status > 400 && status !== 422

const FieldEntriesSchema: z.ZodType<FieldEntry[]> = z.array(
  z.object({
    field: z.string(),
    before: z.string(),
    value: z.string(),
    markup: z.string().optional(),
    isSent: z.boolean().optional(),
  }),
)
const PageEntriesSchema: z.ZodType<PageEntries> = z.object({ address: z.string(), entries: FieldEntriesSchema })
const SignInAskedSchema: z.ZodType<SignInAsked> = z.object({ asksSignIn: z.literal(true) })
const EntriesLeftSchema: z.ZodType<EntriesLeft> = z.object({ id: z.string(), left: FieldEntriesSchema })

/** What a tab's file holds. */
type Kept = {
  /** What was entered in pages that have gone since. */
  waiting: PageEntries[]
  /** What the page holds now. */
  current?: PageEntries | undefined
}
const NOTHING: Kept = { waiting: [] }
const KeptSchema: z.ZodType<Kept> = z.object({ waiting: z.array(PageEntriesSchema), current: PageEntriesSchema.optional() })

type KeptEntriesServices = {
  /** Closed to agents. */
  folder: () => string
  /** Whether the tab is open or can be reopened. */
  isKeptTab: (targetId: BrowserTargetId) => boolean
  /** Called when `offers` may return something else. */
  changed: () => void
  logger: Logger
}

/**
 * Keeps what the person has entered in a page and hasn't sent, however the page went: with the app, because the site ended the sign-in, or
 * because they left. It waits until they put it back, dismiss it, send it or close its tab, and is offered whenever the tab is at its address
 * and the page lacks it.
 */
export function createKeptEntries({ changed, folder, isKeptTab, logger }: KeptEntriesServices) {
  const tabs = new Map<BrowserTargetId, Kept>()
  const ids = new WeakMap<PageEntries, string>()
  let lastWork: Promise<unknown> = Promise.resolve()
  /** One at a time, so that nothing older is written last. */
  function inTurn(work: () => Promise<unknown>): Promise<void> {
    lastWork = lastWork.then(work).catch((error: unknown) => logger.warn('what was entered in a page could not be kept', error))
    return lastWork.then(() => {})
  }
  const fileOf = (targetId: BrowserTargetId) => path.join(folder(), `${targetId}${ENDING}`)

  async function read(targetId: BrowserTargetId): Promise<Kept> {
    const text = await readFile(fileOf(targetId), 'utf8').catch(() => undefined) // Nothing was entered.
    return text === undefined ? NOTHING : (KeptSchema.safeParse(JSON.parse(text)).data ?? NOTHING)
  }
  async function write(targetId: BrowserTargetId, kept: Kept) {
    if (!kept.current && !kept.waiting.length) return rm(fileOf(targetId), { force: true })
    await mkdir(folder(), { recursive: true })
    return replaceOwnFile(fileOf(targetId), JSON.stringify(kept), { like: { mode: 0o600 } })
  }
  const change = (targetId: BrowserTargetId, next: (kept: Kept) => Kept) =>
    inTurn(async () => {
      const before = tabs.get(targetId) ?? (await read(targetId))
      const kept = next(before)
      tabs.set(targetId, kept)
      changed()
      if (!isDeepStrictEqual(kept, before)) await write(targetId, kept)
    })
  const forget = (targetId: BrowserTargetId) =>
    inTurn(async () => {
      tabs.delete(targetId)
      taken.delete(targetId)
      askingSignIn.delete(targetId)
      await rm(fileOf(targetId), { force: true })
    })
  /** Also of tabs that were closed just before the app ended, or that can't be reopened since. */
  const forgetClosedTabs = () =>
    inTurn(async () => {
      const files = await readdir(folder()).catch(() => []) // The folder doesn't exist before the first entry.
      for (const file of files) if (!isKeptTab(path.basename(file, ENDING))) await rm(path.join(folder(), file), { force: true })
    })

  function idOf(page: PageEntries): string {
    const id = ids.get(page) ?? randomUUID()
    ids.set(page, id)
    return id
  }
  /** Replaces what waits with what is left of it. */
  function settle(targetId: BrowserTargetId, page: PageEntries, left: FieldEntry[] = []) {
    const rest = { ...page, entries: left }
    ids.set(rest, idOf(page))
    const next = left.length ? [rest] : []
    return change(targetId, ({ current, waiting }) => ({ current, waiting: waiting.flatMap((each) => (each === page ? next : each)) }))
  }

  let script: ReturnType<Partition['guestScript']> | undefined
  const send = (guest: Guest, asked: EntriesAsked) => script?.send(guest, asked, { id: guest.targetId, isMain: true })
  /** Those who wait for a page to put something back. */
  const puttingBack = new Map<string, (left: FieldEntry[]) => void>()
  /** What pages lack that are at its address, by its id. */
  const missing = new Set<string>()
  const waitingAt = (targetId: BrowserTargetId, address: string) =>
    tabs.get(targetId)?.waiting.findLast((page) => placeOf(page.address) === placeOf(address))
  /** What each tab's page took from the one before. */
  const taken = new Map<BrowserTargetId, PageEntries>()
  /** The tabs whose page has a field for a password. If the next one has it too, that says nothing about what was sent. */
  const askingSignIn = new Set<BrowserTargetId>()

  /** Asks a page whether it lacks what waits for it. The site may have kept that itself. */
  async function findMissing(targetId: BrowserTargetId, guest: Guest) {
    await lastWork
    const page = waitingAt(targetId, guest.state().address)
    if (page) missing.delete(idOf(page))
    changed()
    if (page && guests.contentsOf(targetId) === guest) send(guest, { id: idOf(page), entries: page.entries, isPuttingBack: false })
  }
  async function hearLeft(targetId: BrowserTargetId, guest: Guest, { id, left }: EntriesLeft) {
    const answer = puttingBack.get(id)
    if (answer) return answer(left)
    const page = waitingAt(targetId, guest.state().address)
    if (!page || idOf(page) !== id) return
    if (left.length) missing.add(id)
    await settle(targetId, page, left)
    if (!left.length) await findMissing(targetId, guest)
  }

  return {
    watchSession(session: Pick<Partition, 'guestScript'>): void {
      void forgetClosedTabs()
      script = session.guestScript({ source: entriesScript(MOST_CHARS) })
      script.onMessage(({ frame, guest, value }) => {
        const { targetId } = guests.get(guest.targetId)?.entry ?? {}
        // The page editor keeps its own text.
        if (!frame.isMain || targetId === undefined || pageEdits.of(guest)) return
        const { data: answer } = EntriesLeftSchema.safeParse(value)
        if (answer) return void hearLeft(targetId, guest, answer)
        if (SignInAskedSchema.safeParse(value).success)
          return void change(targetId, ({ waiting, ...kept }) => {
            askingSignIn.add(targetId)
            const unsent = joined(waiting, taken.get(targetId))
            taken.delete(targetId)
            return { ...kept, waiting: unsent.flatMap((page) => withoutSent(page, false)) }
          })
        const { data: news } = PageEntriesSchema.safeParse(value)
        if (!news) return
        // The page itself has another address if it is a file of this computer.
        const current = news.entries.length ? { ...news, address: guest.state().address } : undefined
        void change(targetId, ({ waiting }) => ({ waiting, current }))
      })
    },
    watchGuest({ entry, guest }: BoundGuest): void {
      const { targetId } = entry
      // It went with the app or by itself.
      void change(targetId, ({ current, waiting }) => ({ waiting: joined(waiting, current).flatMap((page) => withoutSent(page, false)) }))
      // The error page can send it once more.
      guest.on('failed', ({ isMainFrame }) => {
        if (isMainFrame) void change(targetId, ({ current, waiting }) => ({ waiting: joined(waiting, current) }))
      })
      guest.on('navigated', ({ isWithinPage, status }) => {
        const { isFromForm } = guest.state()
        if (!isWithinPage)
          void change(targetId, ({ current, waiting }) => {
            const gone = current && isWork(current) ? current : undefined
            const left = joined(waiting, gone)
            taken.delete(targetId)
            const didAskSignIn = askingSignIn.delete(targetId)
            if (isRefused(status)) return { waiting: left }
            if (gone && !didAskSignIn) taken.set(targetId, gone)
            return { waiting: left.flatMap((page) => withoutSent(page, page === gone || isFromForm)) }
          })
        void findMissing(targetId, guest)
      })
      entry.destructionListeners.add(() => {
        setTimeout(() => void (isKeptTab(targetId) || forget(targetId)), CLOSED_WITHIN_MS).unref()
      })
    },
    /** What can be put back into the open pages, the latest of each. */
    offers: (): KeptEntries[] =>
      guests.records().flatMap(({ contents, entry: { targetId } }) => {
        const page = waitingAt(targetId, contents.state().address)
        return page && missing.has(idOf(page)) ? { id: idOf(page), targetId, ...wordsOf(page) } : []
      }),
    /** Returns whether there was a place for everything. What had none keeps waiting. */
    async putBack(targetId: BrowserTargetId, id: string): Promise<boolean> {
      const guest = guests.contentsOf(targetId)
      const page = guest && waitingAt(targetId, guest.state().address)
      if (!page || idOf(page) !== id) return false
      const { promise, resolve } = Promise.withResolvers<FieldEntry[]>()
      puttingBack.set(id, resolve)
      send(guest, { id, entries: page.entries, isPuttingBack: true })
      const left = await withinTimeout(promise, PUT_BACK_WITHIN_MS, () => page.entries)
      puttingBack.delete(id)
      await settle(targetId, page, left)
      if (!left.length) await findMissing(targetId, guest)
      return !left.length
    },
    async dismiss(targetId: BrowserTargetId, id: string): Promise<void> {
      const page = tabs.get(targetId)?.waiting.find((each) => idOf(each) === id)
      if (page) await settle(targetId, page)
      const guest = guests.contentsOf(targetId)
      if (guest) await findMissing(targetId, guest)
    },
    forgetClosedTabs,
    forgetAll: () =>
      inTurn(async () => {
        for (const each of [tabs, taken, askingSignIn]) each.clear()
        await rm(folder(), { recursive: true, force: true })
        changed()
      }),
  }
}

/** A form without fields leads to the same page, but with an empty query. */
const placeOf = (address: string) => address.replace(/[#?]+$/, '')
const isWork = ({ entries }: PageEntries) => entries.length > A_FEW_FIELDS || entries.some(({ field }) => HOLDS_LINES.test(field))
const joined = (waiting: PageEntries[], page: PageEntries | undefined) =>
  page ? [...waiting.filter((each) => !isDeepStrictEqual(each, page)), page].slice(-MOST_WAITING) : waiting
/** Removes what was sent if the site has taken it. Otherwise it counts as unsent again. */
function withoutSent(page: PageEntries, isTaken: boolean): PageEntries[] {
  if (!page.entries.some(({ isSent }) => isSent)) return [page]
  const entries = page.entries.flatMap(({ isSent, ...entry }) => (isSent && isTaken ? [] : [entry]))
  return entries.length ? [{ ...page, entries }] : []
}

const ONLY_CHOSEN = /^(?:select|input (?:checkbox|color|radio|range)) /
const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('\n', '<br>')

function wordsOf({ entries }: PageEntries): Pick<KeptEntries, 'markup' | 'text'> {
  const written = entries.filter(({ field, value }) => value.trim() && !ONLY_CHOSEN.test(field))
  const text = written.map(({ value }) => value).join('\n\n')
  if (!written.some(({ markup }) => markup)) return { text }
  return { text, markup: written.map(({ markup, value }) => markup ?? `<p>${escaped(value)}</p>`).join('\n') }
}
