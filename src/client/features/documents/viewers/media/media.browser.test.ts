/*
 * Tests the media players in a real browser. Each test opens a scene, records a film and builds a
 * song inside the page, and hands their addresses to the functions that the scene puts on
 * `window`. Playing, seeking and loading take their own time, so most expectations poll until the
 * state is reached.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'

/**
 * Calling `show` without an argument removes the players. `toggle` tells whether there was a
 * player to control, and `asked` lists the requests for timeline pictures.
 */
type Players = { asked: string[]; show: (shown?: { film: string; song: string }) => void; toggle: () => boolean }
declare global {
  interface Window {
    players: Players
    tab: { back: () => void; push: (href: string) => void; replace: (href: string) => void }
  }
}

/** A video in the format that browsers record, whose file doesn't contain its length, and ten seconds of audio. */
async function makeMedia(page: Page) {
  // This runs in the page because the recorder and the canvas exist there, and because the
  // addresses of blobs belong to the page that made them.
  return page.evaluate(async () => {
    const canvas = Object.assign(document.createElement('canvas'), { height: 320, width: 180 })
    const context = canvas.getContext('2d')!
    const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType: 'video/webm' })
    const parts: Blob[] = []
    recorder.ondataavailable = ({ data }) => parts.push(data)
    recorder.start()
    // 50 frames at 40 milliseconds each make about two seconds. Each is painted in another color,
    // as a canvas stream gets a new frame when the canvas is painted.
    for (let frame = 0; frame < 50; frame++) {
      context.fillStyle = `hsl(${frame * 7} 80% 50%)`
      context.fillRect(0, 0, 180, 320)
      await new Promise((resolve) => setTimeout(resolve, 40))
    }
    recorder.stop()
    // The last data arrives before the stop event, so `parts` is complete after this. The event is
    // fired later than the call to `stop`, so the handler is set in time.
    await new Promise((resolve) => (recorder.onstop = resolve))
    // A WAV header of 44 bytes is followed by 80,000 samples of one byte. At 8000 a second, that
    // is ten seconds.
    const wav = new DataView(new ArrayBuffer(44 + 80_000))
    const write = (at: number, text: string) => Array.from(text, (letter, index) => wav.setUint8(at + index, letter.charCodeAt(0)))
    write(0, 'RIFF')
    // This size leaves out the first eight bytes of the file: 80,044 - 8 = 36 + 80,000. `true`
    // stands for little-endian, which the format requires.
    wav.setUint32(4, 36 + 80_000, true)
    write(8, 'WAVEfmt ')
    // The format block has 16 bytes and describes uncompressed sound with one channel, 8000
    // samples a second and 8 bits for each. That makes 8000 bytes a second too.
    wav.setUint32(16, 16, true)
    wav.setUint16(20, 1, true)
    wav.setUint16(22, 1, true)
    wav.setUint32(24, 8000, true)
    wav.setUint32(28, 8000, true)
    wav.setUint16(32, 1, true)
    wav.setUint16(34, 8, true)
    write(36, 'data')
    wav.setUint32(40, 80_000, true)
    return { film: URL.createObjectURL(new Blob(parts)), song: URL.createObjectURL(new Blob([wav], { type: 'audio/wav' })) }
  })
}

/**
 * The states come in document order, which puts the film before the song in these tests.
 */
const states = (page: Page) =>
  page.evaluate(() => Array.from(document.querySelectorAll<HTMLMediaElement>('video, audio'), ({ paused }) => (paused ? 'still' : 'plays')))

test('only one player plays at a time, media keys control the first, and a removed one releases its file', async () => {
  const page = await openScene(import.meta.url, 'Players')
  const media = await makeMedia(page)
  // Nothing is shown yet, so there is no player to control.
  expect(await page.evaluate(() => window.players.toggle())).toBe(false)
  await page.evaluate((shown) => window.players.show(shown), media)
  // The length is found although the file doesn't contain it, and the video is at its beginning.
  const film = page.locator('video')
  await expect.poll(() => film.evaluate((video: HTMLVideoElement) => Number.isFinite(video.duration) && video.currentTime === 0)).toBe(true)
  expect(await page.evaluate(() => window.players.toggle())).toBe(true)
  await expect.poll(() => states(page)).toEqual(['plays', 'still'])
  // Starting the song has to pause the film.
  await page.locator('media-controller[audio] media-play-button').click()
  await expect.poll(() => states(page)).toEqual(['still', 'plays'])
  // The player handles these keys while it has the focus.
  await page.keyboard.press('Space')
  await expect.poll(() => states(page)).toEqual(['still', 'still'])
  const song = page.locator('audio')
  const range = (await page.locator('media-controller[audio] media-time-range').boundingBox())!
  // The middle of a ten-second range is second 5. The position is rounded, as a click only hits
  // whole pixels.
  await page.mouse.click(range.x + range.width / 2, range.y + range.height / 2)
  await expect.poll(() => song.evaluate((audio: HTMLAudioElement) => Math.round(audio.currentTime))).toBe(5)

  // A handle still reaches the element after it has left the document, where a locator would no
  // longer find it.
  const gone = await song.elementHandle()
  await page.locator('media-controller[audio] media-play-button').click()
  await page.evaluate(() => window.players.show())
  await expect.poll(() => gone!.evaluate((audio) => [(audio as HTMLAudioElement).paused, audio.hasAttribute('src')])).toEqual([true, false])
})

test('the next version of a recording continues at the same position', async () => {
  const page = await openScene(import.meta.url, 'Players')
  const { film, song } = await makeMedia(page)
  // A copy has the same content under a new address, which is how a next version of the file looks
  // to the player.
  const copyOf = (address: string) => page.evaluate(async (url) => URL.createObjectURL(await (await fetch(url)).blob()), address)
  await page.evaluate((shown) => window.players.show(shown), { film, song })
  // Gives false until the length is known and seeking has ended, so that a passing position isn't
  // taken for the result.
  const place = (tag: 'audio' | 'video') =>
    page.locator(tag).evaluate((media: HTMLMediaElement) => Number.isFinite(media.duration) && !media.seeking && media.currentTime)
  await expect.poll(() => place('video')).toBe(0)
  await page.locator('video').evaluate((video: HTMLVideoElement) => (video.currentTime = 1))
  // Returning the promise of `play` makes the test wait until playback has begun.
  await page.locator('audio').evaluate((audio: HTMLAudioElement) => {
    audio.currentTime = 5
    return audio.play()
  })
  await page.evaluate((shown) => window.players.show(shown), { film: await copyOf(film), song: await copyOf(song) })
  await expect.poll(() => place('video')).toBe(1)
  // The song was playing and goes on past 5, while the paused film stays at exactly 1.
  await expect.poll(() => place('audio')).toBeGreaterThan(5)
  expect(await states(page)).toEqual(['still', 'plays'])
})

test('a video only loads its timeline pictures once the pointer is over it', async () => {
  const page = await openScene(import.meta.url, 'Players')
  const media = await makeMedia(page)
  // Puts the pointer away from the video before the players appear, so that playing alone is
  // tested first.
  await page.mouse.move(5, 700)
  await page.evaluate((shown) => window.players.show(shown), media)
  await page.locator('video').evaluate((video: HTMLVideoElement) => video.play())
  expect(await page.evaluate(() => window.players.asked)).toEqual([])
  await page.mouse.move(300, 100)
  // Waits for `attached`, since a track element is never visible itself.
  await page.locator('track[label=thumbnails]').waitFor({ state: 'attached' })
  const upright = await page.locator('video').evaluate((video: HTMLVideoElement) => [video.videoWidth, video.videoHeight])
  expect(upright).toEqual([180, 320])
  expect(await page.evaluate(() => window.players.asked)).toEqual(['storyboard'])
  // The next version has other pictures.
  await page.evaluate(({ film, song }) => window.players.show({ film: `${film}#2`, song }), media)
  // The fragment changes the film's address but leads to the same blob. The pointer is still over
  // the video, so the second request comes without another move.
  await expect.poll(() => page.evaluate(() => window.players.asked)).toEqual(['storyboard', 'storyboard'])
})

test('a song plays once it is opened, and waits where it was when the person comes back to it', async () => {
  const page = await openScene(import.meta.url, 'Tab')
  const { song } = await makeMedia(page)
  // Both addresses play the same song but name different files, and it is the file that decides
  // whether something was opened.
  const other = `/files?song=${encodeURIComponent(song)}&file=/b.wav`
  const opened = `/files?song=${encodeURIComponent(song)}&file=/a.wav`
  const push = (href: string) => page.evaluate((to) => window.tab.push(to), href)
  // Browsers may refuse to play sound until the person has interacted with the page.
  await page.mouse.click(5, 5)
  await push(opened)
  await expect.poll(() => states(page)).toEqual(['plays'])
  await page.locator('audio').evaluate((audio: HTMLAudioElement) => {
    audio.pause()
    audio.currentTime = 6
  })
  // The tab notes in its address what is selected beside the file.
  await page.evaluate((href) => window.tab.replace(`${href}&select=a`), opened)
  await push('/chat')
  // Leaving for the chat removes the player, so the position has to be remembered outside it.
  await expect.poll(() => states(page)).toEqual([])
  await page.evaluate(() => window.tab.back())
  // A `readyState` above 1 means that data for the current position is loaded. Before that, this
  // gives false.
  const place = () => page.locator('audio').evaluate((audio: HTMLAudioElement) => audio.readyState > 1 && audio.currentTime)
  await expect.poll(place).toBe(6)
  // Going back returns to a history entry whose file was already drawn, so the song doesn't start
  // by itself.
  expect(await states(page)).toEqual(['still'])

  // Another file in the same history entry counts as opened, so it plays.
  await page.evaluate((href) => window.tab.replace(href), other)
  await expect.poll(() => states(page)).toEqual(['plays'])
  await push('/chat')
  // The same file under a new history entry counts as opened again. It plays on from second 6,
  // where it was left, so the position can be later by now.
  await push(opened)
  await expect.poll(() => states(page)).toEqual(['plays'])
  expect(await place()).toBeGreaterThanOrEqual(6)
})
