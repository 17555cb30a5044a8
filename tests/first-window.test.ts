import { writeFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { startApp } from './app/start-app.ts'

test('the window draws the places and goes to the one that is clicked', async () => {
  const app = await startApp()
  const window = await app.window()
  await window.getByRole('button', { name: 'Files' }).click()
  expect(await window.getByRole('main').textContent()).toBe('Your files will be here.')
  await writeFile('/tmp/shot.png', await window.screenshot())
})
