/**
 * The addresses under which windows load files, pictures and icons from the main process. They are answered by the app's private
 * host, whose address holds this run's secret: what is stored or shown is the address in the app's own scheme
 * (`tesselwick://site-icon/…`), and `drawableAddress` turns that into one a page can load.
 */
export const APP_PROTOCOL = 'tesselwick'

export const COMPUTER_FILE_HOST = 'computer-file'
export const DIRECTORY_ICON_HOST = 'directory-icon'
export const FILE_OPEN_ICON_HOST = 'file-open-icon'
export const SITE_ICON_HOST = 'site-icon'
export const CAPTURES_HOST = 'captures'
export const LIVE_PAGE_HOST = 'live-page'
const HOSTS: ReadonlySet<string> = new Set([COMPUTER_FILE_HOST, DIRECTORY_ICON_HOST, FILE_OPEN_ICON_HOST, SITE_ICON_HOST, CAPTURES_HOST])

/** Tells why the system refused a file: "account" or "system". A refusal without it is of the app's own data. */
export const COMPUTER_FILE_REFUSAL_HEADER = 'x-tesselwick-refusal'

/** The sizes, in pixels, at which thumbnails are kept. */
export const THUMBNAIL_SIZES = [64, 512, 1024] as const
export type ThumbnailSize = (typeof THUMBNAIL_SIZES)[number]
/** The width of a drawn page for a height of 1. */
export const PAGE_ASPECT = 0.78
type Theme = 'light' | 'dark'

let base = ''
/** Where the app's private host answers. Each process hands it over once at its start. */
export function provideAppFilesBase(address: string): void {
  base = address.replace(/\/$/, '')
}

/** A file's bytes. `version`, its modification time, lets the window keep them; any other value only makes the address a new one. */
export function getComputerFileUrl({ hostPath, version }: { hostPath: string; version?: number | string }): string {
  return fileAddress(hostPath, { version })
}

/** The picture that the app keeps of a file. Like every address here it is empty for a path that the host never serves. */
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

/** A sheet with frames of a video. */
export function getStoryboardUrl({ hostPath, version }: { hostPath: string; version?: number | string }): string {
  return fileAddress(hostPath, { storyboard: 1, version })
}

export const getSiteIconUrl = (host: string, theme: Theme): string => addressOf(SITE_ICON_HOST, [host], { theme })
/** `version`, the time of its last change, makes the address of an edited picture a new one. */
export const getCaptureUrl = (name: string, version: number, size?: 'thumb'): string => addressOf(CAPTURES_HOST, [name], { size, version })
/** The document in which a page that an agent writes is drawn. Its scripts see this address, so it holds no secret. */
export const getLivePageUrl = (): string => `${base.replace(/[^/]*$/, 'open')}/${LIVE_PAGE_HOST}/`

/** An address as a page can load it: one in the app's scheme becomes this run's, every other stays. */
export function drawableAddress(address: string): string {
  const own = new RegExp(`^${APP_PROTOCOL}://([^/?#]+)/(.*)$`, 'i').exec(address)
  return own && HOSTS.has(own[1].toLowerCase()) ? `${base}/at/${own[1].toLowerCase()}/${own[2]}` : address
}

/** Whether an address is a mark from the app directory, which is drawn inset like a site's icon. */
export const isDirectoryIconUrl = (address: string): boolean =>
  [`${APP_PROTOCOL}://`, ...(base ? [`${base}/at/`] : [])].some((start) => address.startsWith(`${start}${DIRECTORY_ICON_HOST}/`))

/** The file behind the address of a computer file, in this computer's own form, or nothing. */
export function hostPathOfComputerFileUrl(address: string): string | undefined {
  const prefix = `${base}/at/${COMPUTER_FILE_HOST}/`
  if (!address.startsWith(prefix)) return undefined
  try {
    return hostPathOfUrlPath(`/${decodeURIComponent(address.slice(prefix.length).split(/[?#]/, 1)[0])}`)
  } catch {
    // Not an address that a program wrote.
    return undefined
  }
}

/**
 * The path that a decoded address path names, or nothing: it must say where it leads, without steps up and without the doubled
 * separators by which shares are written. Whether the file may be served is for the main process to judge.
 */
function hostPathOfUrlPath(path: string): string | undefined {
  const isWindows = /^\/[a-z]:\//i.test(path)
  if (!path.startsWith('/') || path.includes('\0') || path.includes('//') || (isWindows && path.includes('\\'))) return undefined
  if (path.split('/').some((name) => name === '..' || name === '.')) return undefined
  return isWindows ? path.slice(1).replaceAll('/', '\\') : path
}

/** A relative address as a document at `documentUrl` means it, as long as it names a computer file too. */
export function computerFileBeside(documentUrl: string, relative: string): string | undefined {
  const beside = URL.parse(relative, documentUrl)?.href
  return beside && hostPathOfComputerFileUrl(beside) !== undefined ? beside : undefined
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
