import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

type Scene = typeof globalThis & {
  added: { config: { apiKey: string; baseURL?: string; displayName?: string; type: string }; skipValidation?: boolean }[]
  answerSlow: () => void
  keptElsewhere: () => string
}
const added = (page: Page) => page.evaluate(() => (globalThis as Scene).added)
async function choose(page: Page, name: string) {
  await page.getByRole('combobox', { name: 'Provider' }).click()
  // The list opens in the next frame, and then takes the focus.
  await page.locator('[data-slot=select-content]:focus-within').waitFor()
  // By keyboard, since an arrow for scrolling can lie over the option.
  await page.getByRole('option', { name, exact: true }).press('Enter')
  // While it fades out, its options could still be chosen, and the next press would open it again above what the test clicks.
  await page.getByRole('listbox').waitFor({ state: 'hidden' })
}

/** A new chat offers other ways besides a key. */
async function openNewChat(scene: string) {
  const page = await openScene(import.meta.url, scene)
  await page.getByRole('button', { name: 'Add key' }).press('Enter')
  await expect.poll(() => page.evaluate(() => document.activeElement !== document.body)).toBe(true)
  return page
}

test('a new chat without a model shows the form, and a wrong key is explained, stays, and appears nowhere else in the page', async () => {
  const page = await openNewChat('NewChat')
  await choose(page, 'Anthropic')
  const key = page.getByLabel('API key')
  await expect.poll(() => key.evaluate((field) => field === document.activeElement)).toBe(true)
  await page.keyboard.type('sk-ant-wrong-4711')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').filter({ hasText: 'Couldn’t check the Anthropic API key' }).waitFor()
  expect(await key.inputValue()).toBe('sk-ant-wrong-4711')
  expect(await page.evaluate(() => (globalThis as Scene).keptElsewhere())).not.toContain('4711')

  await page.getByRole('button', { name: 'Save anyway' }).click()
  await page.getByRole('textbox', { name: 'Message' }).waitFor()
  // The person can send a message at once.
  expect(await page.getByRole('button', { name: 'Model: Sonata 5' }).count()).toBe(1)
  expect((await added(page)).map(({ skipValidation }) => skipValidation)).toEqual([false, true])
  expect(await page.evaluate(() => (globalThis as Scene).keptElsewhere())).not.toContain('4711')
})

test('a key of another provider is named before anybody gets it, and is still there once that one is chosen', async () => {
  const page = await openNewChat('NewChat')
  await choose(page, 'OpenAI')
  await page.getByLabel('API key').fill('sk-ant-4711')
  await page.keyboard.press('Enter')
  await page.getByRole('alert').filter({ hasText: 'This key is from Anthropic' }).waitFor()
  expect(await added(page)).toEqual([])
  await choose(page, 'Anthropic')
  expect(await page.getByLabel('API key').inputValue()).toBe('sk-ant-4711')
})

test('an empty key is requested, and not saved anyway', async () => {
  const page = await openNewChat('NewChat')
  await choose(page, 'Anthropic')
  await page.getByRole('button', { name: 'Add a provider' }).click()
  await page.getByRole('alert').filter({ hasText: 'Paste your Anthropic key' }).waitFor()
  await expect.poll(() => page.getByLabel('API key').evaluate((field) => field === document.activeElement)).toBe(true)
  expect(await page.getByRole('button', { name: 'Save anyway' }).count()).toBe(0)
  expect(await page.getByLabel('Base URL').count()).toBe(0)
})

test('OpenRouter creates its key in the browser: canceled, refused and successful, with no key to copy', async () => {
  const page = await openNewChat('NewChat')
  await choose(page, 'OpenRouter')
  const way = page.getByRole('button', { name: 'Continue with OpenRouter' })
  // The button has the focus, and no key is requested first.
  await way.and(page.locator(':focus')).press('Enter')
  await page.getByText('Finish connecting OpenRouter in your browser').waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await way.click()
  await page.getByText('OpenRouter didn’t create a key.').waitFor()
  await way.click()
  await page.getByRole('textbox', { name: 'Message' }).waitFor()
  expect(await added(page)).toEqual([])
})

test('without a keyring the form says how to get one before a key is typed, and accepts the key once there is one', async () => {
  const page = await openNewChat('WithoutKeyring')
  await choose(page, 'Anthropic')
  const notice = page.getByRole('alert')
  await notice.getByText('sudo apt-get install gnome-keyring').waitFor()
  expect(await page.getByLabel('API key').count()).toBe(0)
  for (const server of ['Ollama', 'OpenAI-compatible']) {
    await choose(page, server)
    await page.getByLabel('Base URL').waitFor()
    expect(await notice.count()).toBe(0)
  }
  await choose(page, 'Anthropic')
  await notice.getByRole('button', { name: 'Try again' }).click()
  await page.getByLabel('API key').waitFor()
})

test('if saved keys are locked, a new chat says so, and continues once they are open', async () => {
  const page = await openScene(import.meta.url, 'LockedNewChat')
  await page.getByRole('alert').filter({ hasText: 'The keyring is locked.' }).waitFor()
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByRole('textbox', { name: 'Message' }).waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)
})

test('a server needs its address, and the answer to a closed form does not affect a second one', async () => {
  const page = await openScene(import.meta.url, 'InDialog')
  await choose(page, 'OpenAI-compatible')
  await page.getByRole('button', { name: 'Add a provider' }).click()
  const address = page.getByLabel('Base URL')
  await expect.poll(() => address.evaluate((field) => field === document.activeElement)).toBe(true)
  expect(await address.getAttribute('aria-invalid')).toBe('true')

  await address.fill('slow.example.com')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Open again' }).click()
  await choose(page, 'Anthropic')
  await page.getByLabel('API key').fill('sk-2')
  await page.evaluate(() => (globalThis as Scene).answerSlow())
  await page.waitForTimeout(300)
  expect(await page.getByLabel('API key').inputValue()).toBe('sk-2')
})

test('a server on this computer needs no key, and a name that is taken is always refused', async () => {
  const page = await openScene(import.meta.url, 'InDialog')
  await choose(page, 'OpenAI')
  // There already is one, so the new one needs a name.
  await expect.poll(() => page.getByLabel('Name', { exact: true }).evaluate((field) => field === document.activeElement)).toBe(true)
  await page.keyboard.type('Taken')
  await page.getByLabel('API key').fill('sk-1')
  await page.getByRole('button', { name: 'Add a provider' }).click()
  await page.getByText('A provider named "Taken" already exists.').waitFor()
  expect(await page.getByRole('button', { name: 'Save anyway' }).count()).toBe(0)

  await choose(page, 'Ollama')
  expect(await page.getByLabel('API key').count()).toBe(0)
  await page.getByLabel('Base URL').fill('localhost:4000//asleep/')
  await page.getByRole('button', { name: 'Add a provider' }).click()
  await page.getByText('Couldn’t load models from Ollama').waitFor()
  await page.getByRole('button', { name: 'Try again' }).click()
  // The provider's models are offered at once, also by keyboard.
  await page.getByRole('option', { name: 'Opus 5' }).waitFor()
  await page.getByRole('button', { name: 'Skip' }).focus()
  await page.keyboard.press('Shift+Tab')
  await page.keyboard.press('Home')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Space')
  await page.getByRole('option', { name: 'Haiku', checked: true }).waitFor()
  await page.getByRole('button', { name: 'Done' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect((await added(page)).at(-1)?.config).toEqual({
    type: 'ollama',
    apiKey: 'NOT_NEEDED',
    baseURL: 'http://localhost:4000/asleep',
    displayName: 'Ollama',
  })
})
