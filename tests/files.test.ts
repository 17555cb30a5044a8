/*
 * Plays a person who browses, previews, edits, drags and comments on files in the app's window,
 * and checks the outcome on screen and on disk. Most tests take a window from sharedApp or
 * sharedChatApp and put their files in a folder from newDesk, then often change those files
 * directly, as another program would. Saving and redrawing take a moment, so results are mostly
 * awaited or polled. The constants and helpers further down also serve tests above them, which
 * works because the tests run after the whole module has been evaluated.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import { say, SIZE } from './app/chat-app.ts'
import { newDesk, restartShared, sharedApp, sharedChatApp } from './app/shared-app.ts'

/**
 * Matches the end of the path within the tab in front, so 'one.txt' is enough for
 * 'Documents/Tour/one.txt'. A test must avoid names that end in one another, or the locator finds
 * several rows and a click on it fails.
 */
const row = (window: Page, name: string) => window.locator(`[data-app-tab-active] [data-file-system-item$="${name}"]`)
/**
 * Returns the paths of the selected rows as they are at this moment, and an empty list if there
 * are none. It doesn't wait, which is why the tests poll it.
 */
const picked = (window: Page) =>
  window
    .locator('[data-app-tab-active] [data-file-system-item][aria-selected=true]')
    .evaluateAll((rows) => rows.map((one) => one.getAttribute('data-file-system-item')))

test('Files opens at the home folder, previews and opens files next to their folder, and Back returns the same way', async () => {
  const { app, window } = await sharedApp()
  const tour = path.join(app.home, 'Documents/Tour')
  await mkdir(tour, { recursive: true })
  // The list sorts by name, so the rows are one, three, two and then zoo.html. That is why one
  // step down from “one” leads to “three”.
  for (const name of ['one', 'two', 'three']) await writeFile(path.join(tour, `${name}.txt`), `The words of ${name}`)
  await writeFile(path.join(tour, 'zoo.html'), '<title>Zoo</title>')

  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await row(window, 'Documents/').dblclick()
  await row(window, 'Tour/').dblclick()
  await row(window, 'one.txt').click()

  await window.keyboard.press('Space')
  const look = window.getByRole('dialog')
  await look.getByText('The words of one').waitFor()
  await window.keyboard.press('ArrowDown')
  await look.getByText('The words of three').waitFor()
  // Two steps lead from three.txt over two.txt to zoo.html, which is previewed as a page and not
  // as text.
  for (let row = 0; row < 2; row++) await window.keyboard.press('ArrowDown')
  await look.getByRole('region', { name: 'Page' }).waitFor()
  // Finds the elements that hold a page, except those directly inside an element marked as spare.
  // With this the test can tell when the previewed page has appeared and when it has been taken
  // away.
  const pages = window.locator('[data-guest]:not([data-spare] > *)')
  await pages.waitFor()
  // The page may already have the focus, but it only accepts clicks once it is drawn.
  await expect
    .poll(async () => {
      // A click that comes too early is lost, so each attempt clicks inside the page again and
      // then presses Escape there. The box is null while the region isn't visible, and then the
      // click is left out.
      const place = await look.getByRole('region', { name: 'Page' }).boundingBox()
      if (place) await window.mouse.click(place.x + 40, place.y + 40)
      await window.keyboard.press('Escape')
      const isGone = look.waitFor({ state: 'detached', timeout: 3000 })
      // Both outcomes become a word, so a dialog that is still there after three seconds leads to
      // another attempt and not to an error.
      return isGone.then(
        () => 'gone',
        () => 'there',
      )
    })
    .toBe('gone')
  // zoo.html is still selected, so Space previews the page once more. This time the arrows must
  // work without a click, and the page must go away once a text file is previewed.
  await window.keyboard.press('Space')
  await pages.waitFor()
  for (let row = 0; row < 2; row++) await window.keyboard.press('ArrowUp')
  await look.getByText('The words of three').waitFor()
  await pages.waitFor({ state: 'detached' })
  await window.keyboard.press('Space')
  await look.waitFor({ state: 'detached' })

  await window.keyboard.press('Enter')
  const open = window.getByRole('region', { name: 'Open file' })
  await open.getByText('The words of three').waitFor()
  // The click brings the keyboard back to the list, so that the arrow moves to the next file and
  // not the caret in the open text.
  await row(window, 'three.txt').click()
  await window.keyboard.press('ArrowDown')
  await open.getByText('The words of two').waitFor()
  await expect.poll(() => picked(window)).toEqual(['Documents/Tour/two.txt'])

  await rm(path.join(tour, 'two.txt'))
  const gone = open.getByText('“two.txt” isn’t there.')
  await gone.waitFor()
  // The notice appears together with the last known text, which stays on screen. When a file of
  // that name is written again, the notice has to go by itself.
  await open.getByText('The words of two').waitFor()
  await writeFile(path.join(tour, 'two.txt'), 'The words of two, again')
  await gone.waitFor({ state: 'detached' })

  // Files that were only passed aren't steps in the history, but the one seen last is selected.
  await window.keyboard.press('Alt+ArrowLeft')
  // One step back closes the file although three.txt and two.txt were both shown. The second step
  // leads from the Tour folder to its parent, where Tour is now the selected row.
  await open.waitFor({ state: 'detached' })
  await expect.poll(() => picked(window)).toEqual(['Documents/Tour/two.txt'])
  await window.keyboard.press('Alt+ArrowLeft')
  await expect.poll(() => picked(window)).toEqual(['Documents/Tour/'])
})

test('beside the list, a file stays open whatever others rename and wherever rows are dragged, until the person goes to another one', async () => {
  const { app, window } = await sharedApp()
  const desk = newDesk(app)
  const at = (name: string) => path.join(desk.folder, name)
  writeFileSync(at('letter.txt'), 'Dear all')
  writeFileSync(at('map.svg'), MAP)
  for (const name of ['one', 'two', 'three']) writeFileSync(at(`${name}.txt`), `The words of ${name}`)
  await openInFiles(window, `${desk.name}/`, `${desk.name}/letter.txt`)
  const open = window.getByRole('region', { name: 'Open file' })
  // The click places the caret in the text, and End moves it behind the last word. The caret has
  // to stay there through the rename that follows.
  await open.getByText('Dear all').click()
  await window.keyboard.press('End')
  await window.keyboard.type(', we leave')
  await expect.poll(() => readFileSync(at('letter.txt'), 'utf8')).toBe('Dear all, we leave')
  // The first words are on disk before the rename, so the next ones show whether the editor
  // follows the file. They must arrive under the new name, added to the text and not in place of
  // it.
  await rename(at('letter.txt'), at('a letter.txt'))
  await row(window, 'a letter.txt').waitFor()
  await window.keyboard.type(' on Monday', { delay: 100 })
  await expect.poll(() => readFileSync(at('a letter.txt'), 'utf8')).toBe('Dear all, we leave on Monday')
  // At the end of the text, this key has nothing to delete. If the focus had moved to the list
  // after the rename, it would delete a file, which the count of five below would show.
  await window.keyboard.press('Delete')

  // Dropping a row on the open file must neither open that row's file nor move it. Opening the
  // menu of yet another row mustn't change what is open either.
  await row(window, 'map.svg').getByText('map').dragTo(open)
  await row(window, 'one.txt').click({ button: 'right' })
  await window.getByRole('menu').waitFor()
  await window.keyboard.press('Escape')
  await open.getByText('Dear all, we leave on Monday').waitFor()
  expect(readdirSync(desk.folder)).toHaveLength(5)

  // The button in the listing that leads up is named after the parent, which is the home folder
  // here. Going up selects the folder one came from.
  const back = window.locator('[data-files-listing]').getByRole('button', { name: path.basename(app.home) })
  await back.click()
  await expect.poll(() => picked(window)).toEqual([`${desk.name}/`])
  await row(window, `${desk.name}/`).click()

  // Beside an open file, one click on a row is enough to open it, where openInFiles uses a double
  // click.
  await row(window, 'one.txt').click()
  await open.getByText('The words of one').waitFor()
  await window.keyboard.press('ArrowDown')
  await open.getByText('The words of three').waitFor()
  // The keyboard is in the list now, so the key deletes three.txt and the next file, two.txt,
  // takes its place. Undoing brings three.txt back and shows it again.
  await window.keyboard.press('Delete')
  await open.getByText('The words of two').waitFor()
  await window.keyboard.press('ControlOrMeta+z')
  await open.getByText('The words of three').waitFor()
})

test('files and pictures can be dragged onto the message from a reply and from Files', async () => {
  const { app, provider, window } = await sharedChatApp()
  await mkdir(path.join(app.home, 'Letters'))
  await writeFile(path.join(app.home, 'plan.txt'), 'The plan')
  await writeFile(path.join(app.home, 'map.svg'), MAP)
  await writeFile(path.join(app.home, 'hall.txt'), 'The hall')
  // The reply holds a picture by its path and a fenced block that lists a file, which the app
  // draws as a card. These are the two things that are dragged out of a reply below.
  const cards = `\`\`\`files\n${app.home}/hall.txt\n\`\`\``
  provider.answerWhen(({ text }) => text.includes('Hello'), `Good morning.\n\n![The way](${app.home}/map.svg)\n\n${cards}`)
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await say(window, 'Hello')
  await window.getByText('Good morning.').first().waitFor()
  await window.getByRole('button', { name: 'Show tabs' }).click()
  await window.getByRole('button', { name: 'Open Files' }).click()

  // What another program may do with the dragged files.
  await window.evaluate(() =>
    addEventListener('dragover', ({ dataTransfer }) => void (document.body.dataset.allowed = dataTransfer?.effectAllowed), true),
  )
  const allowed = () => window.locator('body').getAttribute('data-allowed')
  const reply = window.getByRole('textbox', { name: 'Reply' })
  for (const name of ['plan.txt', 'Letters/']) {
    // The row is found by its path, with the slash, but dragged by its visible name, which has
    // none: 'Letters/' is shown as 'Letters'.
    await window.locator(`[data-file-system-item="${name}"]`).getByText(name.replace('/', ''), { exact: true }).dragTo(reply)
  }
  // Files dragged from the Files list may also be moved by the program that receives them. Those
  // from a reply, checked further down, allow a copy or a link but no move.
  expect(await allowed()).toBe('all')
  const card = window.locator('[data-slot=file-card]')
  // The pointer moves a little during a click.
  await card.dragTo(card, { sourcePosition: { x: 80, y: 20 }, targetPosition: { x: 110, y: 24 } })
  await window.getByRole('button', { name: 'The way' }).dragTo(reply)
  await window.getByRole('button', { name: 'Remove map.svg' }).waitFor()
  // The tiny drag of the card onto itself counts as a click and mustn't attach hall.txt. The count
  // is taken after map.svg, which was dragged later, has been attached, so an attachment by
  // mistake would have had time to show.
  expect(await window.getByRole('button', { name: 'Remove hall.txt' }).count()).toBe(0)
  await card.dragTo(reply)
  expect(await allowed()).toBe('copyLink')
  for (const name of ['plan.txt', 'Letters', 'map.svg', 'hall.txt']) await window.getByRole('button', { name: `Remove ${name}` }).waitFor()

  // On Linux, the middle button pastes the selection, wherever the focus is.
  await window.getByText('Good morning.').last().dblclick()
  // The double click selected a word, which Linux offers to the middle button, and the focus is
  // now in the reply. Closing the tab with that button must therefore leave the reply empty.
  await reply.click()
  const files = window.getByRole('tab', { name: path.basename(app.home) })
  await files.click({ button: 'middle' })
  await files.waitFor({ state: 'detached' })
  expect((await reply.innerText()).trim()).toBe('')

  // The app notes which files are attached as it saves the draft, a moment later.
  await window.waitForTimeout(1500)
  // Another program renames an attached file and moves one before they are sent.
  await rename(path.join(app.home, 'plan.txt'), path.join(app.home, 'new plan.txt'))
  // One file gets a new name and the other a new folder, so that neither can be found by its noted
  // path. The sent message must still show the plan under its new name.
  await rename(path.join(app.home, 'hall.txt'), path.join(app.home, 'Letters/hall.txt'))
  await reply.fill('Compare these')
  await window.keyboard.press('Enter')
  await window.getByText('new plan.txt').first().waitFor()
  // An editor without text may still hold a line break, so white space counts as empty.
  await expect.poll(() => reply.innerText()).toMatch(/^\s*$/)
})

// The root account may open folders whatever their mode, so the test would prove nothing there.
// The question marks are for systems such as Windows, where getuid doesn't exist.
test.skipIf(process.getuid?.() === 0)('a folder that is closed to the account says so, and everything else continues', async () => {
  const { app, window } = await sharedApp()
  const { folder, name: desk } = newDesk(app)
  const [shut, unlisted] = [path.join(folder, 'Shut'), path.join(folder, 'Unlisted')]
  mkdirSync(shut)
  mkdirSync(path.join(unlisted, 'Below'), { recursive: true })
  // A relative link is resolved from the folder that holds it. This one leads to a closed folder
  // through one that can be entered but not listed.
  symlinkSync('Unlisted/Below', path.join(folder, 'Way below'))
  const modes: [string, number][] = [
    [path.join(unlisted, 'Below'), 0],
    [unlisted, 0o111],
    [shut, 0],
  ]
  for (const [at, mode] of modes) chmodSync(at, mode)
  // The modes are restored from the outside in, each parent before what it contains, so that the
  // folders can be read and emptied after the test, even if it fails.
  onTestFinished(() => modes.toReversed().forEach(([at]) => chmodSync(at, 0o755)))
  writeFileSync(path.join(folder, 'zoo.txt'), 'The words of the zoo')

  await openInFiles(window, `${desk}/`)
  for (const closed of ['Shut/', 'Unlisted/', 'Way below/']) {
    await row(window, `${desk}/${closed}`).dblclick()
    await up(window).getByText('You don’t have permission to open this folder').waitFor()
    // Going back after each folder shows the list again, which must still work after a refusal.
    await window.keyboard.press('Alt+ArrowLeft')
  }
  await row(window, `${desk}/zoo.txt`).dblclick()
  await up(window).getByText('The words of the zoo').waitFor()
  expect(app.hasEnded()).toBe(false)
})

/**
 * The document mixes what the editor draws itself, such as a diagram, highlighted code, file cards
 * and a formula, with HTML that would run a script or load something from elsewhere. The comment
 * behind the title and the unusual spacing are there to show that an edit leaves them alone. The
 * folder goes in as an absolute path for the file card.
 */
const notesIn = (folder: string) => `---
title: The tour   # as on the cover
tags:
  - choir
---

# The tour

![A map](map.svg) <img src="https://maps.example/a.png" onerror="document.title = 'ran'">

\`\`\`js title="a.js"
const seats = 49
\`\`\`

\`\`\`mermaid
flowchart LR
  A --> B
\`\`\`

\`\`\`files
${folder}/map.svg
\`\`\`

$$
x^2
$$

<div><script>document.title = 'ran'</script><iframe src="https://maps.example/"></iframe><b>HTML</b></div>

See [the plan](plan.md).

The end.
`
/**
 * The width of 60 is also a check: a test below recognizes this picture by its natural width.
 */
const MAP = '<svg xmlns="http://www.w3.org/2000/svg" width="60" height="30"><rect width="60" height="30" fill="teal"/></svg>'

test('somebody else’s document can be shown and edited, with its pictures next to it', async () => {
  const { app, window } = await sharedApp()
  const { folder, name: desk } = newDesk(app)
  const file = path.join(folder, 'notes.md')
  const notes = notesIn(folder)
  writeFileSync(file, notes)
  writeFileSync(path.join(folder, 'map.svg'), MAP)
  writeFileSync(path.join(folder, 'plan.md'), '# The plan\n')
  const onDisk = () => readFileSync(file, 'utf8')

  const asked: string[] = []
  // The listener is added before the document is opened, so that no request made while it is drawn
  // is missed.
  window.on('request', (request) => asked.push(request.url()))
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()
  await row(window, `${desk}/`).dblclick()
  await row(window, `${desk}/notes.md`).dblclick()

  const text = window.locator('[data-live-markdown] .ProseMirror')
  // The diagram and the coloured code are awaited first. Checking for requests or a changed title
  // sooner could pass just because the document wasn't drawn yet.
  await text.locator('.markdown-diagram[data-drawn]').waitFor()
  await text.locator('.syntax-keyword').first().waitFor()
  expect(asked.filter((url) => url.includes('maps.example'))).toEqual([])
  expect(await window.title()).not.toBe('ran')
  // Showing the document must not rewrite it, not even its spacing or its comment.
  expect(onDisk()).toBe(notes)

  // At the same moment, a program changes another property, based on the text that it had read.
  await window.getByLabel('Value of title').fill('Plan: part 2')
  // The other program writes the old title along with its new tag, as it never saw the edit. Both
  // changes must survive: the field shows “choir, band”, and the file gets the new title, in
  // quotes because of its colon.
  writeFileSync(file, notes.replace('- choir', '- choir\n  - band'))
  await expect.poll(() => window.getByLabel('Value of tags').inputValue()).toBe('choir, band')
  await expect.poll(onDisk).toContain('title: "Plan: part 2"')
  await window.getByRole('tab', { name: 'Plan: part 2' }).waitFor()
  await text.getByText('The end.').click()
  await window.keyboard.press('End')
  // Closing the search restores the caret.
  await window.keyboard.press('Control+f')
  await window.getByLabel('Find in this document').fill('choir')
  await window.keyboard.press('Escape')
  // The picture goes to the caret, so the name in the pattern below must come right after “The
  // end.”. If closing the search had left the focus elsewhere, it would land there or nowhere.
  await pastePicture(window)
  await expect.poll(onDisk).toMatch(/The end\.!\[\]\(Pasted%20image%20\d{14}\.png\)\n$/)
  await expect
    .poll(() => text.locator('.md-image img').evaluateAll((all) => all.map((image) => (image as HTMLImageElement).naturalWidth)))
    .toEqual([60, 2])
  // The name contains fourteen digits that the test can't know beforehand, so it is read from the
  // folder. In the link, its spaces are written as %20.
  const picture = readdirSync(folder).find((name) => name.startsWith('Pasted image'))
  // The expected file is built from the original by three replacements, so any other difference
  // fails. The title is replaced with one space behind it, which keeps the gap before its comment
  // as it was.
  expect(onDisk()).toBe(
    notes
      .replace('- choir', '- choir\n  - band')
      .replace('title: The tour ', 'title: "Plan: part 2" ')
      .replace('The end.', `The end.![](${picture?.replaceAll(' ', '%20')})`),
  )
})

/**
 * Makes a picture in the page and sends it in a paste event to whatever has the focus, without
 * touching the system's clipboard. The caret must therefore be in the editor before this is
 * called.
 */
const pastePicture = (window: Page) =>
  window.evaluate(async () => {
    const canvas = new OffscreenCanvas(2, 2)
    // The context isn't drawn on, but Chromium refuses to turn a canvas into a blob before it has
    // one.
    canvas.getContext('2d')
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'image.png', { type: 'image/png' }))
    // The event has to bubble to reach a listener on an element around the focus, and be
    // cancelable so that the editor can take over the paste.
    document.activeElement?.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  })

/** Opens the app with a folder that contains these files. The first one is open. */
async function openFolder(files: Record<string, string>) {
  const { app, window } = await sharedApp()
  const { folder, name: desk } = newDesk(app)
  for (const [name, text] of Object.entries(files)) writeFileSync(path.join(folder, name), text)
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await row(window, `${desk}/`).dblclick()
  // Object.keys keeps the order in which the names were written, except that names that are whole
  // numbers come first. With names like 'one.svg', the first one written is the one that opens.
  await row(window, Object.keys(files)[0]).dblclick()
  const file = window.getByRole('region', { name: 'Open file' })
  await file.waitFor()
  return { file, onDisk: (name: string) => readFileSync(path.join(folder, name), 'utf8'), window }
}

test('one button shows and hides the column beside what is in front, which stays there', async () => {
  const { file, window } = await openFolder({ 'letter.txt': 'Dear parents' })
  const toggle = window.locator('header [data-column-toggle]').first()
  // The label tells which column the button would hide at the moment, and the test uses it to
  // follow what is in front: a folder beside a file, the sidebar in Files, or the inbox in Chat.
  const name = () => toggle.getAttribute('aria-label')
  await expect.poll(name).toBe('Hide the folder')
  await toggle.click()
  await expect.poll(() => row(window, 'letter.txt').count()).toBe(0)
  await file.getByText('Dear parents').click()
  // The caret is in the open text, so the key must work from there, and the file must stay open as
  // the folder returns.
  await window.keyboard.press('Control+Shift+l')
  await row(window, 'letter.txt').waitFor()
  await file.getByText('Dear parents').waitFor()

  await window.keyboard.press('Alt+ArrowLeft')
  await expect.poll(name).toBe('Hide the sidebar')
  await toggle.click()
  await expect.poll(() => window.getByRole('navigation', { name: 'Places in Files' }).count()).toBe(0)
  await toggle.click()
  await window.getByRole('navigation', { name: 'Places in Files' }).waitFor()

  await window.getByRole('button', { name: 'Apps', exact: true }).click()
  // Apps has no column to hide, so the button stays in its place but can't be used.
  await expect.poll(() => toggle.isDisabled()).toBe(true)
  await window.getByRole('button', { name: 'Chat', exact: true }).click()
  await expect.poll(name).toBe('Hide the inbox')
})

test('the narrow row above a file beside a chat ends with a menu, which has its source, folder and versions', async () => {
  const { provider, window } = await sharedChatApp({ title: 'Our songs' })
  const messages = window.getByRole('region', { name: 'Messages' })
  for (const song of ['Evening', 'Morning']) {
    const input = { activity: 'Writing', explanation: 'Writing', command: `echo '# ${song}' > songs.md` }
    // The answer is prepared before the message is sent: first a command that writes the file,
    // then the reply that links to it. The second round replaces the content of songs.md, so there
    // is an earlier version to look at later.
    provider.answer({ parts: [{ tool: 'bash', input }] }, `[${song}](songs.md) is in it.`)
    await say(window, `Write down ${song}`)
    await messages
      .getByText('is in it.')
      .nth(song === 'Evening' ? 0 : 1)
      .waitFor()
  }
  await messages.getByText('Morning', { exact: true }).click()
  const pane = window.getByRole('complementary', { name: 'Tabs beside the chat' })
  await pane.getByRole('heading', { name: 'Morning' }).waitFor()
  const buttons = () =>
    pane.locator('[data-location-row] button:visible').evaluateAll((all) => all.slice(-2).map((one) => one.ariaLabel ?? one.textContent))
  await expect.poll(buttons).toEqual(['Ask', 'Actions for songs.md'])
  // Opens the menu and then chooses one row after another, so two names lead through a submenu.
  // Without names, it leaves the menu open for a look.
  const choose = async (...rows: string[]) => {
    await pane.getByRole('button', { name: 'Actions for songs.md' }).click()
    for (const name of rows) await window.getByRole('menuitem', { name }).click()
  }
  await choose('Show the folder')
  await row(window, 'songs.md').waitFor()
  await choose('Show source')
  await pane.getByText('# Morning').waitFor()
  // A wide row has buttons for the folder and the versions.
  await window.setViewportSize({ ...SIZE, width: 1800 })
  await pane.getByRole('button', { name: 'Versions' }).waitFor()
  await choose()
  // Waiting for a row that is there proves that the menu is open. Without that, the count of zero
  // in the next line could come from a menu that hasn't appeared yet.
  await window.getByRole('menuitem', { name: 'Info' }).waitFor()
  expect(await window.getByRole('menuitem', { name: /the folder|Versions/ }).count()).toBe(0)
  await window.keyboard.press('Escape')
  await window.setViewportSize(SIZE)
  await choose('Versions', 'Before this chat changed it')
  await pane.getByRole('button', { name: 'Restore' }).waitFor()
})

test('a table can be shown as text and back, by button and menu, with what was just typed', async () => {
  const { file, onDisk, window } = await openFolder({ 'list.csv': 'Name,Voice\nAnn,Alto\n', 'notes.txt': 'The notes' })
  await file.getByRole('grid').waitFor()
  await window.getByRole('button', { name: 'Show source' }).click()
  await file.getByText('Ann,Alto').click()
  await window.keyboard.press('End')
  await window.keyboard.type(' two')
  // It underlines in word processors, and does nothing here.
  await window.keyboard.press('Control+u')
  // The button is pressed right after typing, without waiting for the file to be saved. The table
  // must show the new words, and by then they must be on disk.
  await window.getByRole('button', { name: 'Show as table' }).click()
  await file.getByRole('grid').getByText('Alto two').waitFor()
  expect(onDisk('list.csv')).toBe('Name,Voice\nAnn,Alto two\n')

  await window.getByRole('button', { name: 'Show source' }).click()
  await file.getByText('Ann,Alto two').waitFor()
  await window.getByRole('button', { name: 'Actions for list.csv' }).click()
  await window.getByRole('menuitem', { name: 'Show as table' }).click()
  await file.getByRole('grid').waitFor()
  // The last change of view was a step in the history, so Back shows the text again and leaves the
  // file open.
  await window.keyboard.press('Alt+ArrowLeft')
  await file.getByText('Ann,Alto two').waitFor()

  // Another file starts in its own view, and a plain text file has no other view.
  await row(window, 'notes.txt').click()
  await file.getByText('The notes').waitFor()
  await expect.poll(() => window.getByRole('button', { name: /Show (?:source|as)/ }).count()).toBe(0)
})

test('after a search, the person writes at the match', async () => {
  const { file, onDisk, window } = await openFolder({ 'tour.md': 'The tour begins on Friday.\n\nIt ends on Sunday.\n' })
  await file.getByText('The tour').click()
  await window.keyboard.press('Control+f')
  await window.getByLabel('Find in this document').fill('Sunday')
  // The search needs a moment to find the word. Closing it before the count appears could leave
  // the caret where it was.
  await window.getByText('1 of 1', { exact: true }).waitFor()
  await window.keyboard.press('Escape')
  // Closing the search leaves the match selected, so typing replaces it: “Sunday” becomes
  // “Monday”, and the rest of the text stays.
  await window.keyboard.type('Monday')
  await expect.poll(() => onDisk('tour.md')).toBe('The tour begins on Friday.\n\nIt ends on Monday.\n')
})

test('in an open picture, the arrows lead to the next one, and it can be deleted and restored, wherever the person has clicked', async () => {
  const circle = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><circle cx="4" cy="4" r="4"/></svg>'
  // By name, the order is one, three, two, so the first arrow to the right leads to three.svg.
  const { file, onDisk, window } = await openFolder({ 'one.svg': circle, 'three.svg': circle, 'two.svg': circle })
  const picture = (name: string) => file.getByRole('img', { name })
  await picture('one.svg').waitFor()
  await window.keyboard.press('ArrowRight')
  await picture('three.svg').waitFor()
  // This click lands away from the top left corner, inside the region but not on a row of the
  // list. It is repeated before each key to show that the arrows, deleting and undoing don't
  // depend on the focus being in the list.
  await file.click({ position: { x: 20, y: 200 } })
  await window.keyboard.press('ArrowRight')
  await picture('two.svg').waitFor()
  await file.click({ position: { x: 20, y: 200 } })
  await window.keyboard.press('ArrowLeft')
  await picture('three.svg').waitFor()
  await file.click({ position: { x: 20, y: 200 } })
  await window.keyboard.press('Delete')
  await row(window, 'three.svg').waitFor({ state: 'detached' })
  await file.click({ position: { x: 20, y: 200 } })
  await window.keyboard.press('Control+z')
  await row(window, 'three.svg').waitFor()
  expect(onDisk('three.svg')).toBe(circle)
})

test('one looks through the pictures of a folder one by one, and what is deleted and selected is always what one sees', async () => {
  const { app, window } = await sharedApp()
  const { folder, name: desk } = newDesk(app)
  mkdirSync(path.join(folder, 'Best'))
  const circle = '<svg xmlns="http://www.w3.org/2000/svg" width="3000" height="3000"><circle cx="1500" cy="1500" r="1500"/></svg>'
  // All the names have three digits, so their order by name is also their order by number. Eighty
  // pictures are more than fit in sight, which matters for the check at the end.
  for (let number = 101; number <= 180; number++) writeFileSync(path.join(folder, `${number}.svg`), circle)
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await row(window, `${desk}/`).dblclick()
  await window.getByRole('button', { name: 'As icons' }).click()
  // The window is shared with other tests, so the choice of icons is taken back even if this test
  // fails.
  onTestFinished(() => window.getByRole('button', { name: 'As table' }).click())
  const file = window.getByRole('region', { name: 'Open file' })
  const seen = (number: number) => file.getByRole('img', { name: `${number}.svg` }).waitFor()

  await row(window, '102.svg').dblclick()
  await seen(102)
  // The first press leads from 102 to 101. The second has no picture before it and must stay at
  // 101, although the folder Best comes before it in the list.
  for (const number of [101, 101]) {
    await window.keyboard.press('ArrowLeft')
    await seen(number)
  }
  await window.keyboard.press('Delete')
  await row(window, '101.svg').waitFor({ state: 'detached' })
  // What is deleted must be the picture on screen. If the second press had moved the selection to
  // the folder unseen, Best would be gone instead.
  expect(existsSync(path.join(folder, 'Best'))).toBe(true)
  await seen(102)
  // In the list beside the picture, one also comes to the folder, and sees it.
  await window.keyboard.press('Home')
  await file.getByRole('status').getByText('Best', { exact: true }).waitFor()
  await row(window, '102.svg').click()

  await seen(102)
  // A click enlarges the picture.
  await file.getByRole('img', { name: '102.svg' }).click()
  for (let number = 103; number <= 150; number++) {
    // The picture is enlarged now, yet the arrows must still go to the next one. Waiting for each
    // picture keeps a press from being lost or two from running together.
    await window.keyboard.press('ArrowRight')
    await seen(number)
  }
  await window.getByRole('button', { name: 'Back', exact: true }).click()
  await file.waitFor({ state: 'detached' })
  // The selection must have followed all 48 steps, from 102 to 150, while the folder's own view
  // was out of sight.
  await expect.poll(() => picked(window)).toEqual([expect.stringContaining('150.svg')])
  const isInSight = () =>
    row(window, '150.svg').evaluate((tile) => {
      const { bottom, top } = tile.getBoundingClientRect()
      // The tile must lie wholly within the window's height. Being selected isn't enough, as the
      // view may still be scrolled to where the person left it.
      return top > 0 && bottom < innerHeight
    })
  await expect.poll(isInSight).toBe(true)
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
    // The list is put on the page's own global object, so that it outlives this call and can be
    // read by name at the end.
    Object.assign(window, { blank })
    const look = () => {
      const view = document.querySelector<HTMLElement>('[aria-label="Open file"] [data-find-surface]')
      // On a busy computer, a loading sign may have to be shown for the next file.
      const isTold = view?.querySelector('[role=status]')
      const isSeen = view?.innerText.trim() || isTold || Array.from(view?.querySelectorAll('img') ?? []).some(({ complete }) => complete)
      // A view that isn't there counts as blank too, since each of the three checks then finds
      // nothing. The entry is the selected row's text, so a failure names the file at which it
      // happened.
      if (!isSeen) blank.push(document.querySelector('[data-file-system-item][aria-selected=true]')?.textContent ?? 'nothing')
      // Asking for the next frame each time keeps the check running through all the steps below,
      // so even a gap of a single frame is noted.
      requestAnimationFrame(look)
    }
    look()
  })
  for (const seen of ['Ann', '"code"', '', 'The notes']) {
    await window.keyboard.press('ArrowDown')
    await (seen ? file.getByText(seen) : file.getByRole('img')).first().waitFor()
    // The pause keeps watching after the content has appeared, in case the view is drawn once more
    // and goes blank in between.
    await window.waitForTimeout(300)
  }
  expect(await window.evaluate('blank')).toEqual([])
})

const TOUR = "const town = 'Oslo'\nconst days = 3\nconst coach = 'Blue Line'\n"

/**
 * Builds a PDF of one page with one line of text, so that a test knows exactly where the words
 * are. The line must be plain ASCII, because lengths are counted in characters where the format
 * wants bytes, and without parentheses or backslashes, which have a meaning in PDF strings.
 */
function pdfOf(line: string): string {
  const content = `BT /F1 24 Tf 72 700 Td (${line}) Tj ET`
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
    `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
  ]
  let file = '%PDF-1.4\n'
  const starts = objects.map((object, index) => {
    // The table at the end needs the position at which each object starts. The header has 9
    // characters, so the first entry is 0000000009, and the second is 58, as the first object
    // takes 49.
    const start = file.length
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(start).padStart(10, '0')} 00000 n \n`
  })
  // There is one more entry than there are objects, because the table begins with a free entry
  // numbered 0. With five objects, the size is 6.
  const table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${starts.join('')}`
  // The table follows directly after the objects, so the length of the file so far is also the
  // table's position, which a reader looks up first.
  return `${file}${table}trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF`
}

const up = (window: Page) => window.locator('[data-app-tab-active]')
const pills = (window: Page) => window.locator('[data-slot=marked-asks] [data-slot=ask-chip]')
/**
 * Double-clicks its way down, so each path must be in the list that the one before it opened. The
 * paths are whole ones from the home folder, with a slash behind folders, such as 'Desk/' and then
 * 'Desk/tour.ts'.
 */
async function openInFiles(window: Page, ...names: string[]) {
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()
  for (const name of names) await up(window).locator(`[data-file-system-item="${name}"]`).dblclick()
}
async function sayHere(window: Page, words: string) {
  await window.getByRole('textbox', { name: 'What should be done here' }).fill(words)
  await window.keyboard.press('Enter')
}

test('comments at places in the person’s files are sent with one message, and survive a restart', async () => {
  const { app, provider, ...started } = await sharedChatApp({ title: 'Good to see you' })
  // The restart below brings a new window, so this one can be reassigned. Locators made from the
  // old window can't be used after that, which is why pills and up take the window each time.
  let { window } = started
  provider.answer('Hello.')
  await say(window, 'Good morning')
  await up(window).getByText('Hello.').waitFor()

  const desk = path.join(app.home, 'Desk')
  mkdirSync(desk)
  writeFileSync(path.join(desk, 'tour.ts'), TOUR)
  writeFileSync(path.join(desk, 'plan.pdf'), pdfOf('We leave on Monday'))
  await openInFiles(window, 'Desk/', 'Desk/tour.ts')
  await up(window).locator('.cm-line').nth(1).click()
  // The first two keys select the whole line, and the third opens the field in which sayHere
  // writes.
  for (const key of ['Home', 'Shift+End', 'Control+Shift+A']) await window.keyboard.press(key)
  await sayHere(window, 'Make it four')

  await up(window).locator('[data-file-system-item="Desk/plan.pdf"]').click()
  const page = up(window).locator('[data-pdf-page-index="0"]')
  await page.locator('img').first().waitFor()
  const { height, width, x, y } = (await page.boundingBox())!
  // A PDF measures from the bottom: the text stands at 700 of 792 points, which is 92 from the
  // top. 86 from the top is a little above that, in the middle of the letters, and the factor
  // turns points into pixels of the page as shown.
  const line = y + (height * 86) / 792
  const button = window.locator('[data-ask-selection] button')
  // The page's text can be selected a moment after its picture appears.
  await vi.waitFor(async () => {
    await window.mouse.move(x + (width * 73) / 612, line)
    await window.mouse.down()
    // The text begins at 72 points, and the drag runs from 73 to 330 of the page's 612, beyond the
    // last word. It moves in steps so that the page sees a drag and not a jump.
    await window.mouse.move(x + (width * 330) / 612, line, { steps: 10 })
    await window.mouse.up()
    // The short timeout ends an attempt at which nothing was selected, so that waitFor soon
    // repeats the whole drag.
    await button.click({ timeout: 500 })
  }, 20_000)
  await sayHere(window, 'Say Tuesday')
  await window.getByRole('button', { name: 'Add 2 comments to new chat' }).click()
  await pills(window)
    .getByRole('button', { name: /^Comment 1 on tour.ts/ })
    .click()
  await sayHere(window, 'Make it five')
  await pills(window).getByText('Make it five').waitFor()

  ;({ window } = await restartShared())
  await pills(window).getByText('Make it five').waitFor()
  await window.getByRole('button', { name: 'Move comments' }).press('Enter')
  await window.getByRole('menuitem', { name: 'Good to see you' }).press('Enter')
  await up(window).getByText('Hello.').waitFor()
  // Waiting for the second one proves that both comments have moved to the other chat before the
  // message is sent.
  await pills(window).nth(1).waitFor()
  provider.answer('Done.')
  await say(window, 'Do these')
  await up(window).getByText('Done.').waitFor()
  await expect.poll(() => pills(window).count()).toBe(0)
  // Takes the latest request that has both the person's words and the note on two marked places,
  // and fails here if there is none.
  const request = provider.requests.findLast(({ text }) => text.includes('Do these') && text.includes('marked 2 places'))!.text
  // The s flag lets the dots run across line breaks, so the pattern checks the order too: file,
  // line, quoted text and then the wish. It also proves that the edited wish was sent, five and
  // not four.
  expect(request).toMatch(
    /tour\.ts`, line 2 .*> const days = 3.*Asked: Make it five.*plan\.pdf`, page 1 .*> We leave on Monday.*Asked: Say Tuesday/s,
  )

  // A sent comment leads back to its place, even after the file has changed.
  writeFileSync(path.join(desk, 'tour.ts'), `// The tour\n${TOUR}`)
  await up(window).locator('[data-slot=sent-asks]').getByRole('button', { name: 'tour.ts · “const days = 3' }).click()
  await window.locator('.cm-line', { hasText: '// The tour' }).waitFor()
  const selected = window.locator('.cm-selectionBackground')
  const days = window.locator('.cm-line', { hasText: 'const days' })
  const topOf = async (place: typeof days) => (await place.boundingBox())?.y ?? 0
  // The selection is drawn as a box of its own, apart from the text, so their tops are compared,
  // and a few pixels of difference are allowed.
  await expect.poll(async () => Math.abs((await topOf(selected)) - (await topOf(days)))).toBeLessThan(8)
})

test('an open file is saved even if its folder is renamed while the person types, and keeps their text on screen if it is deleted', async () => {
  const { app, window } = await sharedApp()
  const { folder, name } = newDesk(app)
  const renamed = `${folder} in spring`
  writeFileSync(path.join(folder, 'letter.txt'), 'Dear all')
  await openInFiles(window, `${name}/`, `${name}/letter.txt`)
  const open = window.getByRole('region', { name: 'Open file' })
  await open.getByText('Dear all').click()
  await window.keyboard.press('End')
  await window.keyboard.type(', ')
  // The rename comes right after the last key, without waiting for a save, and the typing goes on
  // at once. The 57 letters take almost three seconds, so saving has to find the new folder while
  // more is being typed.
  await rename(folder, renamed)
  const words = 'we leave on Friday, whatever the folder is called by then'
  await window.keyboard.type(words, { delay: 50 })
  await expect.poll(() => readFileSync(path.join(renamed, 'letter.txt'), 'utf8')).toBe(`Dear all, ${words}`)

  await rm(renamed, { recursive: true })
  await open.getByText('“letter.txt” isn’t there.').waitFor()
  const saveElsewhere = open.getByRole('button', { name: 'Save elsewhere…' })
  const chosen = path.join(app.home, 'chosen-folder')
  mkdirSync(path.join(app.home, 'bin'), { recursive: true })
  // This script stands in for the system's dialog. It leaves a mark that it was asked and prints
  // the path written in the chosen file. While that file doesn't exist, cat fails and prints
  // nothing, which is how a cancelled dialog looks.
  writeFileSync(path.join(app.home, 'bin/zenity'), `#!/bin/sh\ntouch '${chosen}.asked'\nexec cat '${chosen}'`, { mode: 0o755 })
  const choose = async () => {
    await saveElsewhere.click()
    await expect.poll(() => existsSync(`${chosen}.asked`)).toBe(true)
    // The mark is removed after it has been seen, so that the next call waits for its own dialog
    // and not for an old mark.
    await rm(`${chosen}.asked`)
  }
  // The person cancels.
  await choose()
  const [closed, free] = [newDesk(app).folder, newDesk(app).folder]
  // This folder can be read but not written to, so saving there fails. The text must stay on
  // screen with the offer to save it, so that the person can choose again.
  chmodSync(closed, 0o555)
  onTestFinished(() => chmodSync(closed, 0o755))
  writeFileSync(chosen, closed)
  await choose()
  await window.getByText('Couldn’t save “letter.txt”').waitFor()
  await open.getByText(`Dear all, ${words}`).waitFor()
  // The chosen folder already has a file of that name. It must not be overwritten, so the text is
  // saved as 'letter (2).txt'.
  writeFileSync(path.join(free, 'letter.txt'), 'Another letter')
  writeFileSync(chosen, free)
  await choose()
  await saveElsewhere.waitFor({ state: 'detached' })
  // The old text stays on screen until the new file is drawn.
  await open.getByRole('textbox', { name: 'letter (2).txt' }).getByText(`Dear all, ${words}`).click()
  await window.keyboard.press('End')
  await window.keyboard.type('!')
  // The contents are compared, sorted and without names: the other letter is unchanged, and the
  // last character typed went into the new file, so the editor has moved on to it.
  await expect
    .poll(() =>
      readdirSync(free)
        .map((each) => readFileSync(path.join(free, each), 'utf8'))
        .toSorted(),
    )
    .toEqual(['Another letter', `Dear all, ${words}!`])
})

test('a scanned page is shown with its small print', async () => {
  const { app, window } = await sharedApp()
  const desk = newDesk(app)
  await sharp({ create: { background: 'white', channels: 3, height: 3508, width: 2480 } })
    .tiff({ compression: 'lzw' })
    .toFile(path.join(desk.folder, 'scan.tif'))
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await row(window, `${desk.name}/`).dblclick()
  await row(window, 'scan.tif').dblclick()
  // Looks for the widest image on the page by its own pixels, not by the size at which it is
  // shown. Without images, the result is -Infinity, so polling just goes on.
  const widest = () => window.evaluate(() => Math.max(...Array.from(document.images, ({ naturalWidth }) => naturalWidth)))
  // The width must be that of the scan itself. A smaller preview would give a lower number, and
  // its small print couldn't be read.
  await expect.poll(widest).toBe(2480)
})
