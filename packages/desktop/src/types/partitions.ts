import type { FileHandle } from 'node:fs/promises'
import type { Guest } from './guests.ts'

/** Cookies, storage and rules that guests of one partition share. `persist:<name>` outlives the app. */
export type Partitions = {
  /** The name is the one that the guests' elements were made with. Each call with it answers the same partition. */
  open(name: string): Partition
}

/**
 * Handlers of one kind are asked in the order in which they were added, and each `on…` answers a function that takes its handler away
 * again. They hold for the guests that are there and for all that come, from their first request on, and for their frames and workers.
 * What nobody asks about is neither held up nor looked at.
 */
export type Partition = {
  readonly name: string
  /**
   * Before anything is sent. The first verdict other than "pass" stands, and no further handler is asked. Files are asked for by their
   * `file:` address, and none is read unless a handler that takes files was asked.
   */
  beforeRequest(handler: (request: GuestRequest) => RequestVerdict | Promise<RequestVerdict>, only?: RequestFilter): () => void
  /** The request's headers as they are to be sent; nothing leaves them. What `setIdentity` sets needs no handler. */
  beforeHeaders(handler: (request: GuestRequest) => Header[] | undefined, only?: RequestFilter): () => void
  /** What the page sees of an answer's headers; nothing leaves them. The next handler gets what the one before made of them. */
  onHeaders(handler: (request: GuestRequest, answer: AnswerHead) => Header[] | undefined, only?: RequestFilter): () => void
  /** The first yes or no stands. Without one, the page may fill the screen and catch the pointer, and nothing else. */
  onPermission(handler: (ask: PermissionAsk) => PermissionAnswer | undefined | Promise<PermissionAnswer | undefined>): () => void
  /** A server or a proxy wants a name and a password. Without an answer the page shows what comes without them. */
  onSignIn(handler: (ask: SignInAsk) => Credentials | undefined | Promise<Credentials | undefined>): () => void
  /** Whether a page is shown although its certificate is not trusted. Asked for each connection that the browser makes. */
  onCertificate(handler: (ask: CertificateAsk) => boolean | Promise<boolean>): () => void
  /**
   * Where a download goes: a whole path, whose folder is there; nothing cancels it. It runs meanwhile and is put there, in place of what
   * is there, once it is complete. The first answered path stands. Without a handler nothing is downloaded.
   */
  onDownload(handler: (download: Download) => string | undefined | Promise<string | undefined>): () => void
  /** Downloads an address for the guest's page, with its cookies, as if it led to a file. */
  download(guest: Guest, address: string): Promise<void>
  /** These need a window, and one of its pages, for a moment when no guest of the partition is open. */
  cookies: {
    all(): Promise<Cookie[]>
    set(cookie: Cookie): Promise<void>
    remove(cookie: Pick<Cookie, 'name' | 'domain' | 'path'>): Promise<void>
  }
  /** Everything that is stored, or what is named; of one site, such as "https://example.com", or of all. */
  clear(what?: { kinds?: readonly StoredKind[]; origin?: string }): Promise<void>
  /** What the partition's pages and their requests say of the browser. For the next page that each guest loads. */
  setIdentity(identity: Identity): void
  /** Runs in every page and frame of the partition before its own scripts. */
  guestScript(script: GuestScript): RunningGuestScript
}

/** Connections that stay open, such as sockets, are asked about by nobody. */
export const REQUEST_KINDS = [
  'mainFrame',
  'subFrame',
  'stylesheet',
  'script',
  'image',
  'font',
  'media',
  'xhr',
  'ping',
  'cspReport',
  'other',
] as const
/** "mainFrame" is the guest's own page, "subFrame" the page of a frame in it. */
export type RequestKind = (typeof REQUEST_KINDS)[number]
export type RequestFilter = {
  kinds?: readonly RequestKind[]
  /** Only addresses of these schemes, such as "file:". */
  schemes?: readonly string[]
}

export type GuestRequest = {
  guest: Guest
  /** A file's is its `file:` address. */
  address: string
  method: string
  kind: RequestKind
  headers: Header[]
  /** Nothing for what no frame asked for, such as a worker's own requests. */
  frame?: GuestFrame
  /**
   * The address from which the document that asks was loaded, whatever its script made of it since. For a frame's page, that of the
   * page around it; for the guest's own page, that of the page before it. Nothing where there is none.
   */
  document?: string
  /** Tells that document from others of its address, before and after it. */
  documentId?: string
  /** Of a page: the `documentId` of what it asks for later. */
  pageId?: string
}
export type GuestFrame = { id: string; isMain: boolean }

/** A list, since a name may come more than once: two content policies stay two. */
export type Header = { name: string; value: string }
export type AnswerHead = { status: number; headers: Header[] }

export type RequestVerdict =
  | 'pass'
  | 'block'
  /** To another address; a `data:` address is answered with what it holds. */
  | { redirect: string }
  /** For a file: the very one that was judged, open, and null where none is. Whoever has the verdict closes it. */
  | { file: FileHandle | null }
  /** An answer of the app's own. */
  | { answer: { status?: number; headers?: Header[]; body: string | Uint8Array } }

const PERMISSIONS = ['audio', 'video', 'geolocation', 'notifications', 'fullscreen', 'pointerLock'] as const
export type Permission = (typeof PERMISSIONS)[number]
export type PermissionAsk = {
  guest: Guest
  /** The address of the page or frame that asks. */
  address: string
  /** One, except for a microphone and a camera that are asked for together. */
  kinds: Permission[]
  /** The guest's own page, unless a frame of it asks for a device. */
  frame: GuestFrame
}
/** Names of devices, as the system labels them, are opened in place of the ones that the page would get. */
export type PermissionAnswer = boolean | { devices: { audio?: string; video?: string } }

export type SignInAsk = {
  guest: Guest
  /** What was asked for when the sign-in was wanted. */
  address: string
  /** Who wants it, such as "https://example.com". */
  origin: string
  realm: string
  isProxy: boolean
  /** Aborts when the page no longer waits: it went elsewhere, stopped loading or is gone. */
  signal: AbortSignal
}
export type Credentials = { user: string; password: string }

export type CertificateAsk = {
  guest: Guest
  address: string
  /** As the browser names it, such as "net::ERR_CERT_AUTHORITY_INVALID". */
  error: string
  /** SHA-256 of the certificate in hexadecimal digits; empty when the server shows none to anybody else. */
  fingerprint: string
  /** Whether it is the certificate of the guest's own page, not of something in it. */
  isMainFrame: boolean
}

export type Cookie = {
  name: string
  value: string
  domain: string
  path: string
  /** Seconds since 1970; nothing for one that ends with the run. */
  expires?: number
  httpOnly?: boolean
  secure?: boolean
  sameSite?: 'Strict' | 'Lax' | 'None'
}

export const STORED_KINDS = ['cookies', 'cache', 'localStorage', 'indexedDB', 'fileSystems', 'serviceWorkers', 'cacheStorage'] as const
/** "cache" is the browser's own, which has no sites: it is cleared as a whole. */
export type StoredKind = (typeof STORED_KINDS)[number]

export type Identity = {
  userAgent?: string
  /** The preferred one first, such as ["de-CH", "en"]. */
  languages?: string[]
  /** What scripts and client hints are told, as `Emulation.setUserAgentOverride` takes it. */
  metadata?: {
    architecture: string
    bitness?: string
    brands?: { brand: string; version: string }[]
    fullVersion?: string
    fullVersionList?: { brand: string; version: string }[]
    mobile: boolean
    model: string
    platform: string
    platformVersion: string
    wow64?: boolean
  }
}

export type GuestScript = {
  /** The text of a function that is called with a `ScriptChannel`. It may use nothing from outside itself. */
  source: string
  /**
   * "own" by default: apart from the page's scripts, with the same document. "page": in their midst, for what has to change what they
   * call. Either way they reach neither the script nor its channel.
   */
  world?: 'own' | 'page'
}
/** What the script in the page is called with. Values are anything that JSON carries; the last listener hears them. */
export type ScriptChannel = {
  send(value: unknown): void
  onMessage(listener: (value: unknown) => void): void
  /** In the page's midst only: hears each stream of a microphone or camera that the frame was let open, before the page has it. */
  onDevices(listener: (stream: MediaStream) => void): void
}
export type RunningGuestScript = {
  onMessage(listener: (message: { guest: Guest; frame: GuestFrame; value: unknown }) => void): () => void
  /** To one frame of the guest, or to each. */
  send(guest: Guest, value: unknown, frame?: GuestFrame): void
  /** Pages that are loaded from now on are without it. */
  remove(): void
}

export type Download = {
  readonly id: string
  /** The address that was asked for, and the one that the file came from in the end. */
  readonly askedAddress: string
  readonly address: string
  /** As the server suggests it: a plain name without a folder, yet perhaps not one that the system allows. */
  readonly fileName: string
  /** Nothing when its page is gone already. */
  readonly guest: Guest | undefined
  /** How far it is. */
  progress(): DownloadProgress
  onProgress(listener: (progress: DownloadProgress) => void): () => void
  pause(): Promise<void>
  /** Goes on after a pause or an interruption. */
  resume(): Promise<void>
  cancel(): Promise<void>
}
/** "interrupted" waits for the connection and may go on; the last three are ends. */
type DownloadState = 'progressing' | 'interrupted' | 'completed' | 'canceled' | 'failed'
export type DownloadProgress = {
  state: DownloadState
  isPaused: boolean
  receivedBytes: number
  /** Nothing while it is not known. */
  totalBytes?: number
  /** Where the file is, once it is complete. */
  filePath?: string
}
