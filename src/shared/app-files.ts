/**
 * The addresses under which windows load files, pictures and icons from the main process. The app's private host answers them, and its
 * address contains this run's secret. So addresses are stored and shown in the app's own scheme (`tesselwick://site-icon/…`), and
 * `drawableAddress` converts them to ones that a page can load.
 */
export const APP_PROTOCOL = 'tesselwick'

export const COMPUTER_FILE_HOST = 'computer-file'
export const DIRECTORY_ICON_HOST = 'directory-icon'
export const FILE_OPEN_ICON_HOST = 'file-open-icon'
export const SITE_ICON_HOST = 'site-icon'
export const CAPTURES_HOST = 'captures'
export const LIVE_PAGE_HOST = 'live-page'
const HOSTS: ReadonlySet<string> = new Set([COMPUTER_FILE_HOST, DIRECTORY_ICON_HOST, FILE_OPEN_ICON_HOST, SITE_ICON_HOST, CAPTURES_HOST])

/**
 * Says why the system refused a file: "account" or "system". Without this header, the file was refused because it is part of the app's own
 * data. In the answer that there is no such file, "folder" says that there is a folder.
 */
export const COMPUTER_FILE_REFUSAL_HEADER = 'x-tesselwick-refusal'

/** The sizes of stored thumbnails, in pixels. In the largest, the small print of a scanned page can be read. */
export const THUMBNAIL_SIZES = [64, 512, 1024, 4096] as const
export type ThumbnailSize = (typeof THUMBNAIL_SIZES)[number]
/** Whether windows can't read such a picture themselves. They show its largest thumbnail instead. */
export const isShownAsThumbnail = (name: string): boolean => /\.(?:tiff?|hei[cf])$/i.test(name)
/** The width of a page's picture relative to its height. */
export const PAGE_ASPECT = 0.78
type Theme = 'light' | 'dark'

let base = ''
/** Sets the address of the app's private host. Each process calls this once as it starts. */
export function provideAppFilesBase(address: string): void {
  base = address.replace(/\/$/, '')
}

/** What the system says about a file. Packages are folders and have no size of their own. */
type FileState = { kind?: 'file' | 'folder'; modifiedAt: number; size?: number; changedAt?: number }

/**
 * Tells one state of a file from all others at its path. Its time alone doesn't: files from an archive or a camera can share theirs. The
 * system sets the time of change itself, also when a file gets another name.
 */
export function fileVersionOf(file: FileState): string
export function fileVersionOf(file: Partial<FileState>): string | undefined
export function fileVersionOf({ changedAt, kind, modifiedAt, size }: Partial<FileState>): string | undefined {
  if (modifiedAt === undefined) return undefined
  return kind === 'folder' || size === undefined ? String(modifiedAt) : [modifiedAt, size, changedAt].join('-')
}

/**
 * Returns the address of a file's content. If `version` is its current one (`fileVersionOf`) or its modification time, which is all that
 * chats know, the window may cache the file. Any other value only makes the address different.
 */
export function getComputerFileUrl({ hostPath, version }: { hostPath: string; version?: number | string }): string {
  return fileAddress(hostPath, { version })
}

/** The version in the address of a file. It begins with the time when the file was written. */
export const fileVersionIn = (address: string): string | undefined =>
  URL.parse(address, 'https://localhost')?.searchParams.get('version') ?? undefined

/** Returns the address of the app's thumbnail for a file. Like all addresses here, it is empty for paths that the host never serves. */
export function getComputerThumbnailUrl({
  hostPath,
  size,
  theme,
  version,
}: {
  hostPath: string
  size: ThumbnailSize
  theme: Theme
  version?: number | string
}): string {
  return fileAddress(hostPath, { thumbnail: size, theme, version })
}

/** Returns the address of a picture with several frames of a video. */
export function getStoryboardUrl({ hostPath, version }: { hostPath: string; version?: number | string }): string {
  return fileAddress(hostPath, { storyboard: 1, version })
}

export const getSiteIconUrl = (host: string, theme: Theme): string => addressOf(SITE_ICON_HOST, [host], { theme })
/** `version` is the time of the last change. It gives an edited picture a new address. */
export const getCaptureUrl = (name: string, version: number, size?: 'thumb'): string => addressOf(CAPTURES_HOST, [name], { size, version })
/**
 * Returns the address of the document in which the app shows a page while an agent is writing it. Its scripts can see this address, so it
 * contains no secret.
 */
export const getLivePageUrl = (): string => `${base.replace(/[^/]*$/, 'open')}/${LIVE_PAGE_HOST}/`

/** Converts an address in the app's scheme to one that pages can load in this run. Leaves all others unchanged. */
export function drawableAddress(address: string): string {
  const own = new RegExp(`^${APP_PROTOCOL}://([^/?#]+)/(.*)$`, 'i').exec(address)
  return own && HOSTS.has(own[1].toLowerCase()) ? `${base}/at/${own[1].toLowerCase()}/${own[2]}` : address
}

/** Whether an address is an icon from the app directory. It is shown with a margin, like a site's icon. */
export const isDirectoryIconUrl = (address: string): boolean =>
  [`${APP_PROTOCOL}://`, ...(base ? [`${base}/at/`] : [])].some((start) => address.startsWith(`${start}${DIRECTORY_ICON_HOST}/`))

/** The start of the private host's addresses in any run. Documents may still have some of earlier ones. */
const OF_ANY_RUN = /^https?:\/\/files\.localhost(?::\d+)?\/[^/]+\/at\//i

/** Returns the path of a computer file's address, in this computer's own notation, or undefined. The address may be from an earlier run. */
export function hostPathOfComputerFileUrl(address: string): string | undefined {
  const start = address.startsWith(`${base}/at/`) ? `${base}/at/` : (OF_ANY_RUN.exec(address)?.[0] ?? '')
  const prefix = `${start}${COMPUTER_FILE_HOST}/`
  if (!start || !address.startsWith(prefix)) return undefined
  try {
    return hostPathOfUrlPath(`/${decodeURIComponent(address.slice(prefix.length).split(/[?#]/, 1)[0])}`)
  } catch {
    // The address is malformed.
    return undefined
  }
}

/**
 * Returns the path for a decoded address, or undefined. The path must not contain "..", nor the double separators of network shares. The
 * main process decides whether the file may be served.
 */
function hostPathOfUrlPath(path: string): string | undefined {
  const isWindows = /^\/[a-z]:\//i.test(path)
  if (!path.startsWith('/') || path.includes('\0') || path.includes('//') || (isWindows && path.includes('\\'))) return undefined
  if (path.split('/').some((name) => name === '..' || name === '.')) return undefined
  return isWindows ? path.slice(1).replaceAll('/', '\\') : path
}

/** Resolves a relative address in the document at `documentUrl`, if the result is also a file on this computer. */
export function computerFileBeside(documentUrl: string, relative: string): string | undefined {
  const hostPath = hostPathOfComputerFileUrl(URL.parse(relative, documentUrl)?.href ?? '')
  return hostPath === undefined ? undefined : getComputerFileUrl({ hostPath })
}

function fileAddress(hostPath: string, query: Record<string, string | number | undefined>): string {
  const isWindows = /^[a-z]:[/\\]/i.test(hostPath)
  const path = isWindows ? `/${hostPath.replaceAll('\\', '/')}` : hostPath
  return hostPathOfUrlPath(path) === undefined ? '' : addressOf(COMPUTER_FILE_HOST, path.slice(1).split('/'), query)
}

function addressOf(host: string, names: string[], query: Record<string, string | number | undefined> = {}): string {
  const given = Object.entries(query).flatMap(([key, value]) => (value === undefined ? [] : [[key, String(value)]]))
  const search = given.length ? `?${new URLSearchParams(given)}` : ''
  return `${base}/at/${host}/${names.map(encodeURIComponent).join('/')}${search}`
}
