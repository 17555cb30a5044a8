/*
 * Plays a generated film in a real window and counts the bytes that the file host reads for it.
 * The handler wraps the host's answer, so the window gets the same parts that are counted. The
 * page jumps to two seconds before the end and plays from there.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createTestHome, openWindow, startTestDesktop } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import { expect, onTestFinished, test } from 'vitest'
import { COMPUTER_FILE_HOST } from '../../src/shared/app-files.ts'
import { createComputerFileHost } from './computer-file-host.ts'
import { thisDisk } from './disk/disk.ts'

test('a video can be played from any position without reading everything before it', async () => {
  const home = await createTestHome()
  onTestFinished(() => home.remove())
  const folder = mkdtempSync(path.join(tmpdir(), 'film-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const film = path.join(folder, 'the tour #1.mp4')
  // Noise compresses badly, which makes the film large enough for a partial read to be told from a
  // complete one.
  const noise = 'testsrc2=s=320x240:r=5:d=60,noise=alls=80:allf=t'
  // At 5 frames a second, `-g 5` gives a key frame at least every second, so playing can start
  // close to the chosen position. `+faststart` puts the index before the frames, where the player
  // finds it first.
  const coding = '-c:v libx264 -preset ultrafast -qp 10 -g 5 -pix_fmt yuv420p -movflags +faststart'.split(' ')
  spawnSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', noise, ...coding, film])
  const { size } = statSync(film)

  const desktop = await startTestDesktop(home)
  onTestFinished(() => desktop.stop())
  const read: number[] = []
  const host = createComputerFileHost({ disk: thisDisk, viewRule: () => ({ refused: [], viewable: [], work: [] }) })
  desktop.origin.handle(COMPUTER_FILE_HOST, async (request) => {
    const answer = await host(request)
    if (!('read' in answer)) return answer
    return {
      ...answer,
      async *read(start, end) {
        for await (const part of answer.read(start, end)) {
          read.push(part.length)
          yield part
        }
      },
    }
  })
  const window = await openWindow(desktop)
  const played = await window.run(`new Promise((resolve, reject) => {
    const video = document.createElement('video')
    video.muted = true
    video.onerror = () => reject(new Error(video.error.message))
    video.onloadedmetadata = () => (video.currentTime = video.duration - 2)
    video.onseeked = () => video.play()
    video.onended = () => resolve([Math.round(video.duration), video.videoWidth])
    video.src = ${JSON.stringify(desktop.origin.addressOf(COMPUTER_FILE_HOST, film.slice(1)))}
    document.body.append(video)
  })`)
  expect(played).toEqual([60, 320])
  const bytes = read.reduce((sum, length) => sum + length, 0)
  // Two of 60 seconds are played. Half the size leaves ample room for what the browser reads
  // ahead.
  expect(bytes).toBeLessThan(size / 2)
})
