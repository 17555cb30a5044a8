import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'
import type { MarkdownEditorScene } from '../markdown-editor.scenes.tsx'

type InPage = typeof globalThis & { scene: MarkdownEditorScene }

test('footnotes can be typed: references to those that exist, and new ones before or after their references', async () => {
  const page = await openScene(import.meta.url, 'Written', { file: '../markdown-editor.scenes.tsx' })
  const text = 'Clouds have names.\n\nThe end.\n\n[^1]: Howard, 1803.\n'
  await page.evaluate((start) => void Object.assign((globalThis as InPage).scene.disk, { text: start }), text)
  await page.getByRole('button', { name: 'Open' }).click()
  const onDisk = () => page.evaluate(() => (globalThis as InPage).scene.disk.text)
  await page.getByText('Clouds have').click()
  await page.keyboard.press('End')
  await page.keyboard.type(' Long ago[^1], and again[^2].')
  await expect.poll(onDisk).toBe(text.replace('names.', 'names. Long ago[^1], and again[^2].'))
  expect(await page.locator('.ProseMirror sup').allInnerTexts()).toEqual(['1'])
  await page.keyboard.press('Control+End')
  await page.keyboard.press('Enter')
  await page.keyboard.type('[^2]: Howard, 1833.')
  await expect.poll(onDisk).toBe(`${text.replace('names.', 'names. Long ago[^1], and again[^2].')}\n[^2]: Howard, 1833.\n`)
  expect(await page.locator('.ProseMirror sup').allInnerTexts()).toEqual(['1', '2'])
  await page.getByText('The end.').click()
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await page.keyboard.type('[^3]: Luke.')
  await page.getByText('The end.').click()
  await page.keyboard.press('End')
  await page.keyboard.type('[^3]')
  await expect.poll(onDisk).toContain('The end.[^3]\n\n[^3]: Luke.\n\n[^1]: Howard, 1803.\n\n[^2]: Howard, 1833.\n')
})
