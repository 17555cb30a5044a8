/*
 * Checks the exchange of files through the system's clipboard, with the app on a display of its
 * own. Another program's copy is played by xclip on that display, and the result is read from the
 * folders on disk. The first half pastes copied files by key and by menu. The second half cuts in
 * one window and pastes in another, which must move the file.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './app/start-app.ts'
import { startDisplay } from './app/start-display.ts'

/**
 * This matches the whole path from the home folder, with a slash at the end for a folder, as in
 * 'Desk/Tour/'.
 */
const row = (window: Page, name: string) => window.locator(`[data-file-system-item="${name}"]`)
const openFiles = (window: Page) =>
  window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()

test('files copied in the system’s file manager arrive by keys and by menu, and what is cut in one window is moved by another', async () => {
  const display = await startDisplay()
  const app = await startApp({ display })
  const at = (...names: string[]) => path.join(app.home, 'Desk', ...names)
  const ls = (...names: string[]) => readdirSync(at(...names)).toSorted()
  mkdirSync(at('Tour', 'Photos'), { recursive: true })
  mkdirSync(at('Letters'))
  for (const name of ['a.txt', 'b.txt', 'c.txt']) writeFileSync(at(name), name)
  // A uri-list ends each address with a carriage return and a line feed. xclip stays in the
  // background to serve the clipboard, so its outputs are ignored; a pipe it kept open would hold
  // up execFileSync.
  const copy = (...names: string[]) =>
    execFileSync('xclip', ['-selection', 'clipboard', '-t', 'text/uri-list'], {
      env: { ...process.env, DISPLAY: display },
      input: names.map((name) => `file://${at(name)}\r\n`).join(''),
      stdio: ['pipe', 'ignore', 'ignore'],
    })

  const window = await app.window()
  await openFiles(window)
  await row(window, 'Desk/').dblclick()
  await row(window, 'Desk/Tour/').dblclick()
  await row(window, 'Desk/Tour/Photos/').waitFor()
  copy('a.txt', 'Letters')
  await window.keyboard.press('Control+v')
  await expect.poll(() => ls('Tour')).toEqual(['Letters', 'Photos', 'a.txt'])
  copy('b.txt')
  // The menu of a folder's row pastes into that folder, while the key above pasted into the folder
  // being shown.
  await row(window, 'Desk/Tour/Photos/').click({ button: 'right' })
  await window.getByRole('menuitem', { name: 'Paste' }).click()
  await expect.poll(() => ls('Tour', 'Photos')).toEqual(['b.txt'])
  expect(ls()).toEqual(['Letters', 'Tour', 'a.txt', 'b.txt', 'c.txt'])

  await window.keyboard.press('Control+n')
  const other = await app.window(1)
  await openFiles(other)
  await row(other, 'Desk/').dblclick()
  await row(other, 'Desk/c.txt').click()
  await other.keyboard.press('Control+x')
  // No change in the window is awaited after the cut, so a fixed pause gives it time before the
  // other window pastes.
  await other.waitForTimeout(500)
  await window.bringToFront()
  await row(window, 'Desk/Tour/Photos/').dblclick()
  // A file is selected here, not a folder, so the paste goes into Photos, the folder that holds
  // it.
  await row(window, 'Desk/Tour/Photos/b.txt').click()
  await window.keyboard.press('Control+v')
  await expect.poll(() => ls('Tour', 'Photos')).toEqual(['b.txt', 'c.txt'])
  await expect.poll(() => ls()).toEqual(['Letters', 'Tour', 'a.txt', 'b.txt'])
})
