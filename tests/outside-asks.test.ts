import { globSync, rmSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from './app/start-app.ts'

test('links from outside come up in the window that runs, which stands there again tomorrow with its way back', async () => {
  const app = await startApp()
  const window = await app.window()
  await window.getByRole('button', { name: 'Files' }).click()
  const follow = async (link: string) => (await startApp({ home: app.home, arguments: [link] })).ended
  expect(await follow('tesselwick://app/mail')).toBe(0)
  const shown = async () => window.getByRole('main').textContent()
  await expect.poll(shown).toBe('The apps you connect will be here.')
  await follow('tesselwick://nonsense/x')
  await window.getByText('Couldn’t open this link').waitFor()
  await app.stop()
  // The ended browser's: the next one writes its own.
  for (const file of globSync(path.join(app.home, '**/DevToolsActivePort'))) rmSync(file)

  const again = await (await startApp({ home: app.home })).window()
  const main = again.getByRole('main')
  await expect.poll(async () => main.textContent()).toBe('The apps you connect will be here.')
  await again.keyboard.press('Alt+ArrowLeft')
  await expect.poll(async () => main.textContent()).toBe('Your files will be here.')
}, 90_000)
