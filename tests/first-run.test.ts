import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { answerAsides, forgetEndedBrowser, sizedWindow } from './app/chat-app.ts'
import { withKeyringAndBrowser } from './app/keyring-and-browser.ts'
import { startApp } from './app/start-app.ts'
import { startProvider } from './provider/start-provider.ts'

/** Moves to a control with the keyboard. */
async function tabTo(window: Page, name: string) {
  const setup = window.locator('[data-setup]')
  const wanted = await setup
    .getByRole('button', { name, exact: true })
    .or(setup.getByLabel(name, { exact: true }))
    .elementHandle()
  for (let presses = 0; presses < 15; presses++) {
    if (await window.evaluate((element) => document.activeElement === element, wanted)) return
    await window.keyboard.press('Tab')
  }
  throw new Error(`The keyboard does not reach “${name}”`)
}
/** Clicks a button with the mouse. What is behind setup has buttons too. */
const press = (window: Page, name: string) => window.locator('[data-setup]').getByRole('button', { name, exact: true }).click()
const heading = (window: Page, name: string) => window.getByRole('heading', { name }).waitFor()

test('a person gets from the first screen to the first answer by keyboard alone, even if the app is killed on the way', async () => {
  const provider = await startProvider()
  onTestFinished(() => provider.stop())
  answerAsides(provider)
  const home = mkdtempSync(path.join(tmpdir(), 'first-run-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  mkdirSync(path.join(home, 'Documents'))
  const environment = { ...withKeyringAndBrowser(home), TESSELWICK_WORKSPACE: undefined }
  const start = () => startApp({ home, environment })

  const killed = await start()
  const before = await sizedWindow(killed)
  await heading(before, 'Welcome to Tesselwick')
  await before.keyboard.press('Enter')
  await heading(before, 'A folder for your work')
  await before.keyboard.press('Enter')
  await heading(before, 'Connect an AI model')
  const identity = () => readFileSync(path.join(home, 'Documents/Tesselwick/.tesselwick/workspace.json'), 'utf8')
  const placed = identity()
  process.kill(killed.pid, 'SIGKILL')
  await killed.ended
  forgetEndedBrowser(home)

  const app = await start()
  const window = await sizedWindow(app)
  await heading(window, 'Connect an AI model')
  expect(identity()).toBe(placed)
  await tabTo(window, 'Add key')
  await window.keyboard.press('Enter')
  await heading(window, 'Add a provider')
  await tabTo(window, 'Provider')
  await window.keyboard.press('Enter')
  await window.keyboard.type('Anthropic')
  await window.keyboard.press('Enter')
  await window.getByLabel('API key').and(window.locator(':focus')).waitFor()
  await window.keyboard.type('sk-ant-of-the-test')
  await tabTo(window, 'Name and address')
  await window.keyboard.press('Enter')
  await tabTo(window, 'Base URL')
  await window.keyboard.press('ControlOrMeta+A')
  await window.keyboard.type(`${provider.address}/v1`)
  await window.keyboard.press('Enter')
  await heading(window, 'Pick your main model')
  await window.getByRole('option', { name: /Large/i }).waitFor()
  await window.keyboard.press('Enter')
  await heading(window, 'Pick a theme')
  await window.keyboard.press('Enter')
  await heading(window, 'You’re all set!')
  await window.keyboard.press('Enter')

  provider.answer('Good to meet you.')
  await window.getByRole('textbox', { name: 'New chat' }).and(window.locator(':focus')).waitFor()
  await window.keyboard.type('Hello')
  await window.keyboard.press('Enter')
  await window.getByRole('region', { name: 'Messages' }).getByText('Good to meet you.').waitFor()
  expect([killed.said(), app.said()].filter((said) => said.includes('[error]'))).toEqual([])
})

test('a server on the computer is enough, even one that starts later, and setup comes back after quitting on the last page, but not after finishing', async () => {
  const provider = await startProvider()
  onTestFinished(() => provider.stop())
  let isAsleep = true
  provider.answerWhen(({ method }) => isAsleep && method === 'GET', { status: 503 })
  const home = mkdtempSync(path.join(tmpdir(), 'first-run-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  const start = async () => {
    forgetEndedBrowser(home)
    const app = await startApp({ home, environment: { TESSELWICK_WORKSPACE: undefined } })
    return { app, window: await sizedWindow(app) }
  }

  const { window, ...first } = await start()
  await press(window, 'Get started')
  // This home has no Documents folder.
  await window.getByText('There’s no Documents folder here').waitFor()
  await press(window, 'Continue')
  await press(window, 'Connect a server on this computer')
  await window.locator('[data-setup]').getByLabel('Base URL').fill(`${provider.address}/v1`)
  await press(window, 'Continue')
  await press(window, 'Save anyway')
  await heading(window, 'Pick your main model')
  await window.getByText('Couldn’t load models from Ollama').waitFor()
  await press(window, 'Continue')
  await heading(window, 'Pick a theme')
  await press(window, 'Continue')
  await heading(window, 'You’re all set!')
  await first.app.stop()
  expect(existsSync(path.join(home, 'Tesselwick/.tesselwick/workspace.json'))).toBe(true)

  const second = await start()
  await press(second.window, 'Continue')
  await press(second.window, 'Open Tesselwick')
  await second.window.getByRole('textbox', { name: 'New chat' }).click()
  isAsleep = false
  await second.window.getByRole('button', { name: 'Try again' }).click()
  await second.window.getByRole('button', { name: 'Model: Model Large' }).waitFor()
  await second.app.stop()

  const third = await start()
  await third.window.getByRole('textbox', { name: 'New chat' }).click()
  expect(await third.window.locator('[data-setup]').count()).toBe(0)
})

test('without a model, the last page says so and leads to the dialog for connecting one', async () => {
  const home = mkdtempSync(path.join(tmpdir(), 'first-run-'))
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  const window = await sizedWindow(await startApp({ home, environment: { TESSELWICK_WORKSPACE: undefined } }))
  for (const name of ['Get started', 'Continue', 'Not now', 'Continue']) await press(window, name)
  await heading(window, 'One thing is left')
  await window.getByRole('button', { name: 'Connect a model' }).and(window.locator(':focus')).waitFor()
  await window.keyboard.press('Enter')
  const dialog = window.getByRole('dialog', { name: 'Add a provider' })
  await dialog.getByRole('button', { name: 'Add key' }).waitFor()
  await window.locator('[data-setup]').waitFor({ state: 'detached' })
  expect(await dialog.evaluate((panel) => panel.contains(document.activeElement))).toBe(true)
  await window.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await window.getByText('Connect one to start.').waitFor()
})
