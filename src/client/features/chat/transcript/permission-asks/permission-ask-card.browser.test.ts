import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'

test('at 200 % in a small window, the folder’s name, the first line of the reason and the buttons are in sight', async () => {
  const page = await openScene(import.meta.url, 'FolderAsk')
  // In a window of 900 × 640, and in one of 1280 × 800, which has space left below the reply box.
  for (const chat of ['--conversation-height: 239px; --foot-air: 0px', '--conversation-height: 319px; --foot-air: 30px']) {
    await page.evaluate((style) => document.documentElement.setAttribute('style', style), chat)
    const card = (await page.locator('[data-slot=docked-card]').boundingBox())!
    const allow = (await page.getByRole('button', { name: 'Allow', exact: true }).boundingBox())!
    const name = (await page.getByText('Choir', { exact: true }).boundingBox())!
    const reason = (await page.getByText('I need the folder').boundingBox())!
    const lineHeight = 18
    expect(name.y).toBeGreaterThan(card.y)
    expect(reason.y).toBeGreaterThanOrEqual(name.y + name.height)
    expect(allow.y).toBeGreaterThanOrEqual(reason.y + lineHeight)
    expect(card.y + card.height).toBeGreaterThanOrEqual(allow.y + allow.height)
  }
})
