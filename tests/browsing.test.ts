import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { restartShared, sharedChatApp } from './app/shared-app.ts'

const tab = (window: Page, name: string) => window.getByRole('tab', { name, exact: true })
const field = (window: Page) => window.getByLabel('Address', { exact: true }).filter({ visible: true })
const pagesIn = (window: Page) => window.locator('[data-guest]').count()

/** Clicks the link at the top of the page that is shown. */
async function clickInPage(window: Page): Promise<void> {
  const place = await window.getByRole('region', { name: 'Page' }).boundingBox()
  if (!place) throw new Error('No page is shown')
  await window.mouse.click(place.x + 40, place.y + 40)
}

async function goTo(window: Page, address: string): Promise<void> {
  await field(window).fill(address)
  await window.keyboard.press('Enter')
}

test('a person browses beside a chat and in the strip, and finds the pages again after a restart', async () => {
  // Every page is named by its path.
  const site = await serveSite(({ url = '' }, response) =>
    response.end(`<title>Page ${url}</title><body style="margin: 0"><a href="/rooms" style="display: block; height: 100px">Rooms</a>`),
  )
  onTestFinished(() => void site.stop())
  const pagesAsked = () => site.asked.splice(0).filter((path) => path !== '/favicon.ico')
  const { provider, window } = await sharedChatApp({ title: 'Rooms' })
  provider.answer(`See [De Wilg](${site.address}/wilg).`)
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Which hostel?')
  await window.getByRole('link', { name: 'De Wilg' }).click()
  await tab(window, 'Page /wilg').waitFor()

  await clickInPage(window)
  await tab(window, 'Page /rooms').waitFor()
  await window.getByRole('button', { name: 'Reload' }).waitFor()
  // The page has the keyboard, and the app its chords all the same.
  await window.keyboard.press('Alt+ArrowLeft')
  await tab(window, 'Page /wilg').waitFor()

  await goTo(window, 'http://nowhere.invalid/')
  await window.getByRole('heading', { name: 'This page can’t be reached' }).waitFor()
  await goTo(window, `${site.address}/typed`)
  await tab(window, 'Page /typed').waitFor()
  await window.getByRole('heading', { name: 'This page can’t be reached' }).waitFor({ state: 'detached' })

  await window.keyboard.press('Control+t')
  await window.getByRole('button', { name: 'Browser' }).click()
  await goTo(window, `${site.address}/strip`)
  await tab(window, 'Page /strip').waitFor()
  expect(await pagesIn(window)).toBe(2)

  pagesAsked()
  const { window: next } = await restartShared()
  await tab(next, 'Page /strip').waitFor()
  await expect.poll(pagesAsked).toEqual(['/strip'])
  await tab(next, 'Rooms').click()
  await tab(next, 'Page /typed').waitFor()
  await expect.poll(pagesAsked).toEqual(['/typed'])
  await tab(next, 'Page /strip').click({ button: 'middle' })
  await expect.poll(() => pagesIn(next)).toBe(1)
})
