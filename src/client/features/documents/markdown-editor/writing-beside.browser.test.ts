import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import type { MarkdownEditorScene } from './markdown-editor.scenes.tsx'

type InPage = typeof globalThis & { scene: MarkdownEditorScene }

async function write(text: string) {
  const page = await openScene(import.meta.url, 'Written', { file: './markdown-editor.scenes.tsx' })
  await reopen(page, text)
  return { page, onDisk: () => page.evaluate(() => (globalThis as InPage).scene.disk.text) }
}
async function reopen(page: Page, text: string) {
  const close = page.getByRole('button', { name: 'Close', exact: true })
  if (await close.count()) await close.click()
  await page.evaluate((start) => void Object.assign((globalThis as InPage).scene.disk, { text: start }), text)
  await page.getByRole('button', { name: 'Open' }).click()
  await page.locator('.ProseMirror').waitFor()
}

test('a copied passage brings its notes, by another name where theirs is taken', async () => {
  const { onDisk, page } = await write('Rain[^1] and snow[^2] fell.\n\n[^1]: Luke.\n\n[^2]: Howard.\n')
  await page.getByText('Rain').click()
  await page.keyboard.press('Home')
  await page.keyboard.press('Shift+End')
  const copy = () =>
    page.evaluate(() => {
      const clipboardData = new DataTransfer()
      document.querySelector('.ProseMirror')!.dispatchEvent(new ClipboardEvent('copy', { bubbles: true, cancelable: true, clipboardData }))
      return clipboardData.getData('text/html')
    })
  // The editor learns of a selection a moment later.
  await expect.poll(copy).toContain('fell.')
  const copied = await copy()
  const chapter = 'Hail[^2] too.\n\n[^2]: Anna.\n'
  await reopen(page, chapter)
  await page.getByText('Hail').click()
  await page.keyboard.press('End')
  const paste = () =>
    page.evaluate((html) => {
      const clipboardData = new DataTransfer()
      clipboardData.setData('text/html', html)
      document.querySelector('.ProseMirror')!.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
    }, copied)
  await paste()
  const notes = '\n\n[^2]: Anna.\n\n[^1]: Luke.\n\n[^3]: Howard.\n'
  await expect.poll(onDisk).toBe(`Hail[^2] too.Rain[^1] and snow[^3] fell.${notes}`)
  await paste()
  await expect.poll(onDisk).toBe(`Hail[^2] too.Rain[^1] and snow[^3] fell.Rain[^1] and snow[^3] fell.${notes}`)
  await page.keyboard.press('Control+z')
  await page.keyboard.press('Control+z')
  await expect.poll(onDisk).toBe(chapter)
})

test('letters typed after a click on a footnote’s number, or beside a table’s row, go next to it', async () => {
  const { onDisk, page } = await write('Rain[^1] fell.\n\n| A | B |\n| - | - |\n| c | d |\n| e | f |\n\nEnd\n\n[^1]: Luke.\n')
  await page.locator('.ProseMirror sup').click({ position: { x: 1, y: 5 } })
  await page.keyboard.type('!')
  await page.keyboard.press('ArrowRight')
  await page.keyboard.type('?')
  await expect.poll(onDisk).toMatch(/^Rain!\[\^1\]\? fell/)
  const table = (await page.locator('.ProseMirror table').boundingBox())!
  for (const [index, name] of ['c', 'e'].entries()) {
    const row = (await page
      .locator('.ProseMirror tr')
      .nth(index + 1)
      .boundingBox())!
    for (const x of [table.x - 6, table.x + table.width + 20]) {
      await page.mouse.click(x, row.y + row.height / 2)
      await page.keyboard.type(name)
    }
  }
  await expect.poll(onDisk).toContain('| A | B |\n| - | - |\n| cc | dc |\n| ee | fe |\n')
})

test('a paragraph in the middle of a numbered list doesn’t change the numbers below it', async () => {
  const { onDisk, page } = await write('1. one\n2. two\n3. three\n')
  await page.getByText('one').click()
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await page.keyboard.type('Then')
  await expect.poll(onDisk).toBe('1. one\n\nThen\n\n2. two\n3. three\n')
})

test('dates keep their numbers, a new one gets the next, and a typed number takes its place', async () => {
  const text = '3. April Anreise\n7. Mai Abreise\n12. Mai Feier\n'
  const { onDisk, page } = await write(text)
  const numbers = () => page.locator('.ProseMirror li').evaluateAll((items) => items.map((item) => (item as HTMLLIElement).value))
  expect(await numbers()).toEqual([3, 7, 12])
  await page.getByText('Abreise').click()
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  expect(await numbers()).toEqual([3, 7, 8, 12])
  await page.keyboard.type('9. Mai Ruhe')
  await page.keyboard.press('Home')
  await page.keyboard.press('Enter')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.type('Pause')
  await expect.poll(onDisk).toBe('3. April Anreise\n7. Mai Abreise\n8. Pause\n9. Mai Ruhe\n12. Mai Feier\n')
  await page.getByText('Anreise').click()
  for (const key of ['Home', 'Shift+ArrowDown', 'Delete']) await page.keyboard.press(key)
  await expect.poll(onDisk).toBe('7. Mai Abreise\n8. Pause\n9. Mai Ruhe\n12. Mai Feier\n')
  for (let left = 0; left < 30 && (await onDisk()) !== text; left++) await page.keyboard.press('Control+z')
  await expect.poll(onDisk).toBe(text)

  // Copied from elsewhere, all items may tell their numbers.
  await reopen(page, 'Start\n')
  await page.getByText('Start').click()
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.setData(
      'text/html',
      '<ol><li value="1">a</li><li value="2">b</li></ol><p>or</p><ol start="3"><li>c</li><li>d</li><li value="9">e</li></ol>',
    )
    document.querySelector('.ProseMirror')!.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  })
  await page.locator('.ProseMirror').getByText('a', { exact: true }).click()
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await page.keyboard.type('new')
  await expect.poll(onDisk).toBe('Start\n\n1. a\n2. new\n3. b\n\nor\n\n3. c\n4. d\n9. e\n')
})

test('an Arabic table begins on the right, and its columns move to the side that the menu names', async () => {
  const { onDisk, page } = await write('| الاسم | السعر | ملاحظة |\n| --- | ---: | --- |\n| خبز | 12 | نعم |\n')
  const lefts = () =>
    page.locator('.ProseMirror th').evaluateAll((cells) =>
      cells.map((cell) => {
        const words = document.createRange()
        words.selectNodeContents(cell)
        const [own, text] = [cell.getBoundingClientRect(), words.getBoundingClientRect()]
        return { left: Math.round(own.left), isRight: own.right - text.right < text.left - own.left }
      }),
    )
  const [first, second, third] = await lefts()
  expect([first.left > second.left, second.left > third.left, first.isRight]).toEqual([true, true, true])
  await page.getByText('السعر').hover()
  await page.getByRole('button', { name: 'Column' }).click()
  await page.getByRole('menuitem', { name: 'Move left' }).click()
  await expect.poll(onDisk).toContain('الاسم | ملاحظة | السعر')
  const row = (await page.locator('.ProseMirror tr').nth(1).boundingBox())!
  await page.mouse.click(row.x - 6, row.y + row.height / 2)
  await page.keyboard.type('3')
  await expect.poll(onDisk).toContain('| خبز | نعم | 123 |')
  await page.getByText('خبز').click()
  for (const key of ['End', 'ArrowLeft', 'x']) await page.keyboard.press(key)
  await expect.poll(onDisk).toContain('| خبز | xنعم | 123 |')
})
