/**
 * One running app for the tests of a file, because a start takes longer than most of them. Each test gets the only window, with the empty
 * box of a new chat. Chats and files of earlier tests are still there, so each test needs its own names. After a test that fails or ends
 * the app, the next one gets a new app.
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

// For the file that imports this. Otherwise, the app would keep running until the test run is over, and longer.
afterAll(endKept)

/** Also call this after a test that leaves the app unusable for others. */
export async function endKept(): Promise<void> {
  const ended = kept
  kept = undefined
  await ended?.app.end()
  // All of them use the first one's home.
  await ended?.home.end()
  await ended?.provider?.stop()
}

type Shown = { display?: string; isAnimated?: boolean }

/** On a display, the window has its real size. All tests of a file must use the same one. */
export async function sharedApp({ display, isAnimated }: Shown = {}): Promise<{ app: App; window: Page }> {
  onTestFinished(({ task }) => (task.result?.state === 'fail' ? endKept() : undefined))
  if (kept?.app.hasEnded()) await endKept()
  const isKept = kept !== undefined
  const app = kept?.app ?? (await runApp({ display }))
  kept ??= { app, home: app, asides: {} }
  const window = display ? await app.window() : await sizedWindow(app, { isAnimated })
  if (display) await placeWindow(window, { left: 0, top: 40, ...SIZE })
  if (isKept) await clear(app, window)
  else await tabsOf(window).first().waitFor()
  return { app, window }
}

/** With a connected provider, which answers what this test says. */
export async function sharedChatApp({ display, isAnimated, ...asides }: Asides & Shown = {}): Promise<{
  app: App
  provider: Provider
  window: Page
}> {
  const { app, window } = await sharedApp({ display, isAnimated })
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

/** Ends the app if it is still running, and starts it again with the same home. */
export async function restartShared(shown: Pick<Shown, 'isAnimated'> = {}): Promise<{ app: App; window: Page }> {
  const own = kept!
  await own.app.stop()
  forgetEndedBrowser(own.home.home)
  own.app = await runApp({ home: own.home.home })
  return { app: own.app, window: await sizedWindow(own.app, shown) }
}

/** Returns to the state of a new app: only one tab, with the chats. */
async function clear(app: App, window: Page): Promise<void> {
  for (const other of await app.windows()) if (other !== window) await other.close()
  const tabs = tabsOf(window)
  await window.keyboard.press('Escape')
  // The app may have only just restarted.
  await tabs.first().waitFor()
  await openNewTab(window)
  for (let count = await tabs.count(); count > 1; count--) {
    await tabs.first().click({ button: 'middle' })
    // A page may hold what the last test has written there.
    const leave = window.getByRole('dialog', { name: 'Leave this page?' }).getByRole('button', { name: 'Leave' })
    const closed = async () => {
      if (await leave.isVisible()) await leave.click()
      return tabs.count()
    }
    await expect.poll(closed, { interval: 20 }).toBeLessThan(count)
  }
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Chat', exact: true }).click()
  await window.getByRole('tab', { name: 'Chats', selected: true }).waitFor()
}

let desks = 0

/** Creates a folder in the person's home for one test's files. `name` is the name of its row in Files. */
export function newDesk({ home }: App): { folder: string; name: string } {
  const name = `Desk ${++desks}`
  const folder = path.join(home, name)
  mkdirSync(folder)
  return { folder, name }
}
