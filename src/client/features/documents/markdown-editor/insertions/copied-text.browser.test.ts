import { expect, test } from 'vitest'
import { openScene } from '../../../../../../tests/browser/open-scene.ts'
import type { MarkdownEditorScene } from '../markdown-editor.scenes.tsx'

type InPage = typeof globalThis & { scene: MarkdownEditorScene }

test('what is copied of a document goes into a plain field as it reads', async () => {
  const page = await openScene(import.meta.url, 'Written', { file: '../markdown-editor.scenes.tsx' })
  const text =
    '## Plan \\[1]\n\nAnna **Groß**\nBerlin\n\n<br />\n\n- 2\\*3\n- [ ] call <Mill Lane> H<sub>2</sub>O <!-- no --><answer>so</answer>\n\n<center>Hi</center>\n\n<div><h2>Ho</h2></div>\n\n<p align="center"><b>Club</b> so</p>\n\n| A | B |\n| --- | --- |\n| x<br>z | y |\n'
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
  await expect
    .poll(copied)
    .toBe('Plan [1]\n\nAnna Groß\nBerlin\n\n- 2*3\n- ☐ call <Mill Lane> H2O so\n\nHi\n\nHo\n\nClub so\n\nA\tB\nx z\ty')
  // A paragraph would make rows and items higher in other programs.
  const html = await copiedAs('text/html')
  expect(html).toMatch(/<li[^>]*>2<.*<td[^>]*>x<.*<td[^>]*>y<\/td>/)
  const shown = await page.evaluate((given) => {
    const { body } = new DOMParser().parseFromString(given, 'text/html')
    return [body.textContent, body.querySelector('sub')?.textContent, body.querySelectorAll('td br').length]
  }, html)
  expect(shown).toEqual([expect.stringContaining('call <Mill Lane> H2O soHi'), '2', 1])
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

  // In the document itself, it is what it was.
  await page.keyboard.press('Control+a')
  await page.evaluate((given) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', given)
    document.querySelector('.ProseMirror')!.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  }, html)
  await page.keyboard.type('End')
  await expect
    .poll(() => page.evaluate(() => (globalThis as InPage).scene.disk.text))
    .toMatch(
      /call <Mill Lane> H<sub>2<\/sub>O <!-- no --><answer>so<\/answer>\n\n<center>Hi<\/center>\n\n<div><h2>Ho<\/h2><\/div>\n\n<p align="center"><b>Club<\/b> so<\/p>\n\n\| A[^]*x<br>z[^]*End/,
    )
})
