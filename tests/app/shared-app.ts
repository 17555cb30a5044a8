/**
 * One running app for the tests of a file, since a start costs more than most of them. Each finds a chat's empty box in the only
 * window; what the tests before have made in the workspace is still there, so it gives its chats and files names of their own.
 * After a test that fails, or that ends the app, the next one gets a new app.
 */
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, expect, onTestFinished } from 'vitest'
import { startProvider, type Provider } from '../provider/start-provider.ts'
import { answerAsides, connectProvider, forgetEndedBrowser, openNewTab, SIZE, sizedWindow, tabsOf, type Asides } from './chat-app.ts'
import { runApp, type App } from './run-app.ts'
import { placeWindow } from './start-display.ts'

type Kept = { app: App; home: App; provider?: Provider; asides: Asides }

let kept: Kept | undefined

// For the file that imports this. An app that is left would go on working until the whole run is over, and after it.
afterAll(endKept)

/** Also for a test that leaves the app as no other can use it. */
export async function endKept(): Promise<void> {
  const ended = kept
  kept = undefined
  await ended?.app.end()
  // The first one's home serves them all.
  await ended?.home.end()
  await ended?.provider?.stop()
}

/** On a display, which is the same for all tests of a file, the window has its real size. */
export async function sharedApp({ display }: { display?: string } = {}): Promise<{ app: App; window: Page }> {
  onTestFinished(({ task }) => (task.result?.state === 'fail' ? endKept() : undefined))
  if (kept?.app.hasEnded()) await endKept()
  const isKept = kept !== undefined
  const app = kept?.app ?? (await runApp({ display }))
  kept ??= { app, home: app, asides: {} }
  const window = display ? await app.window() : await sizedWindow(app)
  if (display) await placeWindow(window, { left: 0, top: 40, ...SIZE })
  if (isKept) await clear(app, window)
  else await tabsOf(window).first().waitFor()
  return { app, window }
}

/** With a provider that is connected, and answers what this test tells it to. */
export async function sharedChatApp(asides: Asides = {}): Promise<{ app: App; provider: Provider; window: Page }> {
  const { app, window } = await sharedApp()
  const own = kept!
  own.asides = asides
  if (own.provider) {
    own.provider.forget()
    await window.getByRole('textbox', { name: 'New chat' }).first().waitFor()
  } else {
    own.provider = await startProvider()
    await connectProvider(window, own.provider)
  }
  answerAsides(own.provider, asides)
  return { app, provider: own.provider, window }
}

/** Ends the app where it still runs, and starts it again on the same home. */
export async function restartShared(): Promise<{ app: App; window: Page }> {
  const own = kept!
  await own.app.stop()
  forgetEndedBrowser(own.home.home)
  own.app = await runApp({ home: own.home.home })
  return { app: own.app, window: await sizedWindow(own.app) }
}

/** Leaves what a new app shows: the chats in its only tab. */
async function clear(app: App, window: Page): Promise<void> {
  for (const other of await app.windows()) if (other !== window) await other.close()
  const tabs = tabsOf(window)
  await window.keyboard.press('Escape')
  // The app may just have started again.
  await tabs.first().waitFor()
  await openNewTab(window)
  for (let count = await tabs.count(); count > 1; count--) {
    await tabs.first().click({ button: 'middle' })
    await expect.poll(() => tabs.count(), { interval: 20 }).toBeLessThan(count)
  }
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Chat', exact: true }).click()
  await window.getByRole('tab', { name: 'Chats', selected: true }).waitFor()
}

let desks = 0

/** A new folder in the person's home for the files of one test. `name` is how its row in Files is called. */
export function newDesk({ home }: App): { folder: string; name: string } {
  const name = `Desk ${++desks}`
  const folder = path.join(home, name)
  mkdirSync(folder)
  return { folder, name }
}
