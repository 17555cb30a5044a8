import { globSync, rmSync } from 'node:fs'
import path from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect } from 'vitest'
import type { Provider } from '../provider/start-provider.ts'
import type { App } from './run-app.ts'

/** A window with space for the inbox beside the chat. */
export const SIZE = { width: 1280, height: 800 }

const isForTitle = ({ body, method }: { body: Record<string, unknown>; method: string }) => method === 'POST' && !body.tools
const isForSuggestions = ({ text }: { text: string }) => text.includes('Suggest what the person might send next')
const isForSummary = ({ text }: { text: string }) => text.includes('the one line that stands for')

export type Asides = { title?: string; summary?: string }

/** Answers the app's own requests to a model, such as those for titles. */
export function answerAsides(provider: Provider, { title = 'Spring tour', summary = '' }: Asides = {}): void {
  provider.answerWhen(isForSummary, summary)
  provider.answerWhen(isForTitle, title)
  provider.answerWhen(isForSuggestions, 'NONE')
}

/** Without animations, unless the test is about what they can get in the way of: the keyboard and the focus. */
export async function sizedWindow(app: App, { isAnimated = false } = {}): Promise<Page> {
  const window = await app.window()
  await window.emulateMedia({ reducedMotion: isAnimated ? 'no-preference' : 'reduce' })
  await window.setViewportSize(SIZE)
  return window
}

/** Connects the provider like a person does, with one of the options that a new chat offers until there is a model. */
export async function connectProvider(window: Page, provider: Provider): Promise<void> {
  await window.getByRole('button', { name: 'Add key' }).click()
  await window.getByRole('combobox', { name: 'Provider' }).click()
  await window.getByRole('option', { name: 'Ollama' }).click()
  await window.getByLabel('Base URL').fill(`${provider.address}/v1`)
  await window.getByRole('button', { name: 'Add a provider' }).click()
  await window.getByRole('textbox', { name: 'New chat' }).waitFor()
}

export const tabsOf = (window: Page): Locator => window.getByRole('tablist', { name: 'Tabs', exact: true }).getByRole('tab')

/**
 * Opens a tab with the keyboard shortcut and waits until it is shown. On a busy computer, the next click could still hit the previous tab.
 */
export async function openNewTab(window: Page): Promise<void> {
  const tabs = tabsOf(window)
  const before = await tabs.count()
  await window.keyboard.press('Control+t')
  // The previous tab may have been a new one too.
  await expect.poll(() => tabs.count(), { interval: 20 }).toBeGreaterThan(before)
  await window.getByRole('tab', { name: 'New tab', selected: true }).waitFor()
}

/** Types into the focused element, and sends the text. */
export async function say(window: Page, words: string): Promise<void> {
  await window.keyboard.type(words)
  await window.keyboard.press('Enter')
}

/** Removes the files that say how to connect to a browser. The next browser writes its own. */
export function forgetEndedBrowser(home: string): void {
  for (const file of globSync(path.join(home, '**/DevToolsActivePort'))) rmSync(file)
}
