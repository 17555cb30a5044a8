import { z } from 'zod'
import { logger } from '../../base/logger.ts'
import { createSettingsStore } from '../../base/settings-store.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { platformServices } from '../../platform/services.ts'
import { getPlatformApiHeaders } from '../../platform/headers.ts'
import { RPC_LINK } from '../../platform/platform-fetch.ts'
import { applyServedAppCatalog } from './directory.ts'

const PATIENCE_MS = 15_000

/** The last fetch. Without a document there may be no tag: an answer of "unchanged" must refer to the directory in use. */
const FetchedSchema = z.object({
  document: z.unknown().optional(),
  etag: z.string().optional(),
  /** In milliseconds. */
  fetchedAt: z.number().optional(),
})
const fetched = () => createSettingsStore({ folder: getWorkspaceConfig().userDataDir, name: 'app-directory', schema: FetchedSchema })

/** Uses the directory that an earlier launch fetched. One that this build refuses is deleted. */
export function applyKeptAppCatalog(): void {
  const kept = fetched()
  const { document } = kept.all()
  if (document !== undefined && applyServedAppCatalog(document) !== 'used') kept.change({ document: undefined, etag: undefined })
}

let fetching: Promise<void> | undefined

/** Asks the platform for its directory of services. On any failure, the directory in use stays. */
export function fetchAppCatalog(): Promise<void> {
  fetching ??= fetchNow()
    .catch((error: unknown) => logger.warn('Could not fetch the app directory', error))
    .finally(() => {
      fetching = undefined
    })
  return fetching
}

async function fetchNow() {
  const base = platformServices().apiBaseUrl()
  if (!base) return
  const kept = fetched()
  const { etag } = kept.all()
  const answer = await RPC_LINK.fetch(`${base}/apps/catalog`, {
    headers: { ...getPlatformApiHeaders(), ...(etag !== undefined && { 'if-none-match': etag }) },
    signal: AbortSignal.timeout(PATIENCE_MS),
  })
  if (answer.status === 304) return kept.change({ fetchedAt: Date.now() })
  if (!answer.ok) throw new Error(`The app directory answered ${answer.status}`)
  const document: unknown = await answer.json()
  const outcome = applyServedAppCatalog(document)
  if (outcome !== 'used') return logger.warn(`Kept the app directory as it was: the served one is ${outcome}`)
  kept.change({ document, etag: answer.headers.get('etag') ?? undefined, fetchedAt: Date.now() })
}

/** Leaves the computer free for the first window. */
const FIRST_FETCH_MS = 10_000
const FETCH_EVERY_MS = 24 * 60 * 60_000
const RETRY_MS = 60 * 60_000

/** Keeps the directory up to date while a workspace is open. Returns a function that stops this. */
export function followAppCatalog(): () => void {
  applyKeptAppCatalog()
  let next: NodeJS.Timeout | undefined
  let hasEnded = false
  const fetchOnceDue = (soonestMs: number) => {
    if (hasEnded) return
    const dueMs = (fetched().get('fetchedAt') ?? 0) + FETCH_EVERY_MS - Date.now()
    next = setTimeout(
      () => void fetchAppCatalog().then(() => fetchOnceDue(RETRY_MS)),
      // The cap is for a clock that was set back: otherwise the next fetch could be far off.
      Math.min(Math.max(soonestMs, dueMs), FETCH_EVERY_MS),
    ).unref()
  }
  fetchOnceDue(FIRST_FETCH_MS)
  return () => {
    hasEnded = true
    clearTimeout(next)
  }
}
