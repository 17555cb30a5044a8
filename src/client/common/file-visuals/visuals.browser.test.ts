import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

const show = (page: Page, isShown: boolean) =>
  page.evaluate((wanted) => (window as unknown as { show: (isShown: boolean) => void }).show(wanted), isShown)

test('of a hundred thumbnails, only those that stay in view load their picture', async () => {
  const page = await openScene(import.meta.url, 'Thumbnails', { expectedErrors: /404/ })
  const asked: number[] = []
  await page.route('https://pictures.test/*', async (route) => {
    const index = Number(/(\d+)\.svg/.exec(route.request().url())![1])
    asked.push(index)
    const body = '<svg xmlns="http://www.w3.org/2000/svg" width="200" height="100"><rect width="200" height="100" fill="teal"/></svg>'
    // The second file has no picture.
    await route.fulfill(index === 1 ? { status: 404 } : { contentType: 'image/svg+xml', body })
  })
  const visual = (index: number) => page.locator(`[data-row="${index}"] [data-file-visual]`)
  await show(page, true)
  await expect.poll(() => asked).toHaveLength(4)
  expect(asked).toEqual([0, 1, 2, 3])
  // The picture is twice as wide as it is high, so it fills the box's width.
  await expect.poll(async () => (await visual(0).boundingBox())!.width).toBe(76)
  await expect.poll(() => visual(1).textContent()).toBe('jpg')
  expect(await visual(1).locator('img').count()).toBe(0)

  await page.locator('[data-scroller]').evaluate(async (box) => {
    // On a busy computer, a frame can take longer than a picture has to stay in view.
    const begin = window.setTimeout.bind(window)
    window.setTimeout = ((work: () => void, ms = 0) => begin(work, ms + 60_000)) as typeof setTimeout
    for (let top = 0; top < 6000; top += 240) {
      box.scrollTop = top
      await new Promise((resolve) => requestAnimationFrame(resolve))
    }
    window.setTimeout = begin
    box.scrollTop = 6000
  })
  await expect.poll(() => asked.length).toBeGreaterThan(4)
  expect(Math.min(...asked.slice(4))).toBeGreaterThan(70)

  // When it is drawn again, the picture is there from the first frame.
  await show(page, false)
  await show(page, true)
  expect([await visual(0).locator('img').count(), await visual(50).locator('img').count()]).toEqual([1, 0])
})

test('icons and folders are drawn from shapes, in colours that suit the background', async () => {
  const page = await openScene(import.meta.url, 'FileIcons', { file: '../../screens/debug/debug-pages.scenes.tsx', theme: 'dark' })
  const icons = page.locator('svg:has(> use)')
  await icons.first().waitFor()
  const drawn = await icons.evaluateAll((all) =>
    (all as SVGSVGElement[]).map((icon) => {
      const { height, width } = icon.querySelector('use')!.getBBox()
      return {
        color: getComputedStyle(icon).color,
        isOnLight: icon.closest('[data-file-system-on-light]') !== null,
        size: Math.min(height, width),
      }
    }),
  )
  expect(drawn.every(({ size }) => size > 9)).toBe(true)
  // Colours for dark backgrounds are lighter.
  const lightness = ({ color }: { color: string }) => Number(/oklch\(([\d.]+)/.exec(color)![1])
  const [onLight, onDark] = [drawn.filter(({ isOnLight }) => isOnLight), drawn.filter(({ isOnLight }) => !isOnLight)]
  expect(Math.max(...onLight.map(lightness))).toBeLessThan(Math.min(...onDark.map(lightness)))
  const isLoaded = await page
    .locator('img')
    .evaluateAll((all) => (all as HTMLImageElement[]).every(({ naturalWidth }) => naturalWidth === 64))
  expect(isLoaded).toBe(true)
})
