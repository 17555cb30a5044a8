import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { z } from 'zod'
import type { HistoryPage, HistorySummary, StartPages } from '../../../src/shared/browser/history.ts'
import { distinct, liveRead } from '../../base/live-read.ts'
import { PlainError } from '../../base/plain-error.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import { thisDisk } from '../../files/disk/disk.ts'
import { describeComputerFiles } from '../../files/folders/described-files.ts'
import { folderServices } from '../../files/folders/services.ts'
import type { ViewRule } from '../../files/view-rule.ts'
import type { HistoryStore } from './history-store.ts'
import { urlWithOtherEnding } from './page-history.ts'

/** The current state of a file that the person opened. Times are in milliseconds, the size in bytes. */
type OpenedFile = {
  path: string
  name: string
  openedAt: number
  createdAt: number
  modifiedAt: number
  changedAt: number
  size: number
  mimeType: string
}

const RECENT_FILES = 200
/** Limits the search if most of the opened files no longer exist. */
const LOOKED_AT_MAX = 2000
/** Limited, because each change sends the whole list again. */
const PAGES_MAX = 2000
const LimitSchema = z.object({ limit: z.number().int().positive().max(PAGES_MAX).optional() }).optional()
/** The earliest time, in milliseconds. Without it, everything is included. */
const SinceSchema = z.object({ since: z.number().int().nonnegative().optional() }).optional()
const AddressSchema = z.object({ url: z.string().min(1) })

type Services = {
  store: () => HistoryStore
  /** The rule for which files the app shows. */
  viewRule: () => ViewRule
  /** Call before the next load of an address if the person typed it. */
  /** `isSchemeGuessed` means that the person typed the address without a scheme. */
  noteTypedPage: (url: string, options: { isSchemeGuessed?: boolean }) => void
}

/** The procedures by which windows use the person's history, under `history`. */
export function createHistoryProcedures({ noteTypedPage, store: getHistoryStore, viewRule }: Services) {
  /** Refuses at once, with the reason, if the history can't be opened. Windows would otherwise go on trying. */
  const ofHistory = procedure.use(({ errors, next }) => {
    try {
      getHistoryStore()
    } catch (cause) {
      throw cause instanceof PlainError ? errors.STORAGE_ERROR({ message: cause.message, cause }) : cause
    }
    return next()
  })

  /** A live reading of the visited pages. `concerns` can limit updates to certain changed addresses. */
  const livePages = <Value>(read: () => Value, signal: AbortSignal | undefined, concerns?: (urls: readonly string[]) => boolean) =>
    distinct(
      liveRead({
        changes: [
          (onChange) =>
            getHistoryStore().subscribe('pages', (touched) => {
              if (!touched || !concerns || concerns(touched)) onChange()
            }),
        ],
        read,
        signal,
      }),
    )

  async function openedFiles(limit: number): Promise<OpenedFile[]> {
    const found: OpenedFile[] = []
    for (let after = 0; after < LOOKED_AT_MAX && found.length < limit; after += limit) {
      const opened = getHistoryStore().openedFiles(limit, after)
      const times = new Map(opened.map(({ openedAt, path }) => [path, openedAt]))
      const files = await describeComputerFiles(
        { chatId: WINDOW_ID, paths: Array.from(times.keys()) },
        folderServices({ disk: thisDisk, viewRule }),
      )
      for (const { changedAt, createdAt, mimeType, modifiedAt, name, path, size } of files) {
        found.push({ path, name, openedAt: times.get(path)!, createdAt, modifiedAt, changedAt, size, mimeType })
      }
      if (opened.length < limit) break
    }
    return found.slice(0, limit)
  }

  return {
    live: {
      /** The files that the person opened last and that still exist. Call it again after a file was trashed or restored. */
      files: ofHistory
        .input(z.object({ limit: z.number().int().positive().max(LOOKED_AT_MAX).optional() }).optional())
        .handler(({ input, signal }) =>
          distinct(
            liveRead({
              changes: [(onChange) => getHistoryStore().subscribe('files', onChange)],
              read: () => openedFiles(input?.limit ?? RECENT_FILES),
              signal,
            }),
          ),
        ),
      /** The title of a page, for a link written as a bare address. Null while it isn't known. */
      title: ofHistory.input(z.object({ url: z.string() })).handler(({ input: { url }, signal }) => {
        const names = new Set([url, urlWithOtherEnding(url)])
        return livePages(
          () => getHistoryStore().titleOf(url) ?? null,
          signal,
          (touched) => touched.some((one) => names.has(one)),
        )
      }),
      /** The pages on the browser's start page, without the bookmarked addresses. */
      startPages: ofHistory
        .input(z.object({ excludedUrls: z.array(z.string()) }))
        .handler(({ input, signal }) => livePages((): StartPages => getHistoryStore().startPages(input.excludedUrls, Date.now()), signal)),
      /** The pages that the person visited, latest first. */
      recent: ofHistory
        .input(LimitSchema)
        .handler(({ input, signal }) => livePages((): HistoryPage[] => getHistoryStore().recent(input?.limit ?? PAGES_MAX), signal)),
      /** Suggestions for an address that the person is typing, latest first. */
      completions: ofHistory
        .input(LimitSchema)
        .handler(({ input, signal }) =>
          livePages((): HistoryPage[] => getHistoryStore().significant(input?.limit ?? PAGES_MAX, Date.now()), signal),
        ),
    },
    /** Call before a page loads whose address the person typed or has bookmarked. */
    noteTypedPage: procedure
      .input(AddressSchema.extend({ isSchemeGuessed: z.boolean().optional() }))
      .handler(({ input }) => noteTypedPage(input.url, input)),
    remove: ofHistory.input(AddressSchema).handler(({ input }) => getHistoryStore().remove(input.url)),
    /** Hides the page's site from the frequent ones on the start page, or shows it again. */
    setFrequentHidden: ofHistory
      .input(AddressSchema.extend({ isHidden: z.boolean() }))
      .handler(({ input }) => getHistoryStore().setFrequentHidden(input.url, input.isHidden, Date.now())),
    summary: ofHistory.input(SinceSchema).handler(({ input }): HistorySummary => getHistoryStore().summary(input?.since)),
    /** Deletes all visits since that time, including agents'. */
    clear: ofHistory.input(SinceSchema).handler(({ input }) => {
      const cleared = getHistoryStore().clear(input?.since)
      publisher.publish('activity.cleared', null)
      publisher.publish('browser.history-cleared', input ?? {})
      return cleared
    }),
    /** `via` says how the file was opened: "external" by another program, which `app` names. */
    noteFileOpened: ofHistory
      .input(z.object({ path: z.string().min(1), via: z.string().min(1), app: z.string().optional() }))
      .handler(({ input }) => getHistoryStore().addFileOpen({ ...input, at: Date.now() })),
  }
}
