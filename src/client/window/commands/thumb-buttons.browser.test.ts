import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

test('the mouse’s back and forward buttons control the tab, but not behind a dialog', async () => {
  const page = await openScene(import.meta.url, 'FewChats', { file: '../../features/command-menu/command-menu.scenes.tsx' })
  const press = (button: number) => page.getByRole('main', { includeHidden: true }).dispatchEvent('mouseup', { button })
  const said = () => page.locator('output').textContent()
  for (const button of [3, 4, 1]) await press(button)
  await expect.poll(said).toBe('back forward')
  await page.getByRole('button', { name: 'Ask' }).click()
  await page.getByRole('dialog').waitFor()
  await press(3)
  expect([await said(), await page.getByRole('dialog').count()]).toEqual(['back forward', 1])
})
