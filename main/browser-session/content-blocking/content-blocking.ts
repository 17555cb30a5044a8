import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import {
  REQUEST_KINDS,
  type AnswerHead,
  type GuestRequest,
  type Header,
  type Partition,
  type RequestVerdict,
} from '@tesselwick/desktop/types/partitions.ts'
import { z } from 'zod'
import type { Logger } from '@tesselwick/shared/logger.ts'
import { replaceOwnFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import type { BrowserTargetId } from '../../../src/shared/browser/targets.ts'
import type { BlockingState } from '../../base/browser-view-manager.ts'
import { guests } from '../../guests/registry.ts'
import type { BlockingEngine } from './engine.ts'
import { hideInFrame, type FrameHides } from './hide-in-frame.ts'
import { runScriptlets } from './run-scriptlets.ts'

type ContentBlockingServices = EngineServices & {
  /** The person's own setting. */
  isOn: () => boolean
}

export type ContentBlocking = {
  /** Blocks ads and trackers in the pages of a session as soon as filter lists are available. */
  enableContentBlocking(session: Partition): void
  /** Call when the person's setting may have changed. */
  settingChanged: () => void
  /** Call when a page starts to load. Missing or old filter lists are then fetched again. */
  pageStarted: () => void
  /** Reads or changes blocking for an agent's tabs. The change lasts until the app ends. */
  contentBlocking(targetIds: readonly BrowserTargetId[], on?: boolean): BlockingState
}

const list = z.array(z.string().max(2000)).max(20_000)
const FrameAsksSchema = z.object({
  address: z.string(),
  features: z.object({ classes: list, ids: list, hrefs: list }).optional(),
})

export function createContentBlocking(services: ContentBlockingServices): ContentBlocking {
  const { isOn, logger } = services
  /** Tabs in which an agent has turned blocking off. */
  const exempt = new Set<BrowserTargetId>()
  const isExempt = (guest: Guest) => exempt.has(guests.get(guest.targetId)?.entry.targetId ?? '')
  let engine: BlockingEngine | undefined
  const keepFresh = createEngineLoader(services, (next) => {
    engine = next
    apply()
  })
  let session: Partition | undefined
  let blocking: { session: Partition; stop(): void } | undefined

  /** Removes the hooks while nothing is blocked, so that pages don't pay for them. */
  function apply() {
    const wanted = isOn() ? session : undefined
    if (wanted) keepFresh()
    if (blocking && blocking.session !== wanted) {
      blocking.stop()
      blocking = undefined
    }
    if (wanted && engine) blocking ??= { session: wanted, stop: block(wanted) }
  }

  function block(wanted: Partition): () => void {
    const hides = wanted.guestScript({ source: hideInFrame.toString() })
    const scriptlets = wanted.guestScript({ source: runScriptlets.toString(), world: 'page' })
    scriptlets.onMessage(({ value }) => logger.warn('scriptlets failed', String(value).slice(0, 100)))
    hides.onMessage(({ frame, guest, value }) => {
      const asked = FrameAsksSchema.safeParse(value).data
      const found = asked && injectCosmeticFilters(guest, asked)
      if (!found) return
      hides.send(guest, { styles: found.styles, watches: !asked.features } satisfies FrameHides, frame)
      if (found.scriptlets.length) scriptlets.send(guest, found.scriptlets, frame)
    })
    const schemes = ['http:', 'https:']
    const stops = [
      wanted.beforeRequest(blockedRequestResponse, {
        // A page that the person opens is always loaded, even if it is on a list.
        kinds: REQUEST_KINDS.filter((kind) => kind !== 'mainFrame'),
        schemes,
      }),
      wanted.onHeaders(cspResponse, { kinds: ['mainFrame'], schemes }),
      () => hides.remove(),
      () => scriptlets.remove(),
    ]
    return () => stops.forEach((stop) => stop())
  }

  const blockedRequestResponse = (request: GuestRequest): RequestVerdict =>
    engine && !isExempt(request.guest) ? engine.verdictOn(request) : 'pass'

  /** Adds a separate policy header. Within a single header, the first policy would override the others. */
  function cspResponse(request: GuestRequest, { headers }: AnswerHead): Header[] | undefined {
    const policy = isExempt(request.guest) ? undefined : engine?.policyFor(request)
    return policy ? [...headers, { name: 'content-security-policy', value: policy }] : undefined
  }

  const injectCosmeticFilters = (guest: Guest, { address, features }: z.infer<typeof FrameAsksSchema>) =>
    isExempt(guest) ? undefined : engine?.cosmeticsFor(address, features)

  return {
    enableContentBlocking(next) {
      session = next
      apply()
    },
    settingChanged: apply,
    pageStarted: () => session && isOn() && keepFresh(),
    contentBlocking(targetIds, on) {
      if (on !== undefined) for (const id of targetIds) exempt[on ? 'delete' : 'add'](id)
      const workspace = isOn()
      return { workspace, task: workspace && !targetIds.some((id) => exempt.has(id)) }
    },
  }
}

const MAX_AGE_MS = 7 * 24 * 60 * 60_000
const RETRY_MS = 10 * 60_000
/** Beside the bundled main process, or next to this source file in development. */
const ENTRY = new URL('./engine-worker.ts', import.meta.url)

type EngineServices = {
  /** Where the engine is stored between starts. */
  folder: () => string
  logger: Logger
  /** The addresses of the lists, if the person chose others than the app's. */
  lists?: () => readonly string[] | undefined
  request?: typeof fetch
  now?: () => number
}

/**
 * Returns a function to call with each page. It passes on the stored engine at once. While that is old or missing, it builds a new one from
 * today's lists, and tries again later if it can't.
 */
function createEngineLoader(services: EngineServices, onEngine: (engine: BlockingEngine) => void): () => void {
  const { folder, lists, logger, now = Date.now, request } = services
  const file = () => path.join(folder(), 'content-blocking-engine.bin')
  /** When the lists in use were fetched. */
  let fetchedAt: number | undefined
  let triedAt = -Infinity

  async function readKept() {
    // Loaded on demand, since only browsing needs it.
    const { openEngine } = await import('./engine.ts')
    try {
      const [kept, { mtimeMs }] = await Promise.all([readFile(file()), stat(file())])
      onEngine(openEngine(kept))
      return mtimeMs
    } catch {
      // No engine is stored yet, or another version of the app wrote it.
      return -Infinity
    }
  }
  async function refresh() {
    fetchedAt ??= await readKept()
    if (now() - fetchedAt < MAX_AGE_MS) return
    const { openEngine } = await import('./engine.ts')
    const seen = new Set<string>()
    const texts = await Promise.all((lists?.() ?? FILTER_LISTS).map((address) => fetchList(address, seen, request)))
    const built = await build(texts.join('\n'))
    onEngine(openEngine(built))
    fetchedAt = now()
    await replaceOwnFile(file(), built).catch((error) => logger.warn('could not keep the block lists', error))
  }
  return () => {
    if (now() - triedAt < RETRY_MS || (fetchedAt !== undefined && now() - fetchedAt < MAX_AGE_MS)) return
    triedAt = now()
    refresh().catch((error) => logger.warn('could not refresh the block lists', error))
  }
}

function build(lists: string): Promise<Uint8Array> {
  const { promise, reject, resolve } = Promise.withResolvers<Uint8Array>()
  const worker = new Worker(ENTRY, { workerData: lists })
  worker.once('message', resolve).once('error', reject)
  worker.once('exit', () => reject(new Error('The lists were not read to their end')))
  worker.unref()
  return promise
}

const KEPT_AT = 'https://raw.githubusercontent.com/ghostery/adblocker/master/packages/adblocker/assets'
/** Lists against ads, trackers and malicious pages. They are data: nothing in them is ever executed. */
const FILTER_LISTS: readonly string[] = [
  ...['easylist', 'easyprivacy'].map((name) => `${KEPT_AT}/easylist/${name}.txt`),
  `${KEPT_AT}/peter-lowe/serverlist.txt`,
  ...['badware', 'filters', 'privacy', 'quick-fixes', 'resource-abuse', 'unbreak'].map((name) => `${KEPT_AT}/ublock-origin/${name}.txt`),
]

const WITHIN_MS = 60_000

/**
 * Fetches a list and inserts the lists that it includes, each only once. Some networks answer with their sign-in page instead, and read as a
 * list, it would block nearly everything.
 */
export async function fetchList(address: string, seen: Set<string>, request: typeof fetch = fetch): Promise<string> {
  if (seen.has(address)) return ''
  seen.add(address)
  const answer = await request(address, { signal: AbortSignal.timeout(WITHIN_MS) })
  if (!answer.ok) throw new Error(`${answer.status} fetching ${address}`)
  const text = await answer.text()
  if (answer.headers.get('content-type')?.includes('html') || /^\s*</.test(text)) throw new Error(`A web page came in place of ${address}`)
  const lines = text.split('\n').map(async (line) => {
    const [, included] = /^!#include (\S+)/.exec(line) ?? []
    return included === undefined ? line : fetchList(new URL(included, address).href, seen, request)
  })
  return (await Promise.all(lines)).join('\n')
}
