/*
 * Plays a person in the app's window who opens files from a folder list, and compares what is
 * shown with what is on disk. openFolder writes the files into a folder from newDesk, clicks its
 * way to the first of them and hands back the open file's region, a reader for the disk and the
 * window. The first test switches a table between its two views while typing. The second steps
 * down the list while a script in the page looks for a blank view at each frame.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { newDesk, sharedApp } from './app/shared-app.ts'

/**
 * The selector matches the end of the path within the tab in front, so 'list.csv' finds the row
 * without naming its folder. A name that ends another one would match both rows.
 */
const row = (window: Page, name: string) => window.locator(`[data-app-tab-active] [data-file-system-item$="${name}"]`)

/** The app with these files of a folder, the first of which is open. */
async function openFolder(files: Record<string, string>) {
  const { app, window } = await sharedApp()
  const { folder, name: desk } = newDesk(app)
  for (const [name, text] of Object.entries(files)) writeFileSync(path.join(folder, name), text)
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await row(window, `${desk}/`).dblclick()
  await row(window, Object.keys(files)[0]).dblclick()
  const file = window.getByRole('region', { name: 'Open file' })
  await file.waitFor()
  return { file, onDisk: (name: string) => readFileSync(path.join(folder, name), 'utf8'), window }
}

test('a table is shown as its text and back, by key, button and menu, with what was just typed', async () => {
  const { file, onDisk, window } = await openFolder({ 'list.csv': 'Name,Voice\nAnn,Alto\n', 'notes.txt': 'The notes' })
  await file.getByRole('grid').waitFor()
  // Nothing has been clicked inside the table yet, so the key has to work as soon as the file is
  // open.
  await window.keyboard.press('Control+u')
  await file.getByText('Ann,Alto').click()
  await window.keyboard.press('End')
  await window.keyboard.type(' two')
  await window.keyboard.press('Control+u')
  await file.getByRole('grid').getByText('Alto two').waitFor()
  // The keyboard stays in the file.
  await expect.poll(() => file.getByRole('grid').evaluate((grid) => grid.contains(document.activeElement))).toBe(true)
  // The disk is read once, without polling: what was typed must have been saved by the time the
  // table shows it.
  expect(onDisk('list.csv')).toBe('Name,Voice\nAnn,Alto two\n')

  await window.getByRole('button', { name: 'Show source' }).click()
  await file.getByText('Ann,Alto two').waitFor()
  await window.getByRole('button', { name: 'Actions for list.csv' }).click()
  await window.getByRole('menuitem', { name: 'Show as table' }).click()
  await file.getByRole('grid').waitFor()
  // Switching the view is a step in the history, so Back returns to the text and not to the
  // folder.
  await window.keyboard.press('Alt+ArrowLeft')
  await file.getByText('Ann,Alto two').waitFor()

  // Another file begins with its own view, and one that is text alone has no other.
  await row(window, 'notes.txt').click()
  await file.getByText('The notes').waitFor()
  expect(await window.getByRole('button', { name: /Show (?:source|as)/ }).count()).toBe(0)
})

test('stepping through files of all kinds shows no blank frame', async () => {
  const { file, window } = await openFolder({
    'a.bin': '\0\0\0',
    'b.csv': 'Name\nAnn\n',
    'c.json': '{ "is": "code" }',
    'd.svg': '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><circle cx="4" cy="4" r="4"/></svg>',
    'e.txt': 'The notes',
  })
  await file.getByText('Preview unavailable').waitFor()
  await window.evaluate(() => {
    const blank: string[] = []
    // Inside evaluate, window is the page's own global and not the Page outside. Keeping the list
    // there lets the last line of the test read it by name.
    Object.assign(window, { blank })
    const look = () => {
      const view = document.querySelector<HTMLElement>('[aria-label="Open file"] [data-find-surface]')
      // A busy computer may have to show that the next one is on its way.
      const isTold = view?.querySelector('[role=status]')
      const isSeen = view?.innerText.trim() || isTold || Array.from(view?.querySelectorAll('img') ?? []).some(({ complete }) => complete)
      if (!isSeen) blank.push(document.querySelector('[data-file-system-item][aria-selected=true]')?.textContent ?? 'nothing')
      requestAnimationFrame(look)
    }
    look()
  })
  // The files come in the order of their names. The empty string stands for the picture, which has
  // no text to wait for.
  for (const seen of ['Ann', '"code"', '', 'The notes']) {
    await window.keyboard.press('ArrowDown')
    await (seen ? file.getByText(seen) : file.getByRole('img')).first().waitFor()
    await window.waitForTimeout(300)
  }
  expect(await window.evaluate('blank')).toEqual([])
})
