import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { openScene, type SceneOptions } from '../../../../../../tests/browser/open-scene.ts'

const flat = (width: number, height: number) => sharp({ create: { background: 'teal', channels: 3, height, width } })
const DRAWING = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 200 100"><circle cx="100" cy="50" r="50" fill="teal"/></svg>'
/** Created only once, because it takes a while. */
const large = flat(6000, 3400).jpeg().toBuffer()
const FILES: Record<string, () => Promise<{ contentType: string; body: Buffer | string }>> = {
  'wide.png': async () => ({ contentType: 'image/png', body: await flat(4000, 1000).png().toBuffer() }),
  'other.png': async () => ({ contentType: 'image/png', body: await flat(2000, 2000).png().toBuffer() }),
  'small.png': async () => ({ contentType: 'image/png', body: await flat(60, 40).png().toBuffer() }),
  'large.jpg': async () => ({ contentType: 'image/jpeg', body: await large }),
  'drawing.svg': async () => ({ contentType: 'image/svg+xml', body: DRAWING }),
  'broken.png': async () => ({ contentType: 'image/png', body: 'not a picture' }),
  'photo.heic': async () => ({ contentType: 'image/heic', body: 'what no browser reads' }),
}

async function openPictures(options?: SceneOptions) {
  const page = await openScene(import.meta.url, 'Pictures', options)
  await page.route('https://pictures.test/*', async (route) => {
    const file = await FILES[new URL(route.request().url()).pathname.slice(1)]?.()
    await route.fulfill(file ? { ...file, headers: { 'access-control-allow-origin': '*' } } : { status: 404 })
  })
  return page
}
const picture = (page: Page) => page.locator('[data-picture]')
async function open(page: Page, name: string, preview?: string) {
  await page.evaluate(([filename, address]) => window.picture.open(filename!, address), [name, preview])
  await expect
    .poll(() => picture(page).evaluate((drawn) => getComputedStyle(drawn).visibility + getComputedStyle(drawn).opacity))
    .toBe('visible1')
}
/** Waits until nothing moves any more. */
async function boxOf(page: Page) {
  await picture(page).evaluate(async (drawn) => {
    await new Promise(requestAnimationFrame)
    await new Promise(requestAnimationFrame)
    await Promise.allSettled(drawn.getAnimations().map(({ finished }) => finished))
  })
  return (await picture(page).boundingBox())!
}
/** Where the point of the picture is now that was at `at` in `before`. */
const spotOf = (before: Awaited<ReturnType<typeof boxOf>>, after: Awaited<ReturnType<typeof boxOf>>, at: { x: number; y: number }) => ({
  x: after.x + ((at.x - before.x) / before.width) * after.width,
  y: after.y + ((at.y - before.y) / before.height) * after.height,
})

test('zooming keeps the point under the pointer in place, even if the picture is smaller than its pane', async () => {
  const page = await openPictures()
  await page.evaluate(() => window.picture.zoom(1.5))
  await open(page, 'wide.png')
  const at = { x: 333, y: 380 }
  const fitted = await boxOf(page)
  expect([fitted.x, fitted.width].map(Math.round)).toEqual([24, 1152])
  const isHeld = async (grownBy: number) => {
    const now = await boxOf(page)
    const spot = spotOf(fitted, now, at)
    expect(Math.hypot(spot.x - at.x, spot.y - at.y)).toBeLessThan(1)
    expect(now.width / fitted.width).toBeCloseTo(grownBy, 1)
  }
  await page.mouse.move(at.x, at.y)
  await page.keyboard.down('Control')
  for (let step = 0; step < 10; step++) {
    await page.mouse.wheel(0, -120)
    await page.evaluate(() => new Promise(requestAnimationFrame))
  }
  await page.keyboard.up('Control')
  await isHeld(Math.exp(1.5))

  await page.mouse.click(at.x, at.y)
  expect(await boxOf(page)).toEqual(fitted)
  // A double-click counts as one click: it zooms to the actual size and not back out.
  await page.mouse.dblclick(at.x, at.y)
  await isHeld(4000 / 1152)
  await page.keyboard.press('0')
  expect(await boxOf(page)).toEqual(fitted)
  // Zooming in steps also stops at the actual size.
  for (const grownBy of [1.5, 2.25, 3.375, 4000 / 1152, (4000 / 1152) * 1.5]) {
    await page.keyboard.press('+')
    await isHeld(grownBy)
  }
})

test('dragging moves the picture, even beyond the pane, and does not count as a click', async () => {
  const page = await openPictures({ size: { width: 640, height: 480 } })
  await open(page, 'wide.png')
  const fitted = await boxOf(page)
  await page.mouse.click(320, 260)
  const near = await boxOf(page)
  expect(Math.round(near.width)).toBe(4000)
  await page.mouse.move(320, 260)
  await page.mouse.down()
  await page.mouse.move(220, 200, { steps: 4 })
  await page.mouse.move(120, -40)
  await page.mouse.up()
  const dragged = await boxOf(page)
  expect([dragged.x - near.x, dragged.width].map(Math.round)).toEqual([-200, 4000])
  await page.keyboard.press('ArrowLeft')
  expect(Math.round((await boxOf(page)).x - dragged.x)).toBe(64)
  // The wheel moves the picture, but not beyond its edges.
  await page.mouse.move(320, 260)
  await page.mouse.wheel(0, 30)
  await page.mouse.wheel(90_000, 0)
  await expect.poll(async () => Math.round((await boxOf(page)).x + 4000)).toBe(Math.round(fitted.x + fitted.width))
  await page.setViewportSize({ width: 500, height: 480 })
  await expect.poll(async () => Math.round((await boxOf(page)).width)).toBe(4000)
})

test('two fingers zoom around the point between them, and lifting them is not a click', async () => {
  const page = await openPictures()
  await open(page, 'other.png')
  const fitted = await boxOf(page)
  const devtools = await page.context().newCDPSession(page)
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number; id: number }[]) =>
    devtools.send('Input.dispatchTouchEvent', { touchPoints, type })
  await touch('touchStart', { id: 1, x: 500, y: 400 })
  await touch('touchStart', { id: 1, x: 500, y: 400 }, { id: 2, x: 600, y: 400 })
  await touch('touchMove', { id: 1, x: 450, y: 400 }, { id: 2, x: 650, y: 400 })
  await touch('touchEnd')
  const pinched = await boxOf(page)
  expect(pinched.width / fitted.width).toBeCloseTo(2, 1)
  expect(Math.abs(spotOf(fitted, pinched, { x: 550, y: 400 }).x - 550)).toBeLessThan(1)
})

test('vector drawings fill the space, small pictures keep their size, and an unreadable one shows its preview or an explanation', async () => {
  const page = await openPictures({ theme: 'dark' })
  await open(page, 'drawing.svg')
  const drawing = await boxOf(page)
  expect(drawing.width / drawing.height).toBeCloseTo(2, 2)
  await open(page, 'small.png')
  const small = await boxOf(page)
  expect([small.width, small.height]).toEqual([60, 40])
  await page.mouse.click(small.x + 20, small.y + 20)
  expect(await boxOf(page)).toEqual(small)
  await open(page, 'photo.heic', 'https://pictures.test/small.png')
  expect((await boxOf(page)).width).toBe(60)
  await page.evaluate(() => window.picture.open('broken.png'))
  await expect.poll(() => page.evaluate(() => window.picture.failed)).toEqual(['broken.png'])
})

test('the previous picture stays visible until the next one is there', async () => {
  const page = await openPictures()
  await open(page, 'wide.png')
  let send = () => {}
  const isAsked = new Promise<void>((resolve) => {
    void page.route('https://pictures.test/other.png', async (route) => {
      resolve()
      await new Promise<void>((answer) => (send = answer))
      await route.fallback()
    })
  })
  const seen = await page.evaluate(() => {
    window.picture.open('other.png')
    return Array.from(document.images, (image) => [image.src.split('/').at(-1), image.complete && image.naturalWidth])
  })
  expect(seen).toContainEqual(['wide.png', 4000])
  await isAsked
  send()
  await expect.poll(() => page.evaluate(() => document.images.length)).toBe(1)
})

test('a huge picture is moved as a smaller copy, and becomes sharp when it rests', async () => {
  const page = await openPictures()
  await open(page, 'large.jpg')
  expect(await picture(page).evaluate((drawn: HTMLCanvasElement) => drawn.width)).toBeLessThan(4000)
  const fitted = await boxOf(page)
  await page.mouse.click(300, 300)
  const near = await boxOf(page)
  expect(Math.round(near.width)).toBe(6000)
  expect(Math.abs(spotOf(fitted, near, { x: 300, y: 300 }).x - 300)).toBeLessThan(1)
  await page.locator('canvas:not([data-picture])').waitFor()
  // Nothing of it remains when the next picture opens.
  await open(page, 'small.png')
  expect(await page.locator('canvas').count()).toBe(0)
})

test('a rewritten picture keeps the view, and an incomplete one only counts if nothing follows', async () => {
  const page = await openPictures()
  await page.route(/version=(2|4)$/, (route) => route.fulfill({ body: 'half', contentType: 'image/png' }))
  await open(page, 'wide.png')
  await page.mouse.click(300, 400)
  const near = await boxOf(page)
  for (const version of [1, 2, 3, 4]) {
    await page.evaluate((next) => window.picture.rewrite(next), version)
    const whole = version - ((version + 1) % 2)
    await expect.poll(() => picture(page).getAttribute('src')).toMatch(new RegExp(`version=${whole}$`))
    await page.waitForTimeout(200)
    expect(await boxOf(page)).toEqual(near)
  }
  expect(await page.evaluate(() => window.picture.failed)).toEqual([])
  await expect.poll(() => page.evaluate(() => window.picture.failed), { timeout: 8000 }).toEqual(['wide.png'])
})

test('a picture whose pane was hidden comes back with the same zoom', async () => {
  const page = await openPictures()
  for (const name of ['wide.png', 'large.jpg']) {
    await open(page, name)
    await page.mouse.click(300, 400)
    const near = await boxOf(page)
    expect(near.width).toBeGreaterThan(3000)
    const root = page.locator('#root')
    await root.evaluate((element) => (element.style.display = 'none'))
    await page.waitForTimeout(300)
    await root.evaluate((element) => (element.style.display = ''))
    await page.waitForTimeout(300)
    expect(await boxOf(page)).toEqual(near)
  }
  expect(await page.evaluate(() => window.picture.failed)).toEqual([])
})

test.each([
  ['small.png', 60, 40],
  ['drawing.svg', 300, 150],
])('the copy shortcut copies an open picture such as %s', async (name, width, height) => {
  const page = await openPictures()
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await open(page, name)
  await picture(page).click()
  await page.keyboard.press('Control+c')
  const copied = () =>
    page.evaluate(async () => {
      const [item] = await navigator.clipboard.read()
      if (!item?.types.includes('image/png')) return undefined
      const bitmap = await createImageBitmap(await item.getType('image/png'))
      return [bitmap.width, bitmap.height]
    })
  await expect.poll(copied).toEqual([width, height])
})
