import { isUtf8 } from 'node:buffer'
import { createHmac, randomBytes } from 'node:crypto'
import { constants, open, readFile, writeFile, type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { mimes } from 'hono/utils/mime'
import type { Header } from '../../types/partitions.ts'
import { rangeOf } from '../origin.ts'

/** No guest may load a `file:` address. Its pages come from a host that does not exist, and say where they are in the usual way. */
export const LOCAL_HOST = 'local-file.invalid'
export const LOCAL_PATTERN = `https://*.${LOCAL_HOST}/*`
/** Of an answer to somebody who asks for parts: the browser asks for the rest of a film when it gets there. */
const MOST_BYTES_OF_PART = 8 * 1024 * 1024
const MOST_BYTES = 256 * 1024 * 1024
const LONGEST_ADDRESS = 10_000

export type LocalFiles = {
  /** Where a guest loads an address from: the same one, unless it names a file. */
  loadedAddress: (address: string) => string
  /** Whether a document of this host may ask for that file: one in its folder or below it. */
  isWithinReach(loaded: string): boolean
}

/** The address as people know it, for one that a guest has loaded. */
export function shownAddress(loaded: string): string {
  return loaded.replace(/^(view-source:)?https:\/\/[0-9a-f]+\.local-file\.invalid(?=$|\/)/i, '$1file://')
}

/** The same for whatever DevTools tells of a page, however deep the addresses lie in it. */
export function withShownAddresses(told: unknown): unknown {
  if (typeof told === 'string') return told.length < LONGEST_ADDRESS && told.includes(LOCAL_HOST) ? shownAddress(told) : told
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

export const isLocal = (loaded: string) => shownAddress(loaded) !== loaded

/**
 * Each folder's pages have a host of their own, so that those of one folder find nothing that another's have stored, and cannot ask in
 * their name: the secret keeps them from knowing it. It stays with the profile, as what the pages store does. What lies among the
 * downloads has nothing to do with its neighbours: there each page has its own.
 */
export function createLocalFiles(secret: Buffer, downloads: string): LocalFiles {
  const spelled = (pathname: string) => decodeURIComponent(pathname).toLowerCase()
  const dropped = `${spelled(pathToFileURL(downloads).pathname)}/`
  const isDropped = (pathname: string) => {
    try {
      return spelled(pathname).startsWith(dropped)
    } catch {
      return false // No path of a file.
    }
  }
  const hostOf = (pathname: string) => {
    const place = isDropped(pathname) ? pathname : pathname.slice(0, pathname.lastIndexOf('/') + 1)
    return `${createHmac('sha256', secret).update(place).digest('hex').slice(0, 40)}.${LOCAL_HOST}`
  }
  return {
    loadedAddress(address) {
      const url = URL.parse(shownAddress(address))
      if (url?.protocol !== 'file:' || url.host) return address
      return `https://${hostOf(url.pathname)}${url.pathname}${url.search}${url.hash}`
    },
    isWithinReach(loaded) {
      const { host, pathname } = new URL(loaded)
      for (let folder = pathname; folder.includes('/'); folder = folder.slice(0, folder.lastIndexOf('/')))
        if (hostOf(folder) === host) return true
      return false
    },
  }
}

export async function openLocalSecret(folder: string): Promise<Buffer> {
  const file = path.join(folder, 'local-pages')
  const known = await readFile(file).catch(() => undefined)
  if (known?.length === 32) return known
  const secret = randomBytes(32)
  // Where that fails, what local pages store is not found again.
  await writeFile(file, secret, { mode: 0o600 }).catch(() => {})
  return secret
}

type LocalAnswer = { status: number; headers: Header[]; body: Uint8Array }

/** A pipe in a file's place would hold the reader for ever. */
const READ_FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)
const MISSING: LocalAnswer = { status: 404, headers: [], body: Buffer.alloc(0) }

/** Reads a file, or the part of it that is asked for: the open one that it is given, which it closes, or the one that the address names. */
export async function readLocal(address: string, headers: Header[], given?: FileHandle | null): Promise<LocalAnswer> {
  if (given === null) return MISSING
  try {
    const { href, pathname } = new URL(address)
    const file = given ?? (await open(fileURLToPath(href.replace(/[?#].*$/, '')), READ_FLAGS))
    try {
      const info = await file.stat()
      if (!info.isFile()) return MISSING
      const wanted = rangeOf(headers.find(({ name }) => name.toLowerCase() === 'range')?.value, info.size)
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
          // Nobody else learns the host of a folder.
          { name: 'referrer-policy', value: 'same-origin' },
          ...(wanted ? [{ name: 'content-range', value: `bytes ${start}-${start + bytesRead - 1}/${info.size}` }] : []),
        ],
        body,
      }
    } finally {
      await file.close()
    }
  } catch {
    return MISSING // Not there, not to be read, or no path of this system.
  }
}

/** A page that does not say how it is written is read as the browser reads such a file: as UTF-8 where it is. */
function typeOf(pathname: string, body: Buffer): string {
  const [type] = (mimes[path.extname(pathname).slice(1).toLowerCase()] ?? 'application/octet-stream').split(';', 1)
  const isText = /^text\/|javascript|json|xml/.test(type)
  const saysItself = type === 'text/html' && /<meta[^>]+charset/i.test(body.subarray(0, 1024).toString('latin1'))
  return isText && !saysItself && isUtf8(body) ? `${type}; charset=utf-8` : type
}
