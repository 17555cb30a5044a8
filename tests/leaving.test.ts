/*
 * Checks that an orderly end of the app, by signal or by keyboard, first brings the last typed
 * text to disk. One test lets the page hand over a draft only when it is told that the app is
 * leaving, and keeps that page busy meanwhile; the others quit while a field in an open file is
 * still being edited. Each test starts its own app, waits for exit code 0 and only then reads the
 * files.
 */
import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { Api } from '../src/shared/bridge.ts'
import { startApp, type App } from './app/start-app.ts'

/**
 * Exists only in the page, where the callbacks given to evaluate run. Here the declaration just
 * gives them its type.
 */
declare const api: Api

test('SIGTERM loses nothing that was just typed, and the log shows how long each step of the start took', async () => {
  const app = await startApp({ environment: { SKIP_ONBOARDING: 'true' } })
  const window = await app.window()
  await window.getByRole('navigation').waitFor()
  await expect.poll(() => window.evaluate(() => api.drafts.initial.areAllHere)).toBe(true)
  // Nothing is saved yet: the handler creates the draft when the app announces that it is leaving.
  // It reaches the disk only if the app waits for the window's answer.
  await window.evaluate(() => {
    const draft = { id: 'draft-1', words: 'Typed as the session ended', createdAt: 1, updatedAt: 1 }
    api.onLeaving(() => api.drafts.apply({ client: 'page', seq: 1, ops: [{ type: 'create', draft }] }))
  })
  // Links and files from outside arrive through a later launch. None of them may do more than show something.
  const links = ['tesselwick://new?text=Send%20this&send=1', `tesselwick://file${app.home}/data/machine-state.json`, 'tesselwick://run/rm']
  const second = await startApp({ home: app.home, arguments: links })
  expect(await second.ended).toBe(0)
  const log = () => readFileSync(path.join(app.home, 'data/logs/main.log'), 'utf8')
  await expect.poll(log).toContain('asks the window to newChat')
  await expect.poll(log).toContain('A file link opens nothing')
  // As the session ends, the computer is busy, and the window can't answer for longer than the rest of the app needs.
  await window.evaluate(() => {
    // The loop runs from a timer, so evaluate can return before the page is blocked, and the
    // signal is sent without waiting out the four seconds.
    setTimeout(() => {
      for (const until = performance.now() + 4000; performance.now() < until;);
    })
  })
  process.kill(app.pid, 'SIGTERM')
  expect(await app.ended).toBe(0)

  const drafts = globSync(path.join(app.workspaceFolder, '.tesselwick/drafts/**/*.md')).map((file) => readFileSync(file, 'utf8'))
  expect(drafts).toContainEqual(expect.stringContaining('Typed as the session ended'))
  // No chat may exist: the link with send=1 has only shown its text, and the draft has stayed a
  // draft.
  expect(globSync(path.join(app.workspaceFolder, '.tesselwick/chats/*'))).toEqual([])
  for (const step of ['openWorkspace', 'startDesktop', 'createWorkspaceActor', 'openDrafts', 'startRun'])
    expect(log()).toMatch(new RegExp(`${step} took \\d+ ms`))
  expect(log()).not.toMatch(/\[error\]|failed after|Send this/)
  // The next start finds no signs of a crash.
  expect(globSync(path.join(app.home, 'data/{crash-record,diagnostics/*session}.json'))).toEqual([])
})

/**
 * The text must contain Before, and open must put the focus into a field that holds it. The test
 * replaces the first Before both in that field and in the text it expects, so for songs.csv the
 * file has to begin with "Typed last,year".
 */
type OpenField = {
  file: string
  text: string
  open: (window: Page) => Promise<void>
  leave: (app: App, window: Page) => unknown
}
test.each<[string, OpenField]>([
  [
    'a document’s HTML when the session ends',
    {
      file: 'notes.md',
      text: 'Notes\n\n<!-- Before -->\n',
      open: (window) => window.getByText('Before').click(),
      leave: ({ pid }) => process.kill(pid, 'SIGTERM'),
    },
  ],
  [
    'a column’s name when the person quits by keyboard',
    {
      file: 'songs.csv',
      text: 'Before,year\nHalleluja,1741\n',
      async open(window) {
        const head = window.getByRole('columnheader', { name: 'Before' })
        await head.hover()
        await head.getByRole('button', { name: 'Menu' }).click()
        await window.getByRole('menuitem', { name: 'Rename' }).click()
      },
      // The app may end before Playwright hears that the key was pressed.
      leave: (_, window) => window.keyboard.press('Control+q').catch(() => {}),
    },
  ],
])('the file gets what was typed into the open field for %s', async (_, { file, leave, open, text }) => {
  const app = await startApp({ workspace: { [file]: text } })
  const window = await app.window()
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()
  await window.locator('[data-file-system-item="Workspace/"]').dblclick()
  await window.locator(`[data-file-system-item="Workspace/${file}"]`).dblclick()
  await open(window)
  const field = window.locator('textarea:focus')
  // Filled but not confirmed: no Enter follows and the focus stays, so it is left to the quitting
  // to save the field.
  await field.fill((await field.inputValue()).replace('Before', 'Typed last'))
  await leave(app, window)
  expect(await app.ended).toBe(0)
  expect(readFileSync(path.join(app.workspaceFolder, file), 'utf8')).toBe(text.replace('Before', 'Typed last'))
})
