import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

test('the selected cells are copied, cut and pasted into wherever the browser has its caret', async () => {
  const page = await openScene(import.meta.url, 'People', { file: 'data-grid.scenes.tsx' })
  await page.locator('#cell-1-1').click()
  const send = (type: string, text = '') =>
    page.evaluate(
      ([name, words]) => {
        const clipboardData = new DataTransfer()
        clipboardData.setData('text/plain', words)
        document.body.dispatchEvent(new ClipboardEvent(name, { bubbles: true, cancelable: true, clipboardData }))
        return clipboardData.getData('text/plain')
      },
      [type, text] as const,
    )
  expect(await send('copy')).toBe('100')
  expect(await send('cut')).toBe('100')
  expect(await page.title()).toBe('[[1,1,""]]')
  await send('paste', '12')
  expect(await page.title()).toBe('[[1,1,"12"]]')
  // Pasted cells begin at the first selected one, and all of them are selected then.
  await page.locator('#cell-0-0').click()
  await page.keyboard.press('Shift+End')
  await send('paste', 'a\tb\nc\td')
  expect(await page.title()).toBe('[[0,0,"a"],[0,1,"b"],[1,0,"c"],[1,1,"d"]]')
  await expect.poll(() => send('copy')).toBe('a\tb\nc\td')
  // In a field, the keys are the field's own.
  await page.getByLabel('Filter rows').focus()
  expect(await send('copy')).toBe('')
})
