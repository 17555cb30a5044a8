import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'
import type { MarkdownEditorScene } from '../markdown-editor.scenes.tsx'

type InPage = typeof globalThis & { scene: MarkdownEditorScene }

test('what is copied of a document goes into a plain field as it reads', async () => {
  const page = await openScene(import.meta.url, 'Written', { file: '../markdown-editor.scenes.tsx' })
  const text = '## Plan \\[1]\n\nAnna **Groß**\nBerlin\n\n<br />\n\n- 2\\*3\n- [ ] call\n\n| A | B |\n| --- | --- |\n| x | y |\n'
  await page.evaluate((start) => void Object.assign((globalThis as InPage).scene.disk, { text: start }), text)
  await page.getByRole('button', { name: 'Open' }).click()
  await page.locator('.ProseMirror td').first().waitFor()
  await page.getByText('Anna').click()
  await page.keyboard.press('Control+a')
  const copiedAs = (type: string) =>
    page.evaluate((wanted) => {
      const clipboardData = new DataTransfer()
      document.querySelector('.ProseMirror')!.dispatchEvent(new ClipboardEvent('copy', { bubbles: true, cancelable: true, clipboardData }))
      return clipboardData.getData(wanted)
    }, type)
  const copied = () => copiedAs('text/plain')
  await expect.poll(copied).toBe('Plan [1]\n\nAnna Groß\nBerlin\n\n- 2*3\n- ☐ call\n\nA\tB\nx\ty')
  // A paragraph would make rows and items higher in other programs.
  expect(await copiedAs('text/html')).toMatch(/<li[^>]*>2<.*<td[^>]*>x<\/td>/)
  await page.getByText('B', { exact: true }).hover()
  await page.mouse.down()
  await page.getByText('y', { exact: true }).hover()
  await page.mouse.up()
  await expect.poll(copied).toBe('B\ny')
  await page.getByText('A', { exact: true }).hover()
  await page.mouse.down()
  await page.getByText('B', { exact: true }).hover()
  await page.mouse.up()
  await expect.poll(copied).toBe('A\tB')
  await page.getByText('2*3').dblclick()
  await expect.poll(copied).toMatch(/^[23]$/)
})
