/*
 * Checks in a real browser that a person can go on writing after a closing formula or table when
 * only footnotes follow. Each case writes a file to the scene's disk, opens it, reaches the gap by
 * keys or a click, types, and compares the saved text.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'
import type { MarkdownEditorScene } from '../markdown-editor.scenes.tsx'

type InPage = typeof globalThis & { scene: MarkdownEditorScene }

const FORMULA = '$$\nx^2\n$$'
const TABLE = '| A | B |\n| --- | --- |\n| c | d |'

/**
 * Aims 3 pixels above the footnotes, so the click falls in the gap below the last block and not on
 * a footnote.
 */
async function clickBelow(page: Page): Promise<void> {
  const { x, y } = (await page.locator('.ProseMirror dl').boundingBox())!
  await page.mouse.click(x + 60, y - 3)
}
async function arrowsBelow(page: Page): Promise<void> {
  await page.getByText('Start.').click()
  for (const key of ['End', 'ArrowDown', 'ArrowDown']) await page.keyboard.press(key)
}

test.each([
  ['a formula, by arrow', FORMULA, arrowsBelow],
  ['a formula, by a click', FORMULA, clickBelow],
  ['a table, by a click', TABLE, clickBelow],
])('the text goes on between the footnotes and %s', async (_, last, go) => {
  const page = await openScene(import.meta.url, 'Written', { file: '../markdown-editor.scenes.tsx' })
  const text = `Start.\n\n${last}\n\n[^1]: Howard.\n`
  await page.evaluate((start) => void Object.assign((globalThis as InPage).scene.disk, { text: start }), text)
  await page.getByRole('button', { name: 'Open' }).click()
  await page
    .locator(last === FORMULA ? '.ProseMirror .katex' : '.ProseMirror td')
    .first()
    .waitFor()
  await go(page)
  await page.keyboard.type('So it is.')
  // Polls, as saving may lag behind typing. `replace` changes only the first `[^1]`, putting the
  // new paragraph and a blank line before the footnote.
  await expect.poll(() => page.evaluate(() => (globalThis as InPage).scene.disk.text)).toBe(text.replace('[^1]', 'So it is.\n\n[^1]'))
})
