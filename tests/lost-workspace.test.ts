/*
 * Starts the app on temporary home folders whose active workspace is missing, too new, damaged,
 * moved or deleted, and checks what its window offers and what is on the disk afterwards. Each
 * test takes a home from `newHome`, spoils a folder or its record, and then works the window by
 * role and text. Clicks that make the app replace itself go through `windowAfterClick`, which
 * waits for the old process to end and attaches to the next one. A home can be started again only
 * after the previous app has ended and its browser has been forgotten.
 */
import { cpSync, globSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { forgetEndedBrowser } from './app/chat-app.ts'
import { attachToBrowser } from './app/drive-browser.ts'
import { startApp, type App } from './app/start-app.ts'

/** A computer that knows two workspaces and opens the first. */
function newHome() {
  const home = mkdtempSync(path.join(tmpdir(), 'lost-'))
  // Retries cover the moment in which an ending process still holds or writes files in here.
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  // `Disk/Choir` becomes id `choir` with workspaceId `Choir`. It lies one folder deeper than
  // `Garden`, so that a test can take away its parent like a disk.
  const workspaces = ['Disk/Choir', 'Garden'].map((place) => {
    const folder = path.join(home, place)
    mkdirSync(path.join(folder, '.tesselwick'), { recursive: true })
    const name = path.basename(folder)
    const identity = { id: name, name, formatVersion: 2, settingsVersion: 2, chatRecordsConverted: true }
    writeFileSync(path.join(folder, '.tesselwick/workspace.json'), JSON.stringify(identity))
    return { id: name.toLowerCase(), path: folder, workspaceId: name }
  })
  mkdirSync(path.join(home, 'data'))
  writeFileSync(path.join(home, 'data/workspaces.json'), JSON.stringify({ active: 'choir', workspaces }))
  return { home, folders: workspaces.map((workspace) => workspace.path) }
}

/**
 * With the variable undefined, the choice of workspace is left to the registry in the home.
 */
const start = (home: string) => startApp({ home, environment: { TESSELWICK_WORKSPACE: undefined } })

/** Returns the window of the app that replaces this one, which ends by itself after the click. */
async function windowAfterClick(app: App, button: Locator): Promise<Page> {
  // Not later: the next app may already be running while this one still ends.
  forgetEndedBrowser(app.home)
  await button.click()
  // Both apps share this home, so attaching before the old one has ended could reach the wrong
  // browser.
  await app.ended
  const { browser, detach } = await attachToBrowser(app.home, AbortSignal.timeout(60_000))
  // The next app wasn't started by `startApp`, so its process id is read from the first line of
  // its `started-by` file. Vitest runs these hooks in reverse order, so the process is gone before
  // the hook of `newHome` removes the folder.
  onTestFinished(async () => {
    await detach()
    for (const file of globSync(path.join(app.home, 'data/**/started-by'))) {
      const pid = Number(readFileSync(file, 'utf8').split('\n')[0])
      process.kill(pid, 'SIGTERM')
      // Linux keeps this entry for as long as the process exists, so an empty list means that it
      // has ended.
      await expect.poll(() => globSync(`/proc/${pid}/stat`), { timeout: 20_000 }).toEqual([])
    }
  })
  // The page may appear after the browser accepts connections, so this polls until there is
  // exactly one across all contexts.
  await expect.poll(() => browser.contexts().flatMap((context) => context.pages()).length, { timeout: 30_000 }).toBe(1)
  return browser.contexts().flatMap((context) => context.pages())[0]
}

const activeIn = (home: string) => (JSON.parse(readFileSync(path.join(home, 'data/workspaces.json'), 'utf8')) as { active: string }).active

test('a workspace on a missing disk is named, and opens with one key once the disk is back', async () => {
  const { folders, home } = newHome()
  // Moves the whole `Disk` folder to `away`, while the registry still names `Disk/Choir`.
  renameSync(path.dirname(folders[0]), path.join(home, 'away'))
  const app = await start(home)
  const window = await app.window()
  await window.getByRole('heading', { name: 'Couldn’t find your Tesselwick folder' }).waitFor()
  await window.getByText(path.join('~', 'Disk/Choir')).waitFor()
  await window.keyboard.press('Enter')
  await window.getByRole('status').getByText('The folder still isn’t there.').waitFor()
  renameSync(path.join(home, 'away'), path.dirname(folders[0]))
  // The same window as before: once the folder is back, no new app has to start.
  await window.keyboard.press('Enter')
  await window.getByRole('complementary', { name: 'Inbox' }).waitFor()
  expect(activeIn(home)).toBe('choir')
})

test('a workspace used by a newer build is not changed, and another one opens instead', async () => {
  const { folders, home } = newHome()
  const identity = path.join(folders[0], '.tesselwick/workspace.json')
  // `newHome` wrote format version 2, and 99 is far above it. The text is kept to prove at the end
  // that the file is still the same.
  const text = JSON.stringify({ id: 'Choir', name: 'Choir', formatVersion: 99 })
  writeFileSync(identity, text)
  const app = await start(home)
  const window = await app.window()
  await window.getByRole('heading', { name: 'Your Tesselwick folder needs a newer version' }).waitFor()
  const next = await windowAfterClick(app, window.getByRole('button', { name: 'Garden' }))
  await next.getByRole('complementary', { name: 'Inbox' }).waitFor()
  expect([activeIn(home), readFileSync(identity, 'utf8')]).toEqual(['garden', text])
})

test('a workspace with a damaged record can be left for now, by creating a new one or by quitting', async () => {
  const { folders, home } = newHome()
  // The JSON breaks off inside a string, so it can't be parsed.
  writeFileSync(path.join(folders[0], '.tesselwick/workspace.json'), '{"id": "Ch')
  const first = await start(home)
  await (await first.window()).getByRole('button', { name: 'Quit' }).click()
  expect(await first.ended).toBe(0)
  forgetEndedBrowser(home)
  const second = await start(home)
  const window = await second.window()
  await window.getByRole('button', { name: 'A new Tesselwick folder' }).click()
  // The exact text may occur more than once, and Playwright refuses to wait for a locator with
  // several matches. Hence the first visible one.
  await window.getByText('Tesselwick', { exact: true }).filter({ visible: true }).first().waitFor()
  const next = await windowAfterClick(second, window.getByRole('button', { name: 'Continue' }))
  await next.getByRole('complementary', { name: 'Inbox' }).waitFor()
  const identity = JSON.parse(readFileSync(path.join(home, 'Tesselwick/.tesselwick/workspace.json'), 'utf8')) as { id: string }
  // The new folder has an identity of its own, and the damaged record is still there, character
  // for character.
  expect([identity.id === 'Choir', readFileSync(path.join(folders[0], '.tesselwick/workspace.json'), 'utf8')]).toEqual([
    false,
    '{"id": "Ch',
  ])
})

const stop = async (app: App) => {
  process.kill(app.pid, 'SIGTERM')
  await app.ended
  forgetEndedBrowser(app.home)
}
/** Opens the workspace once, so that its folder is known by its place on the disk. */
async function openOnce(home: string) {
  const app = await start(home)
  await (await app.window()).getByRole('complementary', { name: 'Inbox' }).waitFor()
  await stop(app)
}

test('a workspace whose folder got another place and name opens there', async () => {
  const { folders, home } = newHome()
  await openOnce(home)
  mkdirSync(path.join(home, 'Desktop'))
  // Both the parent and the name change, from `Disk/Choir` to `Desktop/Old songs`, so neither can
  // lead to the folder.
  const moved = path.join(home, 'Desktop/Old songs')
  renameSync(folders[0], moved)
  const app = await start(home)
  await (await app.window()).getByRole('complementary', { name: 'Inbox' }).waitFor()
  const { workspaces } = JSON.parse(readFileSync(path.join(home, 'data/workspaces.json'), 'utf8')) as { workspaces: { path: string }[] }
  // The entry keeps its id `choir` and gets the new path. `Garden` is in the list too, so the
  // match is partial.
  expect([activeIn(home), workspaces.map((workspace) => workspace.path)]).toEqual(['choir', expect.arrayContaining([moved])])
  await stop(app)
})

test('whoever deleted their folder can open a copy of it, or begin anew in the same place', async () => {
  const { folders, home } = newHome()
  const [old, own] = [folders[0], path.join(home, 'Tesselwick')]
  renameSync(old, own)
  const registry = path.join(home, 'data/workspaces.json')
  // The path changes but the id stays `choir`, which lets the last check tell a new workspace in
  // this place from the old one.
  writeFileSync(registry, readFileSync(registry, 'utf8').replace(old, own))
  await openOnce(home)
  // The copy is made before the deletion and carries the same identity record.
  cpSync(own, path.join(home, 'Disk/Backup'), { recursive: true })
  rmSync(own, { recursive: true })

  const app = await start(home)
  const window = await app.window()
  await window.getByText('It was moved or deleted.').waitFor()
  await window.getByRole('button', { name: 'Found at ~/Disk/Backup' }).click()
  await window.getByRole('button', { name: 'Open folder' }).waitFor()
  // Finding the copy doesn't open it yet, so going back leaves the other way open to the same
  // window.
  await window.getByRole('button', { name: 'Back', exact: true }).click()
  await window.getByRole('button', { name: 'A new Tesselwick folder' }).click()
  await window.getByText('Tesselwick', { exact: true }).filter({ visible: true }).first().waitFor()
  const next = await windowAfterClick(app, window.getByRole('button', { name: 'Continue' }))
  await next.getByRole('complementary', { name: 'Inbox' }).waitFor()
  expect([activeIn(home), globSync(path.join(own, '.tesselwick/workspace.json'))]).toEqual(['tesselwick', [expect.any(String)]])
})
