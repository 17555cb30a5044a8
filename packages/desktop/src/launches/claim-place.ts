import { createHash, randomBytes } from 'node:crypto'
import {
  chmodSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import type { Server } from 'node:net'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { handOver, listen, type LaunchMessage } from './hand-over.ts'

/** The first launch may still be busy starting. */
const ANSWER_WITHIN_MS = 10_000
const TRY_AGAIN_MS = 30
/** The longest path of a socket on macOS, which has the lowest limit: 104 bytes including the zero at the end. */
const MAX_PATH_BYTES = 103
/** What is added to the folder's path: a name, a number or a random text, and the dots. */
const OWN_PATH_BYTES = 40

type PlaceOptions = {
  folder: string
  name: string
  platform?: NodeJS.Platform
  message: LaunchMessage
  onMessage: (message: LaunchMessage) => void
  answerWithinMs?: number
}
type Place = { release: () => Promise<void> }

/** How to find the process that holds the place, and how to take the place once that process has ended. */
type Claim = {
  holder(): string | undefined
  /** Undefined if another process was faster. */
  take(onMessage: PlaceOptions['onMessage']): Promise<Server | undefined>
}

/** Claims the only place of this name. Returns undefined if another process holds it and has taken the message. */
export async function claimPlace(options: PlaceOptions): Promise<Place | undefined> {
  const { platform = process.platform } = options
  if (platform === 'win32') return claimBy(claimPipe(options), options)
  const place = folderForSockets(options.folder, OWN_PATH_BYTES)
  try {
    return await claimBy(claimSocket(options, place), options)
  } catch (error) {
    // Home folders on a server may hold no sockets or links. Each launch finds that out, so all meet in the other folder.
    if (!NOT_THERE.has((error as NodeJS.ErrnoException).code) || place === shortPlace()) throw error
    return claimBy(claimSocket(options, shortPlace()), options)
  }
}

/** The answers of disks that can't hold a socket or a link. */
const NOT_THERE = new Set<string | undefined>(['EPERM', 'ENOTSUP', 'EOPNOTSUPP'])

async function claimBy(claim: Claim, options: PlaceOptions): Promise<Place | undefined> {
  const { answerWithinMs = ANSWER_WITHIN_MS } = options
  for (const latest = Date.now() + answerWithinMs; Date.now() < latest; await wait(TRY_AGAIN_MS)) {
    const holder = claim.holder()
    const answer = holder === undefined ? 'gone' : await handOver(holder, options.message, latest - Date.now())
    if (answer === 'taken') return undefined
    const server = answer === 'gone' ? await claim.take(options.onMessage) : undefined
    if (server) return { release: () => new Promise((resolve) => void server.close(() => resolve())) }
  }
  throw new Error('Tesselwick is already running with this workspace, but does not answer. End it, or log out and in, then start again.')
}

/**
 * Each holder listens on its own socket, to which a link with the next number leads. Creating a link fails if it already exists, so of
 * several processes that find the last holder dead, exactly one succeeds it. The last links stay when their process ends. Otherwise a
 * process that looked a moment too early could take an older number.
 */
function claimSocket({ folder, name }: PlaceOptions, place: string): Claim {
  makePrivate(place)
  const key = hashOf(folder, name)
  const linkOf = (number: number) => path.join(place, `${key}.${number}`)
  const numbers = () =>
    readdirSync(place)
      .filter((file) => file.startsWith(`${key}.`) && /^\d+$/.test(file.slice(key.length + 1)))
      .map((file) => Number(file.slice(key.length + 1)))
      .toSorted((a, b) => b - a)
  let last = 0

  return {
    holder() {
      last = numbers()[0] ?? 0
      return last ? linkOf(last) : undefined
    },
    async take(onMessage) {
      const number = last + 1
      const socket = `${key}-${randomBytes(6).toString('hex')}`
      const server = await listen(path.join(place, socket), onMessage)
      // Nothing is awaited between here and the return, so no message arrives before this process holds the place.
      try {
        if (!linkTo(socket, linkOf(number))) return void server.close()
      } catch (error) {
        server.close()
        throw error
      }
      const [highest, , ...older] = numbers()
      if (highest !== number) {
        rmSync(linkOf(number), { force: true })
        return void server.close()
      }
      for (const old of older) {
        rmSync(path.join(place, readlinkSync(linkOf(old))), { force: true })
        rmSync(linkOf(old), { force: true })
      }
      return server
    },
  }
}

/** Returns the folder, or a private one with a shorter path if a socket with so many more bytes in its path couldn't be made there. */
export function folderForSockets(folder: string, bytesBehind: number): string {
  if (process.platform === 'win32' || Buffer.byteLength(folder) + bytesBehind <= MAX_PATH_BYTES) return folder
  makePrivate(shortPlace())
  return shortPlace()
}

/** Other accounts may have taken some of these names, by accident or on purpose. So there are several to choose from. */
const SHORT_PLACES = 20

/**
 * Anybody who can write to this folder could pretend to be the running app, and receive what the next launch was to open. So it must belong
 * to the person: the first such folder, so that each launch finds the same one, or otherwise the first free name.
 */
export function shortPlace(root = '/tmp'): string {
  const account = process.getuid?.()
  const places = Array.from({ length: SHORT_PLACES }, (_, index) => `${root}/tesselwick-${account}${index ? `-${index + 1}` : ''}`)
  const found = places.map((place) => lstatSync(place, { throwIfNoEntry: false }))
  const own = found.findIndex((state) => state?.isDirectory() && state.uid === account)
  return places[own < 0 ? Math.max(0, found.indexOf(undefined)) : own]
}

function linkTo(target: string, link: string): boolean {
  try {
    symlinkSync(target, link)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}

/** A pipe's name becomes free when its process ends. So that others can't guess it, it contains a secret of the person. */
function claimPipe({ folder, name }: PlaceOptions): Claim {
  mkdirSync(folder, { recursive: true })
  const pipe = `\\\\.\\pipe\\tesselwick-${hashOf(keptSecret(path.join(folder, 'pipe-secret')), folder, name)}`
  return {
    holder: () => pipe,
    take: (onMessage) =>
      listen(pipe, onMessage).catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'EADDRINUSE') return undefined
        throw error
      }),
  }
}

/** Creates the file in one step. If two processes do so at the same time, both read the same secret. */
function keptSecret(file: string): string {
  const own = `${file}.${process.pid}`
  writeFileSync(own, randomBytes(16).toString('hex'), { mode: 0o600 })
  try {
    linkSync(own, file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  } finally {
    rmSync(own, { force: true })
  }
  return readFileSync(file, 'utf8')
}

const hashOf = (...parts: string[]) => createHash('sha256').update(parts.join('\0')).digest('hex').slice(0, 16)

/** Only the person can reach a socket in this folder, whatever the socket's own rights are. */
export function makePrivate(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const state = lstatSync(folder)
  if (!state.isDirectory() || state.uid !== process.getuid?.())
    throw new Error(`Tesselwick can't start: the folder ${folder} belongs to somebody else. Remove it, then start again.`)
  if (state.mode & 0o077) chmodSync(folder, 0o700)
}
