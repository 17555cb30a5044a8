/*
 * Lets a person type into an open file while something else changes, renames or deletes it, and
 * checks that no text is lost on either side. The app is shared, but openText gives each file a
 * new folder, opens it in a tab and returns a reader for the disk. The tests then play the other
 * program through the file system, or use a second window, a child process or an agent's command.
 * Typing reaches the file with a delay, so results are polled, and typing that has to overlap with
 * a change is started without waiting for it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { keptEdits } from './app/kept-edits.ts'
import { newDesk, restartShared, sharedApp, sharedChatApp } from './app/shared-app.ts'

/**
 * Text files and documents open in different editors, CodeMirror with .cm-content and ProseMirror
 * with .ProseMirror. Accepting either lets the same test run for .txt and .md.
 */
const editor = (window: Page) => window.locator('[data-app-tab-active]').locator('.cm-content, .ProseMirror').first()
const row = (window: Page, name: string) => window.locator(`[data-file-system-item="${name}"]`)

/** Opens one of the person's files in a tab of the app. */
async function openText(name: string, text: string) {
  const { app, window } = await sharedApp()
  const desk = newDesk(app)
  const file = path.join(desk.folder, name)
  writeFileSync(file, text)
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()
  await row(window, `${desk.name}/`).dblclick()
  await row(window, `${desk.name}/${name}`).dblclick()
  await editor(window).waitFor()
  // onDisk stays with the first path and throws while nothing is there, so tests that rename the
  // file read the new path themselves.
  return { app, file, window, onDisk: () => readFileSync(file, 'utf8') }
}

/** Until it is told to stop, adds a line or paragraph in its own place every 50 ms. Prints how many there are. */
const PROGRAM = `
const { readFileSync, renameSync, writeFileSync } = require('node:fs')
const [file, ms] = process.argv.slice(1)
const parting = file.endsWith('.md') ? '\\n\\n' : '\\n'
const until = Date.now() + Number(ms)
let count = 0
const write = () => {
  if (Date.now() > until) return console.log(count)
  const lines = readFileSync(file, 'utf8').split(parting)
  lines.splice((count * 37) % lines.length, 0, 'program ' + count++ + '.')
  if (count % 2) writeFileSync(file, lines.join(parting))
  else {
    writeFileSync(file + '.new', lines.join(parting))
    renameSync(file + '.new', file)
  }
  setTimeout(write, 50)
}
write()
`

/**
 * The program prints once, at its end, so the first data is the whole count. It saves in turn by
 * writing in place and by renaming a finished copy over the file. Its places jump about: the 45
 * paragraphs of tour.md get the first three additions at index 0, 37 and 27, the last from 74 %
 * 47. With -e there is no script path, which is why its arguments start at index 1.
 */
async function runProgram(file: string, ms: number): Promise<number> {
  const program = spawn(process.execPath, ['-e', PROGRAM, file, String(ms)], { stdio: ['ignore', 'pipe', 'inherit'] })
  onTestFinished(() => void program.kill())
  const [said] = (await once(program.stdout, 'data')) as [Buffer]
  return Number(said)
}

test.each([
  ['text', 'tour.txt', '\n'],
  ['document', 'tour.md', '\n\n'],
])(
  'a person types into a %s for ten seconds while a program rewrites the file every 50 ms: both texts are complete, and undo only reverts the person’s',
  async (_, name, parting) => {
    const town = `a town${parting}`
    // Apart from "here:", every line starts out the same, so the surroundings of an edit say
    // little about where it belongs.
    const { file, onDisk, window } = await openText(name, `${town.repeat(4)}here:${parting}${town.repeat(40).trimEnd()}\n`)
    await window.getByText('here:', { exact: true }).click()
    await window.keyboard.press('End')
    const written = runProgram(file, 10_000)
    let typed = ''
    for (const until = Date.now() + 10_000; Date.now() < until;) {
      // Each word carries the length of what was typed before it, which gives w0, w3, w6, w9, w12,
      // w16 and so on. No two are alike, so a lost, doubled or moved one shows.
      const word = ` w${typed.length}`
      await window.keyboard.type(word, { delay: 25 })
      typed += word
    }
    const count = await written
    await expect.poll(onDisk, { timeout: 10_000 }).toContain(`here:${typed}\n`)
    // The full stop belongs to the search: without it, program 1 would also be found in program
    // 10.
    const lost = Array.from({ length: count }, (_, index) => `program ${index}.\n`).filter((line) => !onDisk().includes(line))
    expect(lost).toEqual([])
    // How many words one undo takes back isn't fixed, so this goes on until the first word, w0,
    // has left the file. The pause gives each step time to be saved, and 100 steps are the limit.
    for (let steps = 0; steps < 100 && onDisk().includes('w0'); steps++) {
      await window.keyboard.press('Control+z')
      await window.waitForTimeout(50)
    }
    await expect.poll(onDisk).toMatch(/^here:$/m)
    expect(onDisk().match(/program/g)).toHaveLength(count)
  },
)

test('a document in which the person is writing follows its new name and its folder’s from another window, with its comments', async () => {
  const { app, file, window } = await openText('tour.md', '# The tour\n\nWe leave on Monday.\n\nhere:\n')
  const desk = path.basename(path.dirname(file))
  await window.getByText('We leave on Monday.').click()
  for (const key of ['Home', 'Shift+End', 'ControlOrMeta+Shift+A']) await window.keyboard.press(key)
  await window.getByRole('textbox', { name: 'What should be done here' }).fill('Make it Sunday')
  await window.keyboard.press('Enter')
  await window.keyboard.press('ControlOrMeta+n')
  await expect.poll(async () => (await app.windows()).length).toBe(2)
  const other = (await app.windows()).find((one) => one !== window)!
  await other.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()
  const rename = async (item: string, name: string) => {
    await row(other, item).click()
    await other.keyboard.press('F2')
    await other.getByRole('textbox', { name: 'Name' }).fill(name)
    await other.keyboard.press('Enter')
  }

  await window.getByText('here:').click()
  await window.keyboard.press('End')
  const words = ' one two three four five six seven eight nine ten eleven twelve'
  // Not awaited yet: 63 characters at 60 ms take almost four seconds, and both renames below are
  // meant to fall into that time.
  const typed = window.keyboard.type(words, { delay: 60 })
  await rename(`${desk}/`, `${desk} of ours`)
  await row(other, `${desk} of ours/`).dblclick()
  await rename(`${desk} of ours/tour.md`, 'journey.md')
  await typed
  const journey = path.join(`${path.dirname(file)} of ours`, 'journey.md')
  await expect.poll(() => existsSync(journey) && readFileSync(journey, 'utf8')).toBe(`# The tour\n\nWe leave on Monday.\n\nhere:${words}\n`)
  // A late save to the old path would have brought the old folder back.
  expect(existsSync(path.dirname(file))).toBe(false)
  await window.getByRole('button', { name: 'Comment 1 on journey.md,' }).waitFor()
  expect(await window.locator('.md-ask-mark').allTextContents()).toEqual(['We leave on Monday.'])
})

test('a new file keeps its tab and its text when a program writes it again, although an older one of its name was renamed', async () => {
  const { file, onDisk, window } = await openText('menu.md', 'The old menu\n')
  const older = path.join(path.dirname(file), 'menu-old.md')
  await window.keyboard.press('Alt+ArrowLeft')
  await editor(window).waitFor({ state: 'detached' })
  await row(window, `${path.basename(path.dirname(file))}/menu.md`).click()
  await window.keyboard.press('F2')
  await window.getByRole('textbox', { name: 'Name' }).fill('menu-old.md')
  await window.keyboard.press('Enter')
  await expect.poll(() => existsSync(older)).toBe(true)
  // This new file takes a name that the app has just seen change to menu-old.md. What is typed
  // here must not follow that rename into the older file.
  writeFileSync(file, 'here:\n')
  await row(window, `${path.basename(path.dirname(file))}/menu.md`).dblclick()
  await window.getByText('here:').click()
  await window.keyboard.press('End')
  const typed = window.keyboard.type(' one two three four five six seven eight', { delay: 60 })
  await expect.poll(onDisk).toContain('one')
  const written = onDisk()
  rmSync(file)
  // Either sign shows that the window has noticed the deletion. Which file gets the words is
  // decided by the checks at the end.
  await window.getByText('“menu.md” isn’t there.').or(window.getByText('The old menu')).first().waitFor()
  // Brings back only what had been saved by then, while the typing goes on. The rest has to come
  // from the editor.
  writeFileSync(file, written)
  await typed
  await expect.poll(onDisk).toBe('here: one two three four five six seven eight\n')
  expect(readFileSync(older, 'utf8')).toBe('The old menu\n')
})

test('words that a sync service has set aside are named in their file, and can be added', async () => {
  const { file, onDisk, window } = await openText('prices.md', 'Welcome\n\nSoup 4\n')
  await window.getByText('Soup 4').click()
  await window.keyboard.press('End')
  await window.keyboard.type(' pounds')
  await expect.poll(onDisk).toBe('Welcome\n\nSoup 4 pounds\n')
  // A save that another program may not have read is merged without a question.
  await window.waitForTimeout(5500)
  // The copy is set aside before the file changes, so the missing words can already be found when
  // the window notices Soup 5.
  const aside = file.replace('.md', ' (Ann’s conflicted copy).md')
  writeFileSync(aside, onDisk())
  writeFileSync(file, 'Welcome\n\nSoup 5\n')
  await window.getByText('“Soup 4 pounds” isn’t in this file.').waitFor()
  await window.getByRole('button', { name: 'Add what’s missing' }).click()
  await expect.poll(onDisk).toBe('Welcome\n\nSoup 5\n\nSoup 4 pounds\n')
  await window.getByText('isn’t in this file.').waitFor({ state: 'detached' })
  expect(readFileSync(aside, 'utf8')).toBe('Welcome\n\nSoup 4 pounds\n')

  // This one comes from the other computer, and is named when the file is opened next.
  writeFileSync(file.replace('.md', '.sync-conflict-20260703-101500-ABC.md'), 'Tea 1\n')
  // A similar name alone doesn't make a file a version that was set aside. Once Tea 1 is
  // dismissed, no notice may be left, so Coffee 2 must not be offered either.
  writeFileSync(file.replace('.md', '-old.md'), 'Coffee 2\n')
  await window.keyboard.press('Alt+ArrowLeft')
  await editor(window).waitFor({ state: 'detached' })
  await window.keyboard.press('Alt+ArrowRight')
  await window.getByText('“Tea 1” isn’t in this file.').waitFor()
  await window.getByRole('button', { name: 'Dismiss' }).click()
  await window.getByText('isn’t in this file.').waitFor({ state: 'detached' })
})

test.each([
  ['text', 'tour.txt'],
  ['document', 'tour.md'],
])('text typed into a %s survives a reloaded window, a killed app and a deleted file', async (_, name) => {
  const { app, file, onDisk, window } = await openText(name, 'here:\n')
  const typeOn = async (page: Page, words: string) => {
    await page.getByText('here:').click()
    await page.keyboard.press('End')
    await page.keyboard.type(words)
  }
  await typeOn(window, ' one')
  await window.reload()
  await expect.poll(onDisk).toBe('here: one\n')

  await typeOn(window, ' two')
  // By then, it may also be in the file.
  await expect.poll(async () => onDisk() + (await keptEdits(window, file))).toContain('two')
  process.kill(app.pid, 'SIGKILL')
  const next = await restartShared()
  // If the word had reached the file before the kill, there is nothing to put back and the button
  // isn't expected.
  if (onDisk() === 'here: one\n') await next.window.getByRole('button', { name: 'Put back' }).click()
  await expect.poll(onDisk).toBe('here: one two\n')
  await next.window.getByText('here: one two').waitFor()

  rmSync(file)
  await typeOn(next.window, ' three')
  await next.window.getByText('The file is no longer there. Trying again brings it back.').waitFor()
  await next.window.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(onDisk).toBe('here: one two three\n')

  rmSync(file)
  await typeOn(next.window, ' four')
  await next.window.getByRole('button', { name: 'Try again' }).waitFor()
  // The window names the file wherever the person goes.
  const unsaved = (page: Page) => page.getByRole('button', { name: `${name} isn’t saved` })
  await unsaved(next.window).waitFor()
  process.kill(next.app.pid, 'SIGKILL')
  const last = await restartShared()
  await unsaved(last.window).waitFor()
  await last.window.getByText('Your latest text here wasn’t saved: “four”').waitFor()
  await last.window.getByRole('status').getByRole('button', { name: 'Copy', exact: true }).click()
  // The notice names only the word that is missing, but Copy gives the whole text.
  await expect.poll(() => last.window.evaluate(() => navigator.clipboard.readText())).toBe('here: one two three four\n')
  await last.window.getByRole('button', { name: 'Put back' }).click()
  await last.window.getByText('here: one two three four').waitFor()
  expect(onDisk()).toBe('here: one two three four\n')
  await expect.poll(() => unsaved(last.window).count()).toBe(0)
})

test('an open file that another program renames is followed, with what the person is typing, and the one that takes its name is left alone', async () => {
  const { file, window } = await openText('plan.md', 'here:\n')
  await window.getByText('here:').click()
  await window.keyboard.press('End')
  await window.keyboard.type(' one')
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('here: one\n')
  const renamed = path.join(path.dirname(file), 'summer.md')
  renameSync(file, renamed)
  // Follows the rename without a pause, so the window may find a changed plan.md where it would
  // otherwise find none. It still has to go with its own text to summer.md.
  writeFileSync(file, 'here: a winter plan\n')
  await window.keyboard.type(' two and three', { delay: 150 })
  await expect.poll(() => readFileSync(renamed, 'utf8')).toBe('here: one two and three\n')
  expect(readFileSync(file, 'utf8')).toBe('here: a winter plan\n')
  await window.getByRole('tab', { name: 'summer.md' }).waitFor()
  expect(await window.getByText('isn’t there').count()).toBe(0)
})

test('an open text goes on in the version that a sync service brings, or under the name that it has got on another computer', async () => {
  const { file, onDisk, window } = await openText('plan.md', 'Welcome\n\nhere:\n')
  const beside = (name: string) => path.join(path.dirname(file), name)
  const aside = beside('plan (Ann’s conflicted copy).md')
  const typeAfter = async (words: string, more: string) => {
    await editor(window).getByText(words).click()
    await window.keyboard.press('End')
    await window.keyboard.type(more, { delay: 60 })
  }
  renameSync(file, aside)
  await window.getByText('“plan.md” isn’t there.').waitFor()
  await typeAfter('here:', ' one two')
  writeFileSync(file, 'Welcome all\n\nhere:\n')
  // Both sides are kept: the first line comes from the new version, the words behind "here:" from
  // the editor, where they were typed while the file was gone.
  await expect.poll(onDisk).toBe('Welcome all\n\nhere: one two\n')
  expect(readFileSync(aside, 'utf8')).toBe('Welcome\n\nhere:\n')

  // Whoever leaves the text before that finds their words in the version that was set aside.
  rmSync(aside)
  renameSync(file, aside)
  await window.getByText('“plan.md” isn’t there.').waitFor()
  await typeAfter('here: one two', ' three')
  await window.keyboard.press('Alt+ArrowLeft')
  await editor(window).waitFor({ state: 'detached' })
  await expect.poll(() => readFileSync(aside, 'utf8')).toBe('Welcome all\n\nhere: one two three\n')

  renameSync(aside, file)
  await row(window, `${path.basename(path.dirname(file))}/plan.md`).dblclick()
  await editor(window).getByText('three').waitFor()
  const text = onDisk()
  rmSync(file)
  await window.getByText('“plan.md” isn’t there.').waitFor()
  // A deletion and a new file with the same text, not a rename on this disk. The equal text is
  // what links summer.md to the open tab.
  writeFileSync(beside('summer.md'), text)
  await window.getByRole('tab', { name: 'summer.md' }).waitFor()
  await typeAfter('three', ' four')
  await expect.poll(() => readFileSync(beside('summer.md'), 'utf8')).toBe('Welcome all\n\nhere: one two three four\n')
  expect(existsSync(file)).toBe(false)
})

test.each([
  ['at the end of a command', ''],
  ['while the command goes on', ' && sleep 4'],
])('a chapter in which the person is writing stays open when an agent gives its number to a new one, %s', async (_, more) => {
  const { app, provider, window } = await sharedChatApp({ title: 'Chapters' })
  const folder = path.join(app.home, 'Workspace/Chapters')
  const file = path.join(folder, '10.md')
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, '# 10 The boat\n\nhere:\n\nIt sank.\n')
  // The loop can only move begun once the test has created it, so the numbering waits until the
  // person is ready to type. Then 10.md becomes 9.md, sed replaces that file with one that has the
  // new heading, and another chapter takes the name 10.md. The open tab has to follow the old
  // chapter through all of this.
  const command = `cd '${folder}' && until mv begun going; do sleep 0.1; done && mv 10.md 9.md && sed -i 's/^# 10/# 9/' 9.md && echo '# 10 The ferry' > 10.md${more}`
  provider.answer({ parts: [{ tool: 'bash', input: { activity: 'Numbering', explanation: 'Numbering', command } }] }, 'Done.')
  await say(window, 'Please number the chapters')
  await window.keyboard.press('Control+k')
  await window.keyboard.type(file)
  await window.keyboard.press('Enter')
  await window.getByText('here:').click()
  await window.keyboard.press('End')
  const words = Array.from({ length: 12 }, (_, index) => ` word ${index}`).join('')
  writeFileSync(path.join(folder, 'begun'), '')
  // These 86 characters take about five seconds, so the agent's renaming falls into the middle of
  // the typing.
  await window.keyboard.type(words, { delay: 60 })
  await expect
    .poll(() => existsSync(file.replace('10', '9')) && readFileSync(file.replace('10', '9'), 'utf8'))
    .toBe(`# 9 The boat\n\nhere:${words}\n\nIt sank.\n`)
  expect(await window.getByText('wasn’t saved').count()).toBe(0)
  // None of the person's words may end up in the new chapter, although it has the name under which
  // they opened theirs.
  expect(readFileSync(file, 'utf8')).toBe('# 10 The ferry\n')
})

test('what couldn’t be saved of a closed file gets there by itself, but not if the file has changed since', async () => {
  // Leaves behind a closed file that is missing on disk and whose last word, typed after the
  // deletion, was never saved.
  const leave = async (name: string) => {
    const { file, onDisk, window } = await openText(name, 'here:\n')
    rmSync(file)
    await window.getByText('here:').click()
    await window.keyboard.press('End')
    await window.keyboard.type(' one')
    await window.getByText('The file is no longer there. Trying again brings it back.').first().waitFor()
    await window.keyboard.press('Alt+ArrowLeft')
    await editor(window).waitFor({ state: 'detached' })
    return { file, onDisk, window }
  }
  const changed = await leave('changed.txt')
  const { file, onDisk, window } = await leave('same.md')
  // This text differs from the one in which the word was typed, so it mustn't be changed without
  // asking. The other file comes back exactly as it was and can take its word by itself.
  writeFileSync(changed.file, 'here: now\n')
  writeFileSync(file, 'here:\n')
  await expect.poll(onDisk).toBe('here: one\n')
  await window.getByRole('button', { name: 'changed.txt isn’t saved' }).click()
  await window.getByRole('menuitem', { name: 'Open changed.txt' }).click()
  await window.getByText('Your latest text here wasn’t saved: “one”').waitFor()
  // Opening the file offers the unsaved word but doesn't write it.
  expect(changed.onDisk()).toBe('here: now\n')
})
