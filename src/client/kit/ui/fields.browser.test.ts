/*
 * Checks input groups, floating panels, tooltips and text layout in a real browser, since focus,
 * computed styles and measured boxes need real layout. Each test opens one scene and reads results
 * back from the page. Where a scene has something to report, it writes it to the document title.
 */
import { expect, test } from 'vitest'
import { openScene, sharedScene } from '../../../../tests/browser/open-scene.ts'

test('a click on a field’s text focuses the field, one on its button does not, and the focus ring surrounds everything', async () => {
  const page = await openScene(import.meta.url, 'Search')
  const outline = (locator: ReturnType<typeof page.locator>) => locator.evaluate((element) => getComputedStyle(element).outlineStyle)
  const input = page.getByRole('textbox', { name: 'Search' })
  const isFocused = () => input.evaluate((element) => element === document.activeElement)
  // The button comes first, while nothing has focused the field yet. After the click on the text,
  // this check would prove nothing.
  await page.getByRole('button', { name: 'Clear' }).click()
  expect(await isFocused()).toBe(false)
  await page.getByText('Find').click()
  expect(await isFocused()).toBe(true)
  // The ring is drawn as an outline on the group, and the input inside must not draw a second one.
  expect([await outline(page.getByTestId('group')), await outline(input)]).toEqual(['solid', 'none'])
  // The class h-9 is 2.25rem, which is 36 pixels at a root size of 16.
  expect((await page.getByTestId('group').boundingBox())?.height).toBe(36)
})

test('floating elements use the window’s zoom, fit next to their trigger, and get no keys while they fade', async () => {
  // A low window, so that the hundred lines in the panel can't fit and it has to limit its height.
  const size = { width: 600, height: 400 }
  const page = await openScene(import.meta.url, 'ZoomedList', { size })
  await page.getByRole('button', { name: 'All' }).click()
  const panel = page.getByRole('dialog')
  await panel.waitFor()
  const box = await panel.boundingBox()
  // The panel is 288 pixels wide without zoom, so 432 at a zoom of 1.5. With 0 digits, the
  // difference must stay below half a pixel.
  expect(box?.width).toBeCloseTo(288 * 1.5, 0)
  expect((box?.y ?? 0) + (box?.height ?? 0)).toBeLessThanOrEqual(size.height)

  // Full opacity means that the fade-in is over, so the slow transition added next applies to the
  // fade-out.
  await expect.poll(() => panel.evaluate((element) => getComputedStyle(element).opacity)).toBe('1')
  await page.addStyleTag({ content: '* { transition-duration: 60s !important }' })
  await page.getByRole('button', { name: 'Pick' }).focus()
  // The first Enter picks and closes. The second comes while the panel is still fading, and if it
  // arrived, the title would end in "picked picked".
  for (const key of ['Enter', 'Enter']) await page.keyboard.press(key)
  expect(await page.title()).toBe('Scene picked')
})

test('a tooltip opens for the keyboard, not for a click, and only catches the pointer where it may', async () => {
  const page = await openScene(import.meta.url, 'Hints')
  const tooltip = page.getByRole('tooltip')
  const button = (row: string) => page.getByTestId(row).getByRole('button')
  await page.keyboard.press('Tab')
  await tooltip.waitFor()
  // The button must point to the tooltip by id, so that a screen reader reads it as the button's
  // description.
  expect(await button('held').getAttribute('aria-describedby')).toBe(await tooltip.getAttribute('id'))
  await page.keyboard.press('Escape')
  await expect.poll(() => tooltip.count()).toBe(0)
  await button('held').dispatchEvent('pointerdown')
  await button('held').click()
  await expect.poll(() => tooltip.count()).toBe(0)

  for (const [row, events] of [
    ['held', 'auto'],
    ['passed', 'none'],
  ]) {
    // Moves the pointer away and waits for the old tooltip to go. Otherwise the wait after the
    // hover could be met by the tooltip of the previous row.
    await page.mouse.move(0, 0)
    await expect.poll(() => tooltip.count()).toBe(0)
    await button(row).hover()
    await tooltip.waitFor()
    expect(await tooltip.evaluate((element) => getComputedStyle(element).pointerEvents)).toBe(events)
  }
})

test('single-key shortcuts do not affect elements that accept typed text', async () => {
  const page = await openScene(import.meta.url, 'Targets')
  const answers: Record<string, string> = {}
  for (const name of ['text', 'checkbox', 'textarea', 'editable', 'button', 'picture', 'plain']) {
    // Each click overwrites the title, so the answer is read before the next element is clicked.
    await page.getByTestId(name).click()
    answers[name] = await page.title()
  }
  expect(answers).toEqual({
    text: 'true',
    checkbox: 'true',
    textarea: 'true',
    editable: 'true',
    button: 'false',
    picture: 'false',
    plain: 'false',
  })
})

test('scrolling inside a window never moves the window itself', async () => {
  const page = await openScene(import.meta.url, 'LongPage')
  // The page is exactly as high as the window, which leaves nothing to scroll.
  expect(await page.evaluate(() => document.documentElement.scrollHeight - innerHeight)).toBe(0)
})

test('a shortened title keeps its beginning, even in Arabic', async () => {
  const page = await sharedScene(import.meta.url, 'LongTitle')
  // Measures the first character alone. Arabic starts at the right, so if the wrong end were cut,
  // this letter would lie beyond the right edge of the line. One pixel is allowed for rounding.
  const isFirstLetterShown = await page.locator('p').evaluate((line) => {
    const first = document.createRange()
    first.setStart(line.firstChild!, 0)
    first.setEnd(line.firstChild!, 1)
    return first.getBoundingClientRect().right <= line.getBoundingClientRect().right + 1
  })
  expect(isFirstLetterShown).toBe(true)
})
