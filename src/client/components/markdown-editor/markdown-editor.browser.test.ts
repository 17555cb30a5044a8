/*
 * Drives the live editor in a real browser and checks the text and write count of the disk object
 * that the page keeps in its `scene` global. `open` fills that disk before it presses the toggle,
 * because the editor reads its file on mounting.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene, type SceneOptions } from '../../../../tests/browser/open-scene.ts'
import type { MarkdownEditorScene } from './markdown-editor.scenes.tsx'

type InPage = typeof globalThis & { scene: MarkdownEditorScene }

/**
 * Mixes spellings that writing the document out whole could alter, such as `__`, `*` bullets and a
 * reference link; the forty paragraphs give it something to scroll.
 */
const TOUR = `---
title: The tour
---

# The __tour__

We leave on *Friday*, with [the plan][plan]
in hand.

* Ghent
* Bruges

| Town | Nights |
|------|-------:|
| Ghent | 2 |

${Array.from({ length: 40 }, (_, day) => `Day ${day} is a long one.`).join('\n\n')}

[plan]: plan.md
`

async function open(text = TOUR, options: SceneOptions = {}) {
  const page = await openScene(import.meta.url, 'Written', options)
  const set = (disk: Partial<MarkdownEditorScene['disk']>) =>
    page.evaluate((next) => void Object.assign((globalThis as InPage).scene.disk, next), disk)
  await set({ text })
  const editor = page.locator('.ProseMirror')
  // Matches both labels, so the same locator still finds the button once it has changed from Open
  // to Close.
  const toggle = page.getByRole('button', { name: /^(?:Open|Close)$/ }).first()
  await toggle.click()
  await editor.waitFor()
  return {
    page,
    set,
    toggle,
    editor,
    disk: () => page.evaluate(() => (globalThis as InPage).scene.disk),
    onDisk: () => page.evaluate(() => (globalThis as InPage).scene.disk.text),
    /** Another program writes the file. */
    replace: (before: string, after: string) =>
      page.evaluate(
        ([from, to]) => {
          const { disk, put } = (globalThis as InPage).scene
          put(disk.text.replace(from, to))
        },
        [before, after] as const,
      ),
    // A list item and the paragraph inside it both match; the last in document order is the inner
    // one.
    line: (words: string) => editor.locator('p, h1, li').filter({ hasText: words }).last(),
  }
}
const typeAtEndOf = async (page: Page, words: string, typed: string) => {
  await page.locator('.ProseMirror').locator('p, h1').filter({ hasText: words }).last().click()
  await page.keyboard.press('End')
  await page.keyboard.type(typed)
}

test('opening, scrolling and closing a document write nothing, and a letter changes its paragraph alone', async () => {
  const { disk, editor, onDisk, page, toggle } = await open()
  await page.mouse.move(400, 400)
  await page.mouse.wheel(0, 3000)
  await page.waitForTimeout(300)
  await editor.locator('p').last().click()
  await toggle.click()
  // A write made while closing must count too, so the disk is read only after the editor has gone.
  await editor.waitFor({ state: 'detached' })
  expect(await disk()).toMatchObject({ text: TOUR, writes: 0 })
  await toggle.click()
  await typeAtEndOf(page, 'We leave', '!')
  // Saving trails the typing, hence the poll; comparing the whole text catches a change in any
  // other paragraph.
  await expect.poll(onDisk).toBe(TOUR.replace('in hand.', 'in hand.!'))
})
