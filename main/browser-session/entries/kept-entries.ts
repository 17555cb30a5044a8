import { mkdir, readdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import type { Partition } from '@tesselwick/desktop/types/partitions.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { replaceOwnFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { z } from 'zod'
import { entriesScript, type PageEntries } from '../../../page-editor/guest/entries.ts'
import type { BrowserTargetId } from '../../../src/shared/browser/targets.ts'
import type { BoundGuest, GuestWatcher } from '../../guests/guest-binders.ts'
import { pageEdits } from '../../guests/page-edits.ts'
import { guests } from '../../guests/registry.ts'

/** For each page. A long book has about as many. */
const MOST_CHARS = 500_000
/** How long a window may take to store that a tab was closed. */
const CLOSED_WITHIN_MS = 3000
const FIRST_ERROR_STATUS = 400
const ENDING = '.json'

const PageEntriesSchema: z.ZodType<PageEntries> = z.object({
  address: z.string(),
  entries: z.array(z.object({ field: z.string(), before: z.string(), value: z.string() })),
})

type KeptEntriesServices = {
  /** Closed to agents. */
  folder: () => string
  /** Whether the tab will be there at the next start. */
  isKeptTab: (targetId: BrowserTargetId) => boolean
  logger: Logger
}

/**
 * Keeps what the person has entered in a page and hasn't sent, for when the computer shuts down without asking. It is filled in once when
 * the same tab is restored with the same page.
 */
export function createKeptEntries({ folder, isKeptTab, logger }: KeptEntriesServices) {
  let lastWork: Promise<unknown> = Promise.resolve()
  /** One at a time, so that nothing older is written last. */
  function inTurn<Value>(work: () => Promise<Value>): Promise<Value | undefined> {
    const done = lastWork.then(work).catch((error: unknown) => {
      logger.warn('what was entered in a page could not be kept', error)
      return undefined
    })
    lastWork = done
    return done
  }
  const fileOf = (targetId: BrowserTargetId) => path.join(folder(), `${targetId}${ENDING}`)
  const forget = (targetId: BrowserTargetId) => void inTurn(() => rm(fileOf(targetId), { force: true }))
  const keep = (targetId: BrowserTargetId, entries: PageEntries) =>
    void inTurn(async () => {
      const text = JSON.stringify(entries)
      if (text.length > 2 * MOST_CHARS) return
      await mkdir(folder(), { recursive: true })
      await replaceOwnFile(fileOf(targetId), text, { like: { mode: 0o600 } })
    })
  const read = (targetId: BrowserTargetId) =>
    inTurn(async () => {
      const text = await readFile(fileOf(targetId), 'utf8').catch(() => undefined) // Nothing was entered.
      return text === undefined ? undefined : PageEntriesSchema.parse(JSON.parse(text))
    })
  /** A tab that was closed just before the app ended has left its entries behind. */
  const forgetClosedTabs = () =>
    inTurn(async () => {
      const files = await readdir(folder()).catch(() => []) // The folder doesn't exist before the first entry.
      for (const file of files) if (!isKeptTab(path.basename(file, ENDING))) await rm(path.join(folder(), file), { force: true })
    })

  let script: ReturnType<Partition['guestScript']> | undefined
  return {
    watchSession(session: Pick<Partition, 'guestScript'>): void {
      void forgetClosedTabs()
      script = session.guestScript({ source: entriesScript(MOST_CHARS) })
      script.onMessage(({ frame, guest, value }) => {
        const { targetId } = guests.get(guest.targetId)?.entry ?? {}
        const { data: news } = PageEntriesSchema.safeParse(value)
        // The page editor keeps its own text.
        if (!frame.isMain || !news || targetId === undefined || pageEdits.of(guest)) return
        if (news.entries.length) keep(targetId, news)
        else forget(targetId)
      })
    },
    watchGuest({ entry, guest }: BoundGuest): GuestWatcher {
      const { targetId } = entry
      let restored: ReturnType<typeof read> | undefined
      let hasArrived = false
      guest.on('navigated', ({ address, isWithinPage, status }) => {
        if (isWithinPage || address.startsWith('about:blank')) return
        // Without a network, the page may only arrive when the person loads it again.
        hasArrived = status < FIRST_ERROR_STATUS
        if (!restored) forget(targetId)
      })
      guest.on('finished', () => {
        if (!restored || !hasArrived) return
        const reading = restored
        restored = undefined
        void reading.then((kept) => {
          if (kept?.address === guest.state().address) script?.send(guest, kept.entries, { id: guest.targetId, isMain: true })
          else if (kept) forget(targetId)
        })
      })
      entry.destructionListeners.add(() => void setTimeout(() => isKeptTab(targetId) || forget(targetId), CLOSED_WITHIN_MS).unref())
      return { restoring: () => void (restored = read(targetId)) }
    },
    forgetAll: () => inTurn(() => rm(folder(), { recursive: true, force: true })),
  }
}
