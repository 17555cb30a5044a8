import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { connectProvider, say, sizedWindow, startChatApp } from './app/chat-app.ts'
import { startApp } from './app/start-app.ts'

const row = (window: Page, name: string) => window.locator(`[data-app-tab-active] [data-file-system-item$="${name}"]`)
const picked = (window: Page) =>
  window
    .locator('[data-app-tab-active] [data-file-system-item][aria-selected=true]')
    .evaluateAll((rows) => rows.map((one) => one.getAttribute('data-file-system-item')))

test('Files opens on the home folder, looks at and opens files beside their folder, and Back leads the same way', async () => {
  const home = await mkdtemp(path.join(tmpdir(), 'tesselwick-home-'))
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }))
  const tour = path.join(home, 'Documents/Tour')
  await mkdir(tour, { recursive: true })
  for (const name of ['one', 'two', 'three']) await writeFile(path.join(tour, `${name}.txt`), `The words of ${name}`)
  const app = await startApp({ home, environment: { SKIP_ONBOARDING: 'true' } })
  const window = await sizedWindow(app)

  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await row(window, 'Documents/').dblclick()
  await row(window, 'Tour/').dblclick()
  await row(window, 'one.txt').click()

  await window.keyboard.press('Space')
  const look = window.getByRole('dialog')
  await look.getByText('The words of one').waitFor()
  await window.keyboard.press('ArrowDown')
  await look.getByText('The words of three').waitFor()
  await window.keyboard.press('Space')
  await look.waitFor({ state: 'detached' })

  await window.keyboard.press('Enter')
  const open = window.getByRole('region', { name: 'Open file' })
  await open.getByText('The words of three').waitFor()
  await window.keyboard.press('ArrowDown')
  await open.getByText('The words of two').waitFor()
  expect(await picked(window)).toEqual(['Documents/Tour/two.txt'])

  // The files that were walked past are no steps of the way.
  await window.keyboard.press('Alt+ArrowLeft')
  await open.waitFor({ state: 'detached' })
  expect(await picked(window)).toEqual(['Documents/Tour/three.txt'])
  await window.keyboard.press('Alt+ArrowLeft')
  await expect.poll(() => picked(window)).toEqual(['Documents/Tour/'])
})

test('a file and a folder dragged from Files beside a chat are attached to the message', async () => {
  const { app, provider, window } = await startChatApp()
  await mkdir(path.join(app.home, 'Letters'))
  await writeFile(path.join(app.home, 'plan.txt'), 'The plan')
  await connectProvider(window, provider)
  provider.answerWhen(({ text }) => text.includes('Hello'), 'Good morning.')
  await say(window, 'Hello')
  await window.getByText('Good morning.').first().waitFor()
  await window.getByRole('button', { name: 'Show tabs' }).click()
  await window.getByRole('button', { name: 'Open Files' }).click()

  const reply = window.getByRole('textbox', { name: 'Reply' })
  for (const name of ['plan.txt', 'Letters/']) {
    await window.locator(`[data-file-system-item="${name}"]`).getByText(name.replace('/', ''), { exact: true }).dragTo(reply)
  }
  await window.getByRole('button', { name: /Remove.*plan\.txt/ }).waitFor()
  await window.getByRole('button', { name: /Remove.*Letters/ }).waitFor()
  expect(await reply.innerText()).not.toContain('plan.txt')
})
