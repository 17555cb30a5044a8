import type { Guest } from './guests.ts'

/** Cookies, storage and rules that guests of one partition share. `persist:<name>` outlives the app. */
export type Partitions = { open(name: string): Partition }

export type Partition = {
  readonly name: string
  /** Before anything is sent: answer to block or redirect. */
  beforeRequest(handler: (request: GuestRequest) => RequestVerdict | Promise<RequestVerdict>): () => void
  beforeHeaders(handler: (request: GuestRequest) => Record<string, string> | undefined): () => void
  onHeaders(handler: (request: GuestRequest, headers: Record<string, string>) => Record<string, string> | undefined): () => void
  onPermission(handler: (ask: { guest: Guest; address: string; permission: string }) => Promise<boolean>): () => void
  onSignIn(
    handler: (ask: { guest: Guest; address: string; realm: string }) => Promise<{ user: string; password: string } | undefined>,
  ): () => void
  /** Whether a page is shown although its certificate is not trusted. */
  onCertificate(handler: (ask: { guest: Guest; address: string; error: string; fingerprint: string }) => Promise<boolean>): () => void
  onDownload(handler: (download: Download) => void): () => void
  cookies: {
    all(): Promise<Cookie[]>
    set(cookie: Cookie): Promise<void>
    remove(cookie: Pick<Cookie, 'name' | 'domain' | 'path'>): Promise<void>
  }
  clear(since?: Date): Promise<void>
  setIdentity(identity: { userAgent?: string; languages?: string[] }): void
  /** Runs in every page of the partition before its own scripts, apart from them. */
  guestScript(source: string): () => void
}

export type GuestRequest = { guest: Guest; address: string; method: string; kind: string; headers: Record<string, string> }
export type RequestVerdict = 'pass' | 'block' | { redirect: string }
export type Cookie = {
  name: string
  value: string
  domain: string
  path: string
  expires?: number
  httpOnly?: boolean
  secure?: boolean
  sameSite?: 'Strict' | 'Lax' | 'None'
}

export type Download = {
  readonly id: string
  readonly address: string
  readonly fileName: string
  readonly guest: Guest | undefined
  onProgress(listener: (progress: DownloadProgress) => void): () => void
  pause(): Promise<void>
  resume(): Promise<void>
  cancel(): Promise<void>
}
export type DownloadProgress = {
  state: 'running' | 'paused' | 'done' | 'cancelled'
  receivedBytes: number
  totalBytes?: number
  filePath?: string
}
