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

/** The first may be busy starting. */
const ANSWER_WITHIN_MS = 10_000
const TRY_AGAIN_MS = 30
/** What a socket's path may hold on macOS, which takes least: 104 bytes with the zero at the end. */
const MAX_PATH_BYTES = 103
/** What is put behind the folder: a name, a number or a random text, and the dots. */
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

/** Where the holder of the one place listens, and how to become the holder where it has ended. */
type Claim = {
  holder(): string | undefined
  /** Nothing when another process was faster. */
  take(onMessage: PlaceOptions['onMessage']): Promise<Server | undefined>
}

/** The one place of this name, or nothing when another process holds it; that one has taken the message then. */
export async function claimPlace(options: PlaceOptions): Promise<Place | undefined> {
  const { platform = process.platform, answerWithinMs = ANSWER_WITHIN_MS } = options
  const claim = platform === 'win32' ? claimPipe(options) : claimSocket(options)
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
 * Each holder listens on a socket of its own, and a link with the next number leads there. Making a link fails where there is
 * one: of several processes that find the last holder dead, exactly one comes next. The last links stay when their process
 * ends, so that nobody who looked a moment too early takes an older number for free.
 */
function claimSocket({ folder, name }: PlaceOptions): Claim {
  const place = folderForSockets(folder, OWN_PATH_BYTES)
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
      // From here to the answer nothing waits, so no message is taken before the place is ours.
      if (!linkTo(socket, linkOf(number))) return void server.close()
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

/** The folder, or a private one with a shorter path where a socket so many bytes behind it could not be made. */
export function folderForSockets(folder: string, bytesBehind: number): string {
  if (process.platform === 'win32' || Buffer.byteLength(folder) + bytesBehind <= MAX_PATH_BYTES) return folder
  makePrivate(shortPlace())
  return shortPlace()
}

/** Others of this computer may have taken as many of these names, by accident or not, before the person is left without one. */
const SHORT_PLACES = 20

/**
 * Whoever writes here can pass for the running app, and is then told what the next start was to open. So it is a folder of this
 * person's own: the first that there is, so that each start finds the same, or the first free name.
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

/** A pipe's name is free again when its process ends. Others could guess it, so a secret of the person is part of it. */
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

/** Made once, whole: of two processes that make it at the same time, both read the same. */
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

/** Only the person reaches a socket in it, whatever the socket's own rights are. */
function makePrivate(folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const state = lstatSync(folder)
  if (!state.isDirectory() || state.uid !== process.getuid?.())
    throw new Error(`Tesselwick can't start: the folder ${folder} belongs to somebody else. Remove it, then start again.`)
  if (state.mode & 0o077) chmodSync(folder, 0o700)
}
