import type { FileHandle } from 'node:fs/promises'
import type { Guest } from './guests.ts'

/** Cookies, storage and rules that the guests of one partition share. A partition named `persist:<name>` is kept when the app ends. */
export type Partitions = {
  /** Returns the partition with which guests' elements of the same name were created. Each call returns the same one. */
  open(name: string): Partition
}

/**
 * Handlers of one kind are asked in the order in which they were added. Each `on…` returns a function that removes its handler. Handlers
 * apply to existing and future guests, from their first request on, and to their frames and workers. Requests for which there is no handler
 * are neither delayed nor inspected.
 */
export type Partition = {
  readonly name: string
  /**
   * Asked before anything is sent. The first verdict other than "pass" counts, and no further handler is asked. Requests for files have a
   * `file:` address, and no file is read unless a handler for files was asked.
   */
  beforeRequest(handler: (request: GuestRequest) => RequestVerdict | Promise<RequestVerdict>, only?: RequestFilter): () => void
  /** Returns the headers to send, or undefined to leave them unchanged. What `setIdentity` sets needs no handler. */
  beforeHeaders(handler: (request: GuestRequest) => Header[] | undefined, only?: RequestFilter): () => void
  /**
   * Returns the response headers that the page sees, or undefined to leave them unchanged. Each handler gets the headers from the one
   * before.
   */
  onHeaders(handler: (request: GuestRequest, answer: AnswerHead) => Header[] | undefined, only?: RequestFilter): () => void
  /** The first yes or no counts. Without one, the page may only use full screen and pointer lock. */
  onPermission(handler: (ask: PermissionAsk) => PermissionAnswer | undefined | Promise<PermissionAnswer | undefined>): () => void
  /**
   * Ends what all pages of the partition's sites at these addresses capture with the given devices, whatever their scripts do. A page that
   * asks for a device afterwards gets it as before. `kinds` is called once pages have opened what they were allowed until now.
   */
  endCaptures(addresses: readonly string[], kinds: () => readonly DeviceKind[]): Promise<void>
  /**
   * A server or a proxy asks for a name and a password. Without an answer, the page shows the response for visitors who aren't signed in.
   */
  onSignIn(handler: (ask: SignInQuestion) => Credentials | undefined | Promise<Credentials | undefined>): () => void
  /** Whether to show a page although its certificate isn't trusted. Asked for each connection that the browser makes. */
  onCertificate(handler: (ask: CertificateAsk) => boolean | Promise<boolean>): () => void
  /**
   * Returns the place for a download, or undefined to cancel it. The download runs meanwhile. The first place that a handler returns counts.
   * Without a handler nothing is downloaded.
   */
  onDownload(handler: (download: Download) => DownloadPlace | undefined | Promise<DownloadPlace | undefined>): () => void
  /** Downloads an address for the guest's page, with its cookies, whatever the address leads to. */
  download(guest: Guest, address: string): Promise<void>
  /** If no guest of the partition is open, these need a window, and briefly one of its pages. */
  cookies: {
    all(): Promise<Cookie[]>
    set(cookie: Cookie): Promise<void>
    remove(cookies: readonly Pick<Cookie, 'name' | 'domain' | 'path'>[]): Promise<void>
    /**
     * Keeps the cookies that would end with the run until their sites end them, as browsers do that open their tabs again. Leaves out those
     * that are new since the last call, because their sites may still be replacing them. Returns whether there are any of these.
     */
    keepAll(): Promise<boolean>
  }
  /** Clears all stored data, or the given kinds, of one site, such as "https://example.com", or of all. */
  clear(what?: { kinds?: readonly StoredKind[]; origin?: string }): Promise<void>
  /** How the browser presents itself to the partition's pages and in their requests. Applies from the next page that each guest loads. */
  setIdentity(identity: Identity): void
  /** Runs in every page and frame of the partition before its own scripts. */
  guestScript(script: GuestScript): RunningGuestScript
}

/** Connections that stay open, such as sockets, aren't passed to the handlers. */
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
  /** For a file, its `file:` address. */
  address: string
  method: string
  kind: RequestKind
  headers: Header[]
  /** Missing if the request doesn't come from a frame, for example if a worker sent it. */
  frame?: GuestFrame
  /**
   * The address from which the requesting document was loaded, even if its script has changed it since. For a frame's page, this is the
   * page around it; for the guest's own page, the page before it. Missing if there is none.
   */
  document?: string
  /** Distinguishes the document from earlier and later ones at the same address. */
  documentId?: string
  /** For a page: the `documentId` that its own requests will have. */
  pageId?: string
}
export type GuestFrame = { id: string; isMain: boolean }

/** Headers are a list, since a name may occur more than once: two content policies must stay two. */
export type Header = { name: string; value: string }
export type AnswerHead = { status: number; headers: Header[] }

export type RequestVerdict =
  | 'pass'
  | 'block'
  /** Redirects to another address. For a `data:` address, the page gets its content. */
  | { redirect: string }
  /** For a file: the open file that was judged, or null if there is none. Whoever gets the verdict closes it. */
  | { file: FileHandle | null }
  /** Answers the request with the app's own response. */
  | { answer: { status?: number; headers?: Header[]; body: string | Uint8Array } }

const PERMISSIONS = ['audio', 'video', 'geolocation', 'notifications', 'fullscreen', 'pointerLock'] as const
export type Permission = (typeof PERMISSIONS)[number]
export type DeviceKind = Extract<Permission, 'audio' | 'video'>
export type PermissionAsk = {
  guest: Guest
  /** The address of the page or frame that asks. */
  address: string
  /** A single kind, unless a page asks for a microphone and a camera together. */
  kinds: Permission[]
  /** The guest's own page, unless a frame in it asks for a device. */
  frame: GuestFrame
}
/** Devices are named by the system's labels. They are opened instead of the ones that the page would get. */
export type PermissionAnswer = boolean | { devices: { audio?: string; video?: string } }

export type SignInQuestion = {
  guest: Guest
  /** The address whose request led to the sign-in. */
  address: string
  /** Who asks for the sign-in, such as "https://example.com". */
  origin: string
  realm: string
  isProxy: boolean
  /** Aborts when the page stops waiting, because it navigated, stopped loading or is gone. */
  signal: AbortSignal
}
export type Credentials = { user: string; password: string }

export type CertificateAsk = {
  guest: Guest
  address: string
  /** The browser's name for the error, such as "net::ERR_CERT_AUTHORITY_INVALID". */
  error: string
  /** The certificate's SHA-256 in hexadecimal digits. Empty if the app's own connection didn't get a certificate. */
  fingerprint: string
  /** Whether the certificate belongs to the guest's own page, and not to something in it. */
  isMainFrame: boolean
}

export type Cookie = {
  name: string
  value: string
  domain: string
  path: string
  /** Seconds since 1970. Missing for a cookie that ends with the run. */
  expires?: number
  httpOnly?: boolean
  secure?: boolean
  sameSite?: 'Strict' | 'Lax' | 'None'
}

export const STORED_KINDS = ['cookies', 'cache', 'localStorage', 'indexedDB', 'fileSystems', 'serviceWorkers', 'cacheStorage'] as const
/** "cache" is the browser's own cache. It isn't divided by site, so it can only be cleared as a whole. */
export type StoredKind = (typeof STORED_KINDS)[number]

export type Identity = {
  userAgent?: string
  /** The preferred one first, such as ["de-CH", "en"]. */
  languages?: string[]
  /** What scripts and client hints report, as `Emulation.setUserAgentOverride` takes it. */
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
  /** The source of a function that is called with a `ScriptChannel`. It may use nothing from outside itself. */
  source: string
  /**
   * "own" by default: isolated from the page's scripts, with the same document. "page": in the same world as them, for scripts that must
   * change functions that the page calls. In both, the page can reach neither the script nor its channel.
   */
  world?: 'own' | 'page'
}
/** The argument of the script in the page. Values are anything that JSON can hold. Only the last listener is called. */
export type ScriptChannel = {
  send(value: unknown): void
  onMessage(listener: (value: unknown) => void): void
  /**
   * Only in the "page" world: called with each stream of a microphone or camera that the frame was allowed to open, before the page gets
   * it.
   */
  onDevices(listener: (stream: MediaStream) => void): void
}
export type RunningGuestScript = {
  onMessage(listener: (message: { guest: Guest; frame: GuestFrame; value: unknown }) => void): () => void
  /** Sends a value to one frame of the guest, or to all of them. */
  send(guest: Guest, value: unknown, frame?: GuestFrame): void
  /** Keeps the script out of pages that load from now on. */
  remove(): void
}

/** The app puts finished files in their places itself: only it knows where a program may have put a link. */
export type DownloadPlace = {
  path: string
  /** Takes the finished file out of the browser's folder. Returns the path that it got. */
  put: (finished: string) => Promise<string>
}

export type Download = {
  readonly id: string
  /** The requested address, and the one that the file finally came from. */
  readonly askedAddress: string
  readonly address: string
  /** The name that the server suggests: a plain name without a folder, but perhaps not one that the system allows. */
  readonly fileName: string
  /** Undefined if the page is already gone. */
  readonly guest: Guest | undefined
  progress(): DownloadProgress
  onProgress(listener: (progress: DownloadProgress) => void): () => void
  pause(): Promise<void>
  /** Continues after a pause or an interruption. */
  resume(): Promise<void>
  cancel(): Promise<void>
}
/** "interrupted" waits for the connection and may continue. The last three are final. */
type DownloadState = 'progressing' | 'interrupted' | 'completed' | 'canceled' | 'failed'
export type DownloadProgress = {
  state: DownloadState
  isPaused: boolean
  receivedBytes: number
  /** Missing while it is unknown. */
  totalBytes?: number
  /** Where the file is, once it is complete. */
  filePath?: string
  /** Set if it failed because the disk is full. */
  isDiskFull?: true
}
