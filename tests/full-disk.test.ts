import { execFileSync } from 'node:child_process'
import { appendFileSync, globSync, mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { answerAsides, connectProvider, forgetEndedBrowser, say, sizedWindow } from './app/chat-app.ts'
import { bringInstalledBrowser } from './app/installed-browser.ts'
import { startApp } from './app/start-app.ts'
import { startDisplay } from './app/start-display.ts'
import { startProvider } from './provider/start-provider.ts'

const MB = 1024 * 1024
/** To try it with some room left, as root: `MB_LEFT=5 npm test -- tests/full-disk`. */
const LEFT = Number(process.env.MB_LEFT ?? 0) * MB

const up = (window: Page) => window.locator('[data-app-tab-active]')
const row = (window: Page, name: string) => up(window).locator(`[data-file-system-item="${name}"]`)
const show = (window: Page, place: 'Chat' | 'Files') => window.getByRole('button', { name: place, exact: true }).click()

async function duplicate(window: Page, name: string) {
  await row(window, name).click({ button: 'right' })
  await window.getByRole('menuitem', { name: 'Duplicate' }).click()
}

async function addTo(window: Page, text: string, words: string) {
  await up(window).getByText(text).click()
  await window.keyboard.press('End')
  await window.keyboard.type(words)
}

/** Mounts a small disk for the person's home. */
function smallDisk() {
  const home = mkdtempSync(path.join(tmpdir(), 'disk-'))
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=200m', 'tmpfs', home])
  onTestFinished(() => void execFileSync('umount', ['-l', home]))
  const film = path.join(home, 'film')
  return {
    home,
    fill: () => {
      const { bavail, bsize } = statfsSync(home)
      try {
        for (let size = bavail * bsize - LEFT; size > 0; size -= MB) appendFileSync(film, Buffer.alloc(Math.min(size, MB), 1))
      } catch {
        // The app has taken the last room.
      }
    },
    makeRoom: () => rmSync(film),
  }
}

test(
  'on a disk that became full, the app works on, no word is lost, and room brings all back',
  { tags: 'as-root', timeout: 240_000 },
  async () => {
    const { fill, home, makeRoom } = smallDisk()
    const desk = path.join(home, 'Desk')
    const read = (name: string) => readFileSync(path.join(desk, name), 'utf8')
    const songs = () => readdirSync(desk).filter((name) => name.includes('song')).length
    const hasReserve = () => expect.poll(() => globSync(`${home}/**/.~reserve/.~*`).length).toBe(32)
    mkdirSync(desk)
    for (const name of ['letter.txt', 'old.txt']) writeFileSync(path.join(desk, name), `The words of ${name}`)
    writeFileSync(path.join(desk, 'song.mp3'), Buffer.alloc(30 * MB, 1))
    const provider = await startProvider()
    onTestFinished(() => provider.stop())
    answerAsides(provider)
    bringInstalledBrowser(path.join(home, 'data'), path.join(home, 'Workspace'))
    const app = await startApp({ home })
    const window = await sizedWindow(app)
    await hasReserve()

    fill()
    await connectProvider(window, provider)
    provider.answer('It is on Friday.')
    await window.getByRole('textbox', { name: 'New chat' }).click()
    await say(window, 'When is the concert?')
    await up(window).getByText('It is on Friday.').waitFor()
    const reply = window.getByRole('textbox', { name: 'Reply' })
    await reply.click()
    await window.keyboard.type('And who sings?')

    await show(window, 'Files')
    await row(window, 'Desk/').dblclick()
    await row(window, 'Desk/old.txt').click()
    await window.keyboard.press('Delete')
    await row(window, 'Desk/old.txt').waitFor({ state: 'detached' })
    await window.keyboard.press('ControlOrMeta+z')
    await row(window, 'Desk/old.txt').waitFor()
    expect(read('old.txt')).toBe('The words of old.txt')
    await duplicate(window, 'Desk/song.mp3')
    await window.getByText('“song.mp3” couldn’t be copied: the disk is full.').waitFor()
    expect(songs()).toBe(1)
    await row(window, 'Desk/letter.txt').dblclick()
    await addTo(window, 'The words of letter.txt', ', with more words')
    await expect.poll(() => read('letter.txt')).toBe('The words of letter.txt, with more words')

    makeRoom()
    await hasReserve()
    await window.keyboard.press('Alt+ArrowLeft')
    await duplicate(window, 'Desk/song.mp3')
    await expect.poll(songs).toBe(2)
    await show(window, 'Chat')
    await expect.poll(() => reply.textContent()).toBe('And who sings?')
    provider.answer('The choir.')
    await reply.press('Enter')
    await up(window).getByText('The choir.').waitFor()

    fill()
    await reply.click()
    await window.keyboard.type('What do they sing?')
    await show(window, 'Files')
    // Files is still where it was.
    await row(window, 'Desk/letter.txt').dblclick()
    await addTo(window, 'The words of letter.txt', ', and the last ones')
    await app.stop()
    // The app only starts with some room.
    makeRoom()
    forgetEndedBrowser(home)
    const next = await sizedWindow(await startApp({ home }))
    await expect.poll(() => read('letter.txt')).toBe('The words of letter.txt, with more words, and the last ones')
    await show(next, 'Chat')
    await up(next).getByText('The choir.').waitFor()
    const again = next.getByRole('textbox', { name: 'Reply' })
    await expect.poll(() => again.textContent()).toBe('What do they sing?')
    provider.answer('Songs of the sea.')
    await again.press('Enter')
    await up(next).getByText('Songs of the sea.').waitFor()
  },
)

test('every letter arrives in a document while the disk becomes full', { tags: 'as-root', timeout: 120_000 }, async () => {
  const { fill, home } = smallDisk()
  writeFileSync(path.join(home, 'diary.md'), 'Today')
  bringInstalledBrowser(path.join(home, 'data'), path.join(home, 'Workspace'))
  const display = await startDisplay()
  onTestFinished(() => display.stop())
  const window = await sizedWindow(await startApp({ display: display.name, home }))
  await show(window, 'Files')
  await row(window, 'diary.md').dblclick()
  await addTo(window, 'Today', ' I')
  await expect.poll(() => readFileSync(path.join(home, 'diary.md'), 'utf8')).toContain('I')
  fill()
  const words = ' write and write, and look at the keys and not at the screen'
  // Only these keys go to whatever the browser has put in front of the page.
  display.xdo('type', '--delay', '60', words)
  await up(window).getByText(`Today I${words}`).waitFor()
})

test(
  'on a full disk, setup says so and can still be finished, and is over for good once there is room',
  { tags: 'as-root', timeout: 240_000 },
  async () => {
    const { fill, home, makeRoom } = smallDisk()
    const start = () => startApp({ home, environment: { TESSELWICK_WORKSPACE: undefined } })
    const press = (window: Page, name: string) => window.locator('[data-setup]').getByRole('button', { name, exact: true }).click()
    const app = await start()
    const window = await sizedWindow(app)
    await press(window, 'Get started')
    await press(window, 'Continue')
    await window.getByRole('heading', { name: 'Connect an AI model' }).waitFor()
    fill()
    // The room that the app keeps back for what matters most is used up as well.
    for (const piece of globSync(`${home}/**/.~reserve/.~*`)) rmSync(piece)
    fill()
    await press(window, 'Not now')
    await window.getByText('is full').waitFor()
    await window.getByRole('radio', { name: 'Dark' }).click()
    await press(window, 'Continue')
    await press(window, 'Open Tesselwick')
    await window.locator('[data-setup]').waitFor({ state: 'detached' })

    makeRoom()
    const record = () =>
      globSync(`${home}/data/**/state.json`)
        .map((file) => readFileSync(file, 'utf8'))
        .join()
    await expect.poll(record).toContain('finishedAt')
    await app.stop()
    forgetEndedBrowser(home)
    const next = await sizedWindow(await start())
    await next.getByRole('button', { exact: true, name: 'Files' }).waitFor()
    expect(await next.locator('[data-setup]').count()).toBe(0)
  },
)
