import { isUtf8 } from 'node:buffer'
import { createHmac, randomBytes } from 'node:crypto'
import { constants, open, readFile, writeFile, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { mimes } from 'hono/utils/mime'
import type { Header } from '../../types/partitions.ts'
import { requestedRange } from '../origin.ts'

/** Guests can't load `file:` addresses. Local pages come from a host that doesn't exist, and their addresses are shown as usual. */
export const LOCAL_HOST = 'local-file.invalid'
export const LOCAL_PATTERN = `https://*.${LOCAL_HOST}/*`
/** The most that one response to a request for a range holds. The browser asks for the rest of a film when it gets there. */
const MOST_BYTES_OF_PART = 8 * 1024 * 1024
const MOST_BYTES = 256 * 1024 * 1024
const LONGEST_ADDRESS = 10_000

export type LocalFiles = {
  /** The address under which a guest loads this one. Only the addresses of files differ. */
  loadedAddress: (address: string) => string
  /** Whether a document of this host may load that file: only files in the document's folder or below it. */
  isWithinReach(loaded: string): boolean
}

/** Returns the address that people know, for one that a guest has loaded. */
export function originalAddress(loaded: string): string {
  return loaded.replace(/^(view-source:)?https:\/\/[0-9a-f]+\.local-file\.invalid(?=$|\/)/i, '$1file://')
}

/** Does the same for all addresses within a DevTools message, however deep. */
export function withShownAddresses(told: unknown): unknown {
  if (typeof told === 'string') return told.length < LONGEST_ADDRESS && told.includes(LOCAL_HOST) ? originalAddress(told) : told
  if (typeof told !== 'object' || told === null) return told
  let changed: Record<string, unknown> | unknown[] | undefined
  for (const [key, value] of Object.entries(told)) {
    const shown = withShownAddresses(value)
    if (shown === value) continue
    changed ??= Array.isArray(told) ? [...(told as unknown[])] : { ...told }
    Object.assign(changed, { [key]: shown })
  }
  return changed ?? told
}

export const isLocal = (loaded: string) => originalAddress(loaded) !== loaded

/**
 * Each folder's pages have a host of their own. So pages can't read what those of another folder have stored, nor send requests in their
 * name: the secret keeps them from guessing the host. The secret is kept in the profile, like the data that the pages store. Downloaded
 * files have nothing to do with each other, so there each page has its own host.
 */
export function createLocalFiles(secret: Buffer, downloads: string, keptName = (place: string): string => place): LocalFiles {
  const spelled = (pathname: string) => decodeURIComponent(pathname).toLowerCase()
  const dropped = `${spelled(pathToFileURL(downloads).pathname)}/`
  const isDropped = (pathname: string) => {
    try {
      return spelled(pathname).startsWith(dropped)
    } catch {
      return false // The address isn't the path of a file.
    }
  }
  /** Where the folder or page of each host was last. */
  const places = new Map<string, string>()
  return {
    loadedAddress(address) {
      const url = URL.parse(originalAddress(address))
      if (url?.protocol !== 'file:' || url.host) return address
      const { hash, pathname, search } = url
      const place = isDropped(pathname) ? pathname : pathname.slice(0, pathname.lastIndexOf('/') + 1)
      const host = `${createHmac('sha256', secret).update(keptName(place)).digest('hex').slice(0, 40)}.${LOCAL_HOST}`
      places.set(host, place)
      return `https://${host}${pathname}${search}${hash}`
    },
    isWithinReach(loaded) {
      const { host, pathname } = new URL(loaded)
      const place = places.get(host)
      return place !== undefined && (pathname === place || (place.endsWith('/') && pathname.startsWith(place)))
    },
  }
}

export async function openLocalSecret(folder: string): Promise<Buffer> {
  const file = path.join(folder, 'local-pages')
  const known = await readFile(file).catch(() => undefined)
  if (known?.length === 32) return known
  const secret = randomBytes(32)
  // If this fails, data stored by local pages is lost at the next start.
  await writeFile(file, secret, { mode: 0o600 }).catch(() => {})
  return secret
}

type LocalAnswer = { status: number; headers: Header[]; body: Uint8Array }

/** Opening a named pipe would otherwise block for ever. */
const READ_FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)
const MISSING: LocalAnswer = { status: 404, headers: [], body: Buffer.alloc(0) }

/**
 * Reads a file or the requested part of it. Uses `given` if there is one, and closes it; otherwise opens the file that the address names.
 */
export async function readLocal(address: string, headers: Header[], given?: FileHandle | null): Promise<LocalAnswer> {
  if (given === null) return MISSING
  try {
    const { href, pathname } = new URL(address)
    const file = given ?? (await open(fileURLToPath(href.replace(/[?#].*$/, '')), READ_FLAGS))
    try {
      const info = await file.stat()
      if (!info.isFile()) return MISSING
      const wanted = requestedRange(headers.find(({ name }) => name.toLowerCase() === 'range')?.value, info.size)
      if (wanted === 'outside') return { ...MISSING, status: 416, headers: [{ name: 'content-range', value: `bytes */${info.size}` }] }
      if (!wanted && info.size > MOST_BYTES) return { ...MISSING, status: 413 }
      const start = wanted?.start ?? 0
      const end = wanted ? Math.min(wanted.end, start + MOST_BYTES_OF_PART) : info.size
      const bytes = Buffer.alloc(end - start)
      const { bytesRead } = await file.read(bytes, 0, bytes.length, start)
      const body = bytes.subarray(0, bytesRead)
      return {
        status: wanted ? 206 : 200,
        headers: [
          { name: 'content-type', value: typeOf(pathname, body) },
          { name: 'accept-ranges', value: 'bytes' },
          { name: 'cache-control', value: 'no-store' },
          // Nobody else may learn a folder's host.
          { name: 'referrer-policy', value: 'same-origin' },
          ...(wanted ? [{ name: 'content-range', value: `bytes ${start}-${start + bytesRead - 1}/${info.size}` }] : []),
        ],
        body,
      }
    } finally {
      await file.close()
    }
  } catch {
    return MISSING // The file doesn't exist, can't be read, or its path isn't valid on this system.
  }
}

/** If a page doesn't declare its encoding, treat it as the browser treats such a file: as UTF-8 if it is valid UTF-8. */
function typeOf(pathname: string, body: Buffer): string {
  const [type] = (mimes[path.extname(pathname).slice(1).toLowerCase()] ?? 'application/octet-stream').split(';', 1)
  const isText = /^text\/|javascript|json|xml/.test(type)
  const saysItself = type === 'text/html' && /<meta[^>]+charset/i.test(body.subarray(0, 1024).toString('latin1'))
  return isText && !saysItself && isUtf8(body) ? `${type}; charset=utf-8` : type
}
