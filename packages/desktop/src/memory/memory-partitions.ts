/*
 * Stands in for browser partitions in tests. Decisions on requests, headers, permissions and
 * download places come from the real partition rules, while cookies live in a map and other calls
 * are recorded in arrays that the test reads. The test plays the outer side: it sends requests,
 * answers them, starts downloads and speaks for page scripts. Opening the same name again gives
 * the same partition, with everything recorded so far.
 */
import { createPartitionRules, type PartitionRules } from '../partition-rules.ts'
import type { Guest } from '../types/guests.ts'
import type {
  AnswerHead,
  Cookie,
  Download,
  DownloadProgress,
  GuestFrame,
  GuestRequest,
  GuestScript,
  Header,
  Identity,
  Partition,
  Partitions,
  RequestVerdict,
} from '../types/partitions.ts'
import { rethrow } from './rethrow.ts'

type AskedRequest = Partial<GuestRequest> & Pick<GuestRequest, 'guest' | 'address'>

/** A partition for which the test plays the pages, the servers and the browser. */
type MemoryPartition = Partition &
  Pick<PartitionRules, 'permissionFor' | 'credentialsFor' | 'isTrusted'> & {
    /** A page sends a request. Returns the verdict, and the headers that are sent. */
    request(asked: AskedRequest): Promise<{ verdict: RequestVerdict; headers: Header[] }>
    /** A server responds. Returns the headers that the page sees. */
    answer(asked: AskedRequest, answer: AnswerHead): Header[]
    /** A page starts a download. Resolves once its path is known, which is undefined if the app refused it. */
    startDownload(file: { address: string; fileName?: string; askedAddress?: string; guest?: Guest }): Promise<MemoryDownload>
    /** The calls of `download`. */
    asked: { guest: Guest; address: string }[]
    /** The arguments of each `clear`, oldest first. */
    cleared: NonNullable<Parameters<Partition['clear']>[0]>[]
    identity(): Identity
    scripts: MemoryScript[]
    /** The arguments of each `endCaptures`, oldest first. */
    ended: Parameters<Partition['endCaptures']>[]
  }
export type MemoryScript = GuestScript & {
  /** The messages that were sent to the pages. */
  sent: { guest: Guest; value: unknown; frame?: GuestFrame }[]
  /** The script in a page sends a message. */
  say(guest: Guest, value: unknown, frame?: GuestFrame): void
}
type MemoryDownload = Download & {
  /** The file's path, or undefined if the app refused the download. */
  place: string | undefined
  move(progress: Partial<DownloadProgress>): void
}
export type MemoryPartitions = Omit<Partitions, 'open'> & { open(name: string): MemoryPartition }

export function createMemoryPartitions(): MemoryPartitions {
  const open = new Map<string, MemoryPartition>()
  return {
    open(name) {
      // Reusing the partition keeps its rules, cookies and records shared among all who open this
      // name.
      const partition = open.get(name) ?? createPartition(name)
      open.set(name, partition)
      return partition
    },
  }
}

const mainFrameOf = (guest: Guest): GuestFrame => ({ id: guest.targetId, isMain: true })
/**
 * Fills in what the test left out: a GET for the main frame, from the document that the guest
 * shows now. `asked` is spread last, so its fields win, even one that is explicitly undefined.
 */
const requestOf = (asked: AskedRequest): GuestRequest => {
  const kind = asked.kind ?? 'mainFrame'
  return { method: 'GET', kind, headers: [], frame: mainFrameOf(asked.guest), document: asked.guest.state().address, ...asked }
}

function createPartition(name: string): MemoryPartition {
  const rules = createPartitionRules({ error: (_text, error) => rethrow(error) })
  const cookies = new Map<string, Cookie>()
  // Cookies with equal name, domain and path replace each other. Encoding the three as a JSON list
  // keeps their borders, so different triples can't run together into one key.
  const keyOf = (cookie: Pick<Cookie, 'name' | 'domain' | 'path'>) => JSON.stringify([cookie.name, cookie.domain, cookie.path])
  const cleared: MemoryPartition['cleared'] = []
  const asked: MemoryPartition['asked'] = []
  const scripts: MemoryScript[] = []
  const ended: MemoryPartition['ended'] = []
  let identity: Identity = {}
  let downloads = 0
  return {
    name,
    ...rules.handlers,
    permissionFor: rules.permissionFor,
    credentialsFor: rules.credentialsFor,
    isTrusted: rules.isTrusted,
    async request(one) {
      const request = requestOf(one)
      const verdict = await rules.verdictOn(request)
      // The rules return nothing when they leave the headers alone; the request's own are then the
      // ones sent.
      return { verdict, headers: rules.headersToSend(request) ?? request.headers }
    },
    answer: (one, answer) => rules.headersToShow(requestOf(one), answer) ?? answer.headers,
    async startDownload(file) {
      // Numbers count per partition: the first download of `shop` is `shop-1`.
      const download = createDownload(`${name}-${++downloads}`, file)
      download.place = (await rules.placeOf(download))?.path
      // A refused download is still returned, already canceled and with no `place`.
      if (download.place === undefined) await download.cancel()
      return download
    },
    asked,
    async download(guest, address) {
      // Only notes the call. The test starts the download itself with `startDownload`.
      asked.push({ guest, address })
    },
    cookies: {
      all: async () => Array.from(cookies.values()),
      set: async (cookie) => void cookies.set(keyOf(cookie), cookie),
      remove: async (removed) => removed.forEach((cookie) => cookies.delete(keyOf(cookie))),
      keepAll: async () => false,
    },
    cleared,
    async clear(what = {}) {
      // Recorded before the checks below, so calls that leave the cookies alone show up too.
      cleared.push(what)
      // Without `kinds`, everything is meant, cookies included.
      if (what.kinds && !what.kinds.includes('cookies')) return
      const host = what.origin && new URL(what.origin).hostname
      for (const [key, { domain }] of cookies) if (!host || host === domain.replace(/^\./, '')) cookies.delete(key)
    },
    ended,
    async endCaptures(...given) {
      ended.push(given)
    },
    setIdentity(next) {
      identity = next
    },
    identity: () => identity,
    scripts,
    guestScript(script) {
      const listeners = new Set<Parameters<ReturnType<Partition['guestScript']>['onMessage']>[0]>()
      // The test holds this same object through `scripts`, so what the app sends appears in its
      // `sent`, and its `say` reaches the app's listeners.
      const held: MemoryScript = {
        ...script,
        sent: [],
        say: (guest, value, frame = mainFrameOf(guest)) => listeners.forEach((listener) => listener({ guest, frame, value })),
      }
      scripts.push(held)
      return {
        onMessage(listener) {
          listeners.add(listener)
          return () => void listeners.delete(listener)
        },
        // Without a frame the key is left out instead of being set to undefined.
        send: (guest, value, frame) => void held.sent.push({ guest, value, ...(frame && { frame }) }),
        remove: () => void scripts.splice(scripts.indexOf(held), 1),
      }
    },
  }
}

function createDownload(id: string, file: Parameters<MemoryPartition['startDownload']>[0]): MemoryDownload {
  const { address, askedAddress = address, fileName = address.split('/').pop() ?? '', guest } = file
  const listeners = new Set<(progress: DownloadProgress) => void>()
  let progress: DownloadProgress = { state: 'progressing', isPaused: false, receivedBytes: 0 }
  const self: MemoryDownload = {
    id,
    address,
    askedAddress,
    fileName,
    guest,
    place: undefined,
    progress: () => progress,
    onProgress(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    pause: async () => self.move({ isPaused: true }),
    resume: async () => self.move({ isPaused: false, state: 'progressing' }),
    cancel: async () => self.move({ state: 'canceled' }),
    move(part) {
      // Completed, canceled and failed are final. Later moves, such as resuming a canceled
      // download, change nothing and notify nobody.
      if (['completed', 'canceled', 'failed'].includes(progress.state)) return
      progress = { ...progress, ...part }
      // The place chosen by the app becomes the file's path unless the test gave one with this
      // move.
      if (progress.state === 'completed') progress.filePath ??= self.place
      // Goes through a copy, so a listener that subscribes or unsubscribes others meanwhile
      // doesn't change who hears this step.
      for (const listener of Array.from(listeners)) listener(progress)
    },
  }
  return self
}
