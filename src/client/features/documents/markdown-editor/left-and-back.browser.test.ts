/*
 * Opens a document in a real browser, leaves it and comes back, to check that undo, a trailing
 * blank and an empty last line survive. Each test gets its own page from `write`, acts on it with
 * clicks and key presses, and reads the outcome from the editor's paragraphs or from the scene's
 * disk. Saving takes a while, so expectations about the disk are polled.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import type { MarkdownEditorScene } from './markdown-editor.scenes.tsx'

type InPage = typeof globalThis & { scene: MarkdownEditorScene }

const START = 'Alpha beta.\n\nGamma delta.\n'

async function write() {
  const page = await openScene(import.meta.url, 'Written', { file: './markdown-editor.scenes.tsx' })
  // The text has to be on the disk before the first `open`, which reads it.
  await page.evaluate((start) => void Object.assign((globalThis as InPage).scene.disk, { text: start }), START)
  const open = async () => {
    await page.getByRole('button', { name: 'Open' }).click()
    await page.locator('.ProseMirror').waitFor()
  }
  await open()
  return {
    page,
    lines: () => page.locator('.ProseMirror > p').allTextContents(),
    onDisk: () => page.evaluate(() => (globalThis as InPage).scene.disk.text),
    /** Leaves the document for another one. Meanwhile, somebody may write its file. */
    leaveAndReturn: async (change?: (text: string) => string) => {
      await page.getByRole('button', { name: 'Close', exact: true }).click()
      // Gives a save on closing time to arrive, because `change` starts from the text that is read
      // next.
      await page.waitForTimeout(100)
      const text = await page.evaluate(() => (globalThis as InPage).scene.disk.text)
      if (change) await page.evaluate((next) => (globalThis as InPage).scene.put(next), change(text))
      await open()
      await page.locator('.ProseMirror > p').last().click()
      await page.keyboard.press('End')
    },
  }
}

test('words that were cut before leaving a document come back with undo', async () => {
  const { leaveAndReturn, onDisk, page } = await write()
  // Three clicks select the whole paragraph, so cutting leaves only the first one in the file.
  await page.getByText('Gamma').click({ clickCount: 3 })
  await page.keyboard.press('Control+x')
  await expect.poll(onDisk).toBe('Alpha beta.\n')
  await leaveAndReturn()
  await page.keyboard.press('Control+z')
  await expect.poll(onDisk).toBe(START)
})

test('a blank at a line’s end and an empty last line are still there on return, and undo goes on from them', async () => {
  const { leaveAndReturn, lines, onDisk, page } = await write()
  await page.getByText('Gamma').click()
  await page.keyboard.press('End')
  // Markdown doesn't keep a blank at a line's end, so the file alone couldn't bring this one back.
  await page.keyboard.type(' The report says: ')
  await leaveAndReturn()
  await page.keyboard.type('yes')
  await page.keyboard.press('Enter')
  await leaveAndReturn()
  expect(await lines()).toEqual(['Alpha beta.', 'Gamma delta. The report says: yes', ''])
  // Somebody else's change is only merged in.
  await leaveAndReturn((text) => text.replace('Alpha', 'Omega'))
  expect(await lines()).toEqual(['Omega beta.', 'Gamma delta. The report says: yes', ''])
  await page.keyboard.type('Quote')
  await expect.poll(onDisk).toBe('Omega beta.\n\nGamma delta. The report says: yes\n\nQuote\n')
  // Undo takes back what was typed across all the visits, but not the other writer's “Omega”.
  for (let steps = 0; steps < 12; steps++) await page.keyboard.press('Control+z')
  await expect.poll(onDisk).toBe(START.replace('Alpha', 'Omega'))
})
