import { createHash } from 'node:crypto'
import { access, mkdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { replaceOwnFile } from '@tesselwick/workspace/lib/files/replace-file.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { z } from 'zod'
import { fileVersionOf } from '../../../src/shared/app-files.ts'
import { handOverFolder } from '../../base/files/hand-over-folder.ts'
import { isReadable } from '../disk/is-readable.ts'
import type { Pictures } from '../pictures/pictures.ts'
import { pruneThumbnails } from '../pictures/prune-thumbnails.ts'
import { frameTimes, planStoryboard, StoryboardPlanSchema, type StoryboardPlan } from './plan-storyboard.ts'
import type { createMediaProbe, MediaProbe } from './probe.ts'
import { READS_MEDIA_ONLY, type mediaPrograms, type MediaServices } from './programs.ts'

/** How the frames of a film lie on its sheet, and which version of the film they show. */
const StoryboardSchema = StoryboardPlanSchema.extend({ version: z.string() })
type Storyboard = z.infer<typeof StoryboardSchema>

type StoryboardServices = MediaServices & {
  dir: () => string
  pictures: Pictures
  probeMedia: ReturnType<typeof createMediaProbe>
  programs: ReturnType<typeof mediaPrograms>
  timeoutMs?: number
}
type Run = { controller: AbortController; promise: Promise<Storyboard | null>; users: number }
type ToDraw = { plan: StoryboardPlan; atOnce: number; ffmpeg: string; signal: AbortSignal }
type Film = { hostPath: string; version: string; key: string }

/** For the whole work on one film. */
const TIMEOUT_MS = 120_000
const KEEP = { ms: 60 * 24 * 60 * 60 * 1000, count: 4000, bytes: 512 * 1024 ** 2 }
const PRUNE_EVERY = 50

/**
 * Makes sheets with frames of films. Works on one film at a time, once for each version, and only while somebody waits. Null for a film
 * that gets none; rejects if the file is missing.
 */
export function createStoryboards(services: StoryboardServices) {
  const { dir, disk, logger, pictures, probeMedia, programs, run, timeoutMs = TIMEOUT_MS } = services
  const runs = new Map<string, Run>()
  let made = 0

  async function videoStoryboard(hostPath: string, signal?: AbortSignal): Promise<Storyboard | null> {
    const file = await disk.look('regularFile', { at: hostPath })
    if (!file) return null
    const version = fileVersionOf(file)
    const film = { hostPath, version, key: storyboardKey(hostPath, version) }
    const kept = await readKept(dir(), film.key)
    if (kept !== undefined) return kept
    const running = runs.get(film.key)
    const joined = running && !running.controller.signal.aborted ? running : begin(film)
    return waitFor(joined, signal)
  }

  function begin(film: Film): Run {
    const controller = new AbortController()
    const { signal } = controller
    const promise = inTurn('storyboards', async () => (signal.aborted ? null : make(film, signal)))
    const started = { controller, promise, users: 0 }
    runs.set(film.key, started)
    const over = () => {
      if (runs.get(film.key) === started) runs.delete(film.key)
    }
    promise.then(over, over)
    return started
  }

  /** The work stops when nobody waits for it any more. */
  async function waitFor(joined: Run, signal?: AbortSignal): Promise<Storyboard | null> {
    const leave = () => {
      if (--joined.users > 0) return
      logger.info('Stopped a storyboard nobody is waiting for')
      joined.controller.abort()
    }
    joined.users++
    if (signal?.aborted) leave()
    else signal?.addEventListener('abort', leave, { once: true })
    try {
      return await joined.promise
    } finally {
      signal?.removeEventListener('abort', leave)
      if (!signal?.aborted) joined.users--
    }
  }

  async function make(film: Film, signal: AbortSignal): Promise<Storyboard | null> {
    const { hostPath, key, version } = film
    // Nothing is remembered if a program is missing, since the person may install it later.
    const [ffmpeg, ffprobe] = [await programs('ffmpeg'), await programs('ffprobe')]
    if (!ffmpeg || !ffprobe) return null
    const began = performance.now()
    const stop = AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)])
    const probe = await probeMedia(hostPath, stop)
    const plan = probe && planStoryboard(probe)
    const frames = plan ? await framesOf(hostPath, { plan, atOnce: atOnceOf(probe), ffmpeg, signal: stop }) : []
    if (signal.aborted) return null
    await mkdir(dir(), { recursive: true, mode: 0o700 })
    if (!plan || stop.aborted || !frames.some(Boolean)) {
      if (await isReadable(hostPath, disk)) await keep(`${key}.json`, '')
      return null
    }
    const { columns, frameHeight, frameWidth } = plan
    await keep(`${key}.jpg`, await pictures.run('sheet', { columns, frame: { width: frameWidth, height: frameHeight }, frames }))
    await keep(`${key}.json`, JSON.stringify({ ...plan, version } satisfies Storyboard))
    logger.info(`Made a ${plan.count}-frame storyboard in ${Math.round(performance.now() - began)} ms`)
    if (made++ % PRUNE_EVERY === 0) void pruneThumbnails(dir(), KEEP)
    return { ...plan, version }
  }

  const keep = (name: string, content: string | Uint8Array) => replaceOwnFile(path.join(dir(), name), content)

  /** The frames in order, with gaps for those that couldn't be read. */
  async function framesOf(hostPath: string, { atOnce, ffmpeg, plan, signal }: ToDraw) {
    const folder = await handOverFolder()
    const outOf = (index: number) => path.join(folder, `${index}.png`)
    try {
      const frames = frameTimes(plan).map((time, index) => ({ time, out: outOf(index) }))
      while (frames.length && !signal.aborted) {
        const args = frameArgs(hostPath, frames.splice(0, atOnce), plan)
        const { code, signal: endedBy, stderr } = await run(ffmpeg, args, { timeoutMs, signal, inBackground: true })
        // A full disk or a shutdown is not the film's fault.
        if (stderr.includes('No space left on device') || (endedBy === 'SIGTERM' && !signal.aborted))
          throw new Error('The frames of a film cannot be drawn now')
        if (code !== 0 && !signal.aborted) logger.warn(`No storyboard for a video: ${stderr.slice(0, 300)}`)
      }
      // A film may end earlier than its header says.
      return await Promise.all(Array.from({ length: plan.count }, (_, index) => readFile(outOf(index)).catch(() => undefined)))
    } finally {
      await rm(folder, { force: true, recursive: true })
    }
  }

  /** The sheet in the form that a window loads. */
  async function storyboardSheet(hostPath: string, signal?: AbortSignal): Promise<{ bytes: Uint8Array; version: string } | null> {
    const storyboard = await videoStoryboard(hostPath, signal)
    if (!storyboard) return null
    const { version } = storyboard
    return { bytes: await readFile(path.join(dir(), `${storyboardKey(hostPath, version)}.jpg`)), version }
  }

  return { storyboardSheet, videoStoryboard }
}

const storyboardKey = (hostPath: string, version: string) => createHash('sha256').update(`${hostPath}\0${version}`).digest('hex')

/** A decoder keeps several whole pictures in memory. Decoding all frames of a large film at once would take gigabytes. */
const atOnceOf = ({ height = 1, width = 1 }: MediaProbe) => Math.max(1, Math.floor(DECODED_PIXELS / (width * height)))
const DECODED_PIXELS = 40_000_000

/** Each frame is a separate input, decoded from the key frame before it. Key frames alone could lie far apart. */
function frameArgs(hostPath: string, frames: { time: string; out: string }[], { frameHeight, frameWidth }: StoryboardPlan): string[] {
  const inputs = frames.flatMap(({ time }) => ['-threads', '1', '-ss', time, ...READS_MEDIA_ONLY, '-i', hostPath])
  const scale = ['-frames:v', '1', '-vf', `scale=${frameWidth}:${frameHeight},setsar=1`]
  return ['-nostdin', '-v', 'error', '-y', ...inputs, ...frames.flatMap(({ out }, index) => ['-map', `${index}:V:0`, ...scale, out])]
}

/** Null for a film that gets no sheet; undefined if it hasn't been tried yet. */
async function readKept(dir: string, key: string): Promise<Storyboard | null | undefined> {
  const record = await readFile(path.join(dir, `${key}.json`), 'utf8').catch(() => undefined)
  if (!record) return record === undefined ? undefined : null
  try {
    const storyboard = StoryboardSchema.parse(JSON.parse(record))
    await access(path.join(dir, `${key}.jpg`))
    return storyboard
  } catch {
    // The record is damaged, or its sheet is already deleted. Make it again.
    return undefined
  }
}
