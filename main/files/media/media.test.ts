/*
 * Exercises the probe, the storyboard plan and the storyboards on short films that a real ffmpeg
 * generates in one temporary folder. Most tests get their services from `media`, whose `ran` and
 * `logged` lists show which programs were started and what was reported, so a test can tell a
 * fresh result from a remembered one. Passing the `dir` of one instance to another shows what
 * survives on disk without the memory of the first. The films share one folder, so a name used
 * twice overwrites the earlier film. The commands `ffmpeg`, `mkfifo` and `sleep` have to be
 * installed.
 */
import { execFileSync } from 'node:child_process'
import { getEventListeners } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import sharp from 'sharp'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { runProgram } from '../../base/run-program.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { createDisk } from '../disk/disk.ts'
import { createPictures } from '../pictures/pictures.ts'
import { frameTimes, planStoryboard } from './plan-storyboard.ts'
import { createMediaProbe, probeOf } from './probe.ts'
import { mediaPrograms, type MediaServices } from './programs.ts'
import { createStoryboards } from './storyboards.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'media-'))
const disk = createDisk()
const pictures = createPictures()
afterAll(() => {
  disk.end()
  pictures.end()
  rmSync(folder, { recursive: true })
})

const at = (name: string) => path.join(folder, name)
/**
 * A failing ffmpeg throws here, so a film that couldn't be made ends the test before anything is
 * expected of it.
 */
const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-y', '-v', 'error', ...args])
/** The first half is red, the second blue. */
const film = (name: string, seconds = 8, size = '160x90') => {
  // With the default 8 seconds, each half lasts 4 seconds, so the storyboard's frames 0 to 3 are
  // red and 4 to 7 blue.
  const half = (color: string) => ['-f', 'lavfi', '-i', `color=${color}:s=${size}:r=5:d=${seconds / 2}`]
  ffmpeg(...half('red'), ...half('blue'), '-filter_complex', 'concat', '-pix_fmt', 'yuv420p', at(name))
  return at(name)
}

/**
 * Each call starts with empty memory. Whatever `more` contains replaces the service of the same
 * name.
 */
function media(more: Partial<MediaServices> & { dir?: string; timeoutMs?: number } = {}) {
  const ran: string[] = []
  const logged: string[] = []
  const log = (...data: unknown[]) => void logged.push(data.join(' '))
  const services: MediaServices = {
    disk,
    // A test that passes its own `run` replaces this one, and `ran` then stays empty.
    run(program, args, options) {
      ran.push(program)
      // In the background, a busy computer would leave them no time.
      return runProgram(program, args, { ...options, inBackground: false })
    },
    findProgram: async (name) => name,
    logger: { info: log, warn: log },
    ...more,
  }
  // The probe and the storyboards share this lookup, so a program that both miss is still logged
  // only once.
  const programs = mediaPrograms(services)
  const probeMedia = createMediaProbe({ ...services, programs })
  const dir = more.dir ?? mkdtempSync(at('kept-'))
  // `dir` has to follow both spreads: they can carry the plain string from `more`, while the
  // storyboards call `dir()`.
  const storyboards = createStoryboards({ ...services, ...more, dir: () => dir, pictures, probeMedia, programs })
  return { ...storyboards, probeMedia, dir, ran, logged }
}

test('a video is described by its visible picture and its length, whatever else is in the file', async () => {
  const { probeMedia, ran } = media()
  expect(await probeMedia(film('a.mp4'))).toEqual({ picture: true, width: 160, height: 90, durationSeconds: 8 })
  await probeMedia(at('a.mp4'))
  // The second probe finds the same path and version in memory, so ffprobe ran only once.
  expect(ran).toHaveLength(1)
  // Copying the streams leaves the film stored as 160x90 and only marks it as turned, so the probe
  // has to swap the sides.
  ffmpeg('-i', at('a.mp4'), '-c', 'copy', '-metadata:s:v:0', 'rotate=90', at('upright.mp4'))
  expect(await probeMedia(at('upright.mp4'))).toMatchObject({ width: 90, height: 160 })

  ffmpeg('-f', 'lavfi', '-i', 'color=red:s=64x64', '-frames:v', '1', at('cover.png'))
  // The cover becomes a video stream marked as an attached picture, which must not count as a
  // moving picture.
  const sound = ['-f', 'lavfi', '-i', 'sine=d=2', '-i', at('cover.png'), '-map', '0', '-map', '1', '-disposition:v', 'attached_pic']
  ffmpeg(...sound, at('sound.mp3'))
  expect(await probeMedia(at('sound.mp3'))).toMatchObject({ picture: false, durationSeconds: expect.closeTo(2, 0) })

  writeFileSync(at('text.mp4'), 'no film')
  // The playlist names a film that exists, so null can't be blamed on a missing target.
  writeFileSync(at('list.mp4'), `#EXTM3U\n#EXT-X-TARGETDURATION:10\n#EXTINF:10.0,\nfile://${at('a.mp4')}\n#EXT-X-ENDLIST\n`)
  // Reading a pipe that nobody writes to would block, which is why the probe asks for a regular
  // file before it starts ffprobe.
  execFileSync('mkfifo', [at('pipe.mp4')])
  for (const name of ['text.mp4', 'list.mp4', 'pipe.mp4']) expect(await probeMedia(at(name))).toBeNull()
  await expect(probeMedia(at('gone.mp4'))).rejects.toMatchObject({ code: 'ENOENT' })
})

test.each([
  ['turned right round', 180, { width: 4, height: 2 }],
  ['turned left', -90, { width: 2, height: 4 }],
])('a picture %s', (_, rotation, size) => {
  // The data stream and the empty side data come first, so the parser has to search past both. A
  // duration of `N/A` must leave the length out.
  const streams = [{ codec_type: 'data' }, { codec_type: 'video', width: 4, height: 2, side_data_list: [{}, { rotation }] }]
  expect(probeOf(JSON.stringify({ streams, format: { duration: 'N/A' } }))).toEqual({ picture: true, ...size })
})

test('frames are taken in the middle of equal intervals', () => {
  expect(planStoryboard({ durationSeconds: 4, width: 1920, height: 1080 })).toBeNull()
  expect(planStoryboard({ durationSeconds: 60, width: 0, height: 1080 })).toBeNull()
  // 7.9 seconds give 7 whole intervals, and 7 frames in 6 columns need 2 rows. The height of 192 *
  // 1 / 1920 rounds to 0 and is raised to 2.
  expect(planStoryboard({ durationSeconds: 7.9, width: 1920, height: 1 })).toMatchObject({ count: 7, columns: 6, rows: 2, frameHeight: 2 })
  const plan = planStoryboard({ durationSeconds: 3000, width: 1920, height: 1080 })
  expect(plan).toEqual({ count: 30, columns: 6, rows: 5, frameWidth: 192, frameHeight: 108, interval: 100 })
  expect(frameTimes(plan!).slice(0, 2)).toEqual(['50.000', '150.000'])
})

test('each version of a video gets one storyboard, with upright frames in order', async () => {
  ffmpeg('-i', film('b.mp4'), '-c', 'copy', '-metadata:s:v:0', 'rotate=90', at('phone.mp4'))
  const { dir, ran, storyboardSheet, videoStoryboard } = media()
  setWorkspaceConfig({ workspaceMachineDir: at('machine') } as WorkspaceConfig)
  // Agents share the temporary folder, and could redirect what is written there to any other file.
  vi.stubEnv('TMPDIR', at('gone'))
  // Both settings apply to the whole process, so they are undone even if an expectation fails.
  onTestFinished(() => {
    vi.unstubAllEnvs()
    setWorkspaceConfig(undefined)
  })
  const [one, other] = await Promise.all([videoStoryboard(at('phone.mp4')), videoStoryboard(at('phone.mp4'))])
  // The film is shown as 90x160, so a frame 192 wide is 341.3 high, which is rounded to the even
  // number 342.
  expect(one).toMatchObject({ count: 8, columns: 6, rows: 2, frameWidth: 192, frameHeight: 342, interval: 1 })
  expect(other).toEqual(one)
  // Two callers shared one run, and all eight small frames fit into a single ffmpeg call.
  expect(ran).toEqual(['ffprobe', 'ffmpeg'])

  // This instance finds no programs and couldn't draw anything, so the sheet must come from the
  // folder.
  const { bytes } = (await media({ dir, findProgram: async () => undefined }).storyboardSheet(at('phone.mp4')))!
  const { data, info } = await sharp(bytes).raw().toBuffer({ resolveWithObject: true })
  expect(info).toMatchObject({ width: 6 * 192, height: 2 * 342 })
  const colorOf = (frame: number) => {
    // This is the middle of a frame's cell: frame 7 lies in column 1 of row 1, so x is 288 and y
    // is 513. The raw data has three bytes for each pixel.
    const [x, y] = [((frame % 6) + 0.5) * 192, (Math.floor(frame / 6) + 0.5) * 342]
    const [red, , blue] = data.subarray((y * info.width + x) * 3)
    return red > 200 ? 'red' : blue > 200 ? 'blue' : 'black'
  }
  // The grid has 12 cells for 8 frames. Index 8 is the first cell left over, and it is black.
  expect(Array.from({ length: 9 }, (_, frame) => colorOf(frame))).toEqual([...Array(4).fill('red'), ...Array(4).fill('blue'), 'black'])

  // A new modification time makes a new version, so a new sheet is drawn. 1e9 seconds are the
  // 1000000000000 milliseconds with which the version begins.
  utimesSync(at('phone.mp4'), 1e9, 1e9)
  expect((await storyboardSheet(at('phone.mp4')))?.version).toMatch(/^1000000000000-/)
})

test('a video without frames is not tried again, and the next one still works', async () => {
  const { dir, ran, videoStoryboard } = media()
  film('short.mp4', 2)
  // Its header claims that the video is an hour and a half long.
  const lying = readFileSync(film('c.mp4'))
  // Counted from the box's name, the time scale is at byte 16 and the duration at byte 20. The
  // scale times 5400 claims 5400 seconds, so even the first frame, at 90 seconds, lies beyond the
  // real 8.
  for (const box of ['mvhd', 'mdhd']) lying.writeUInt32BE(lying.readUInt32BE(lying.indexOf(box) + 16) * 5400, lying.indexOf(box) + 20)
  writeFileSync(at('lying.mp4'), lying)
  writeFileSync(at('cut.mp4'), lying.subarray(0, lying.length / 2))
  for (const name of ['short.mp4', 'lying.mp4', 'cut.mp4']) {
    expect(await videoStoryboard(at(name))).toBeNull()
    const before = ran.length
    expect(await videoStoryboard(at(name))).toBeNull()
    // The failure is kept as an empty record in `dir`, so the second call starts neither ffprobe
    // nor ffmpeg.
    expect(ran).toHaveLength(before)
  }
  expect(await videoStoryboard(at('c.mp4'))).toMatchObject({ count: 8 })
  expect(readdirSync(dir).filter((name) => name.endsWith('.jpg'))).toHaveLength(1)
})

test('missing programs are reported once, and videos are tried again once the programs are installed', async () => {
  const { dir, logged, probeMedia, videoStoryboard } = media({ findProgram: async () => undefined })
  film('d.mp4')
  expect([await videoStoryboard(at('d.mp4')), await videoStoryboard(at('d.mp4')), await probeMedia(at('d.mp4'))]).toEqual([
    null,
    null,
    null,
  ])
  expect(logged).toEqual([expect.stringContaining('no ffmpeg'), expect.stringContaining('no ffprobe')])
  // The failed attempts left no record in `dir`, otherwise this instance would return null too.
  expect(await media({ dir }).videoStoryboard(at('d.mp4'))).not.toBeNull()
})

test('the work ends when the last caller leaves, without a trace, and work that takes too long is not repeated', async () => {
  film('e.mp4')
  let working = 0
  // Only ffprobe really runs. Drawing becomes a long sleep that ends early only through the signal
  // or the timeout, and `working` counts the sleeps in progress.
  const stuck: MediaServices['run'] = async (program, args, options) => {
    if (program === 'ffprobe') return runProgram(program, args, options)
    working++
    return runProgram('sleep', ['60'], options).finally(() => working--)
  }
  const { dir, logged, videoStoryboard } = media({ run: stuck })
  const askers = [new AbortController(), new AbortController()]
  const asked = askers.map(({ signal }) => videoStoryboard(at('e.mp4'), signal))
  await expect.poll(() => working, { timeout: 10_000 }).toBe(1)
  // The second caller examines the video before it joins the work.
  await expect.poll(() => getEventListeners(askers[1].signal, 'abort')).toHaveLength(1)
  askers[0].abort()
  // Abort listeners run at once, so a stop would already be logged here. One caller is still
  // waiting, so the work goes on.
  expect(logged).toEqual([])
  askers[1].abort()
  expect(await Promise.all(asked)).toEqual([null, null])
  // Work that its callers abandon leaves no record, so the film can be tried again later.
  expect([working, readdirSync(dir), logged]).toEqual([0, [], ['Stopped a storyboard nobody is waiting for']])

  const overdue = media({ run: stuck, timeoutMs: 1500 })
  expect(await overdue.videoStoryboard(at('e.mp4'))).toBeNull()
  // Running out of time does leave a record, named by the SHA-256 of path and version, and the
  // film isn't tried again.
  expect(readdirSync(overdue.dir)).toEqual([expect.stringMatching(/^[0-9a-f]{64}\.json$/)])
})
