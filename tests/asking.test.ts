import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { draftFilesIn } from '../main/draft-files/draft-folders.ts'
import { wordFile, wordParagraph } from '../src/client/features/documents/viewers/office-file.fixture.ts'
import { say, tabsOf } from './app/chat-app.ts'
import { newDesk, restartShared, sharedChatApp } from './app/shared-app.ts'

/**
 * A locator is looked up anew at each use, so this follows whichever tab is active at that moment,
 * also after a switch.
 */
const up = (window: Page) => window.locator('[data-app-tab-active]')
const small = (window: Page) => window.locator('[data-compose-window]')
/**
 * Takes what follows the first comma of a data URL and decodes it as base64: `data:x;base64,QUI=`
 * gives the two bytes of `AB`.
 */
const bytesOf = (url: string) => Buffer.from(url.slice(url.indexOf(',') + 1), 'base64')
/**
 * Names the focused element by its label, and falls back to its text only if it has no label at
 * all. An empty label counts as a label and gives an empty string.
 */
const focused = (window: Page) =>
  window.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent ?? '')

test('a question floats above the file or page that it is about, and disappears with its window if nothing is added', async () => {
  const site = await serveSite((_request, response) => response.end('<title>De Wilg</title><h1>Rooms for groups</h1>'))
  onTestFinished(() => void site.stop())
  const { app, provider, window } = await sharedChatApp()
  const desk = path.join(app.home, 'Letters')
  mkdirSync(desk, { recursive: true })
  const lines = ['Dear Mr Peeters,', 'The boiler has been out for nine days.', 'Please send somebody this week.']
  writeFileSync(path.join(desk, 'letter.docx'), bytesOf(await wordFile(lines.map(wordParagraph).join(''))))
  writeFileSync(path.join(desk, 'plan.md'), '# The plan\n\nWe leave on Monday.\n\nWe are back on Friday.\n')
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  // The folder has to be opened first, as the second item is looked for in the list that this
  // shows.
  for (const item of ['Letters/', 'Letters/letter.docx']) await up(window).locator(`[data-file-system-item="${item}"]`).dblclick()
  await up(window).getByText('The boiler has been out').first().waitFor()

  // Used for the Word file as well as for the page in `askAboutPage`, since it means the button in
  // the tab that is active when it is pressed.
  const ask = up(window).getByRole('button', { name: 'Ask', exact: true })
  const askAboutPage = async () => {
    await window.getByRole('button', { name: 'Browser', exact: true }).click()
    await up(window).getByLabel('Address', { exact: true }).fill(`${site.address}/rooms`)
    await window.keyboard.press('Enter')
    await ask.click()
  }
  // A second press must not open a second window. The wait for the file's button comes before the
  // count, because `count()` reports what is there at once.
  for (let press = 0; press < 2; press++) await ask.click()
  await small(window).getByRole('button', { name: 'Remove letter.docx' }).waitFor()
  expect(await small(window).count()).toBe(1)
  await small(window).getByRole('button', { name: 'Close' }).click()
  // The window has to be gone before the toast is looked for. Nothing was added, so no draft is
  // kept and none is offered; further down, the same button after typing does bring a toast.
  await expect.poll(() => small(window).count()).toBe(0)
  expect(await window.locator('[data-sonner-toast]').count()).toBe(0)

  // Select text in the Word file with the mouse.
  const line = up(window).getByText('The boiler has been out').first()
  const { height, width, x, y } = (await line.boundingBox())!
  await window.mouse.move(x + 1, y + height / 2)
  await window.mouse.down()
  await window.mouse.move(x + Math.min(width, 200), y + height / 2, { steps: 8 })
  await window.mouse.up()
  await window.locator('[data-ask-selection] button').click()
  await window.getByRole('textbox', { name: 'What should be done here' }).fill('Say ten days')
  // Reads the words out of the CSS highlight, which adds no elements to the page. Each range turns
  // into its text, and a highlight that isn't registered gives an empty string.
  const marked = () => window.evaluate(() => Array.from(CSS.highlights.get('asked-words') ?? [], String).join())
  expect(await marked()).toContain('boiler')
  await window.keyboard.press('Enter')
  await window.getByRole('button', { name: 'Add 1 comment to new chat' }).waitFor()
  expect(await marked()).toBe('')

  // The same in Markdown, with the keyboard.
  await up(window).locator('[data-file-system-item="Letters/plan.md"]').click()
  // The click only puts the caret in the line. Home and Shift+End then select all of it without
  // measuring, which is why the mark can be compared with the whole sentence.
  await up(window).getByText('We leave on Monday.').click()
  for (const key of ['Home', 'Shift+End', 'ControlOrMeta+Shift+A']) await window.keyboard.press(key)
  await window.getByRole('textbox', { name: 'What should be done here' }).fill('Make it Sunday')
  expect(await up(window).locator('.md-ask-mark').allTextContents()).toEqual(['We leave on Monday.'])
  await window.keyboard.press('Enter')
  const add = window.getByRole('button', { name: 'Add 2 comments to new chat' })
  await add.waitFor()
  // The caret is behind the commented words.
  await window.keyboard.type(' Early!')
  // Saving follows the typing after a while, so the file is polled. The sentence is still there in
  // front of the new word, which shows that the typing didn't replace a selection.
  await expect.poll(() => readFileSync(path.join(desk, 'plan.md'), 'utf8')).toContain('We leave on Monday. Early!')
  await add.press('Enter')
  // The next Enter goes to whatever has the focus, so the test waits until that is the message
  // field of the small window.
  await expect.poll(() => small(window).locator('[data-keyboard-home="1"]:focus-within').count()).toBe(1)
  provider.answer('Both are done.')
  // Nothing is typed before this: comments are enough for a message, unlike a page alone.
  await window.keyboard.press('Enter')
  await small(window).getByText('Both are done.').waitFor()
  for (const asked of ['Say ten days', 'Make it Sunday']) await small(window).getByText(asked).waitFor()
  await small(window).getByRole('button', { name: 'Close' }).click()

  // A page alone can't be sent.
  await askAboutPage()
  await small(window).getByRole('button', { name: 'Leave De Wilg out' }).waitFor()
  const send = small(window).getByRole('button', { name: 'Send' })
  expect(await send.getAttribute('aria-disabled')).toBe('true')
  await window.keyboard.type('How many beds?')
  // The attribute stays on the button and changes its value, hence the comparison with the text
  // `false` instead of a check that it is gone.
  await expect.poll(() => send.getAttribute('aria-disabled')).toBe('false')

  // With added text, the draft is kept.
  const drafts = window.getByRole('list', { name: 'Drafts' }).getByRole('listitem')
  await small(window).getByRole('button', { name: 'Close' }).click()
  await window.locator('[data-sonner-toast]').getByRole('button', { name: 'View' }).click()
  provider.answer('Five.')
  await drafts.getByText('How many beds?').click()
  await up(window).getByRole('button', { name: 'Leave De Wilg out' }).waitFor()
  // Opening the draft must also put the keyboard in its field. The question is already there, so
  // the next step adds no words and just sends it.
  await expect.poll(() => up(window).locator('[data-keyboard-home="1"]:focus-within').count()).toBe(1)
  await say(window, '')
  await up(window).getByText('Five.').waitFor()

  // In a tab, the draft is deleted when the tab is closed.
  const onDisk = () => draftFilesIn(app.workspaceFolder).length
  // The draft that was sent must be gone from the disk first, so that the one counted below can
  // only be the new one.
  await expect.poll(onDisk).toBe(0)
  await askAboutPage()
  await small(window).getByRole('button', { name: 'Bring back' }).click()
  await up(window).getByRole('button', { name: 'Leave De Wilg out' }).waitFor()
  // Without this wait, the final check for zero could pass before the draft had been written at
  // all.
  await expect.poll(onDisk).toBe(1)
  await window.keyboard.press('ControlOrMeta+w')
  await expect.poll(onDisk).toBe(0)
})

test('comments name the places where their text is when they are sent, also in files that were closed and changed', async () => {
  const { app, provider, window } = await sharedChatApp()
  const desk = newDesk(app)
  const write = (name: string, text: string) => writeFileSync(path.join(desk.folder, name), text)
  const entries = '[a]\nenabled: no\n\n[b]\nenabled: no\n'
  write('conf.ini', entries)
  write('list.csv', 'id,name\n1,ann\n2,bob\n')
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  // An empty name gives the path of the folder itself, with its slash at the end, so one helper
  // opens both the folder and its files.
  const item = (name: string) => up(window).locator(`[data-file-system-item="${desk.name}/${name}"]`)
  for (const name of ['', 'conf.ini']) await item(name).dblclick()
  const comment = async (words: string) => {
    await window.keyboard.press('Control+Shift+A')
    await window.getByRole('textbox', { name: 'What should be done here' }).fill(words)
    await window.keyboard.press('Enter')
  }
  // The number counts within a file, so the first comment on either file is comment 1.
  const pill = (name: string) => window.getByRole('button', { name: new RegExp(`^Comment 1 on ${name}`) })
  await up(window).locator('.cm-line', { hasText: 'enabled: no' }).nth(1).click()
  for (const key of ['Home', 'Shift+End']) await window.keyboard.press(key)
  await comment('Set this to yes')
  write('conf.ini', `[new]\nenabled: no\n\n${entries}`)
  await expect.poll(() => pill('conf.ini').getAttribute('aria-label')).toContain('line 8')

  await item('list.csv').dblclick()
  await up(window).getByRole('gridcell', { name: 'bob' }).click()
  await comment('Who is this?')
  write('list.csv', 'id,name\n1,ann\n')
  // With its row deleted, the comment remains and says that its text is missing. It finds its
  // place again once the row is back.
  await expect.poll(() => pill('list.csv').getAttribute('aria-label')).toContain('no longer in the file')
  write('list.csv', 'id,name\n0,zed\n1,ann\n2,bob\n')
  await expect.poll(() => pill('list.csv').getAttribute('aria-label')).toContain('row 3 · name · line 4')

  // Three more lines move the entry from 8 to 11. The test doesn't wait for the label to follow,
  // so the message itself has to have the place right when it is sent.
  write('conf.ini', `[more]\nenabled: no\n\n[new]\nenabled: no\n\n${entries}`)
  provider.answer('Both are done.')
  // The first letters come before the code of the small window, and the others while it opens.
  await window.getByRole('button', { name: 'Add 2 comments to new chat' }).evaluate((button: HTMLElement) => {
    button.click()
    for (const key of 'Today') button.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, key }))
  })
  await window.keyboard.type(', please')
  // An exact comparison also catches letters that are lost, doubled or out of order where the
  // collected ones meet those typed normally.
  await expect.poll(() => small(window).locator('[data-keyboard-home="1"]').textContent()).toBe('Today, please')
  await window.keyboard.press('Enter')
  await small(window).getByText('Both are done.').waitFor()
  const { text } = await provider.request(0)
  // The lookahead stops each match before the space and bracket that follow the place, so only the
  // name and the place are compared. The list also fixes their order and that there are just two.
  expect(text.match(/`(conf\.ini|list\.csv)`, [^(]+(?= \()/g)).toEqual(['`conf.ini`, line 11', '`list.csv`, row 3 · name · line 4'])
  await small(window).getByRole('button', { name: 'Close' }).click()
})

test('after a comment on a table, the person types on in its cell', async () => {
  const { app, window } = await sharedChatApp()
  const desk = newDesk(app)
  const table = path.join(desk.folder, 'guests.csv')
  writeFileSync(table, 'id,name\n1,ann\n2,bob\n')
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  for (const name of ['', 'guests.csv']) await up(window).locator(`[data-file-system-item="${desk.name}/${name}"]`).dblclick()
  await up(window).getByRole('gridcell', { name: 'ann' }).click()
  await window.keyboard.press('Control+Shift+A')
  await window.getByRole('textbox', { name: 'What should be done here' }).fill('Does she come?')
  await window.keyboard.press('Enter')
  // The comment has to be added before typing goes on, or the letters could end up in its field.
  await window.getByRole('button', { name: 'Add 1 comment to new chat' }).waitFor()
  await window.keyboard.type('eve')
  await window.keyboard.press('Enter')
  // Comparing the whole file shows that `eve` replaced `ann` and that no other cell changed.
  await expect.poll(() => readFileSync(table, 'utf8')).toBe('id,name\n1,eve\n2,bob\n')
  // The next test looks for a button that counts one comment, so this one must not stay behind in
  // the shared app.
  await up(window).getByRole('button', { name: 'Remove comment 1 on guests.csv' }).click()
})

test('a comment that is being typed waits beside its file, also after a restart, until it is added or dismissed', async () => {
  const shared = await sharedChatApp()
  const { app, provider } = shared
  let { window } = shared
  const desk = newDesk(app)
  writeFileSync(path.join(desk.folder, 'trip.md'), `We leave on Monday.\n${'\nMore.\n'.repeat(8)}\nWe are back on Friday.\n`)
  writeFileSync(path.join(desk.folder, 'zoo.md'), 'Another file.\n')
  // These helpers are functions that read `window` when they are called, so after the restart they
  // look in the new window.
  const item = (name: string) => up(window).locator(`[data-file-system-item="${desk.name}/${name}"]`)
  const field = () => window.getByRole('textbox', { name: 'What should be done here' })
  const left = (words: string) => up(window).getByRole('button', { name: 'Unfinished' }).filter({ hasText: words })
  // Typing adds to what the field already holds, whereas `fill` would replace it. With no words,
  // it just opens the field at that line and leaves its content as it is.
  const begin = async (line: string, words: string) => {
    await up(window).getByText(line).click()
    for (const key of ['Home', 'Shift+End', 'ControlOrMeta+Shift+A']) await window.keyboard.press(key)
    await field().pressSequentially(words)
  }
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  for (const name of ['', 'trip.md']) await item(name).dblclick()
  await begin('We leave on Monday.', 'Make it Sun')
  // Commenting elsewhere in the file, then looking at another one.
  await begin('We are back on Friday.', 'On Satur')
  // Beginning a second comment puts the first aside without adding or losing it.
  await left('Make it Sun').waitFor()
  await item('zoo.md').click()
  await up(window).getByText('Another file.').waitFor()
  await item('trip.md').click()
  await left('On Satur').waitFor()

  await left('Make it Sun').click()
  await expect.poll(() => focused(window)).toBe('What should be done here')
  // The caret is behind the old words when the field opens again, so `Make it Sun` becomes `Make
  // it Sunday`.
  await window.keyboard.type('day')
  await window.keyboard.press('Enter')
  await left('Make it Sun').waitFor({ state: 'detached' })
  provider.answer('Done.')
  // The button counts one: the unfinished comment on Friday isn't included, and the request below
  // must not contain its words either.
  await window.getByRole('button', { name: 'Add 1 comment to new chat' }).click()
  await window.keyboard.type('Please')
  await expect.poll(() => small(window).locator('[data-keyboard-home="1"]').textContent()).toBe('Please')
  await window.keyboard.press('Enter')
  await small(window).getByText('Done.').waitFor()
  const { text } = await provider.request(0)
  expect([text.includes('Make it Sunday'), text.includes('On Satur')]).toEqual([true, false])
  await small(window).getByRole('button', { name: 'Close' }).click()

  // The same place has the words again, until the person dismisses them.
  const next = await restartShared()
  window = next.window
  await left('On Satur').waitFor()
  // Selecting the same line again opens the comment that waits there instead of an empty one,
  // which the typed `day` then completes.
  await begin('We are back on Friday.', '')
  await expect.poll(() => focused(window)).toBe('What should be done here')
  await window.keyboard.type('day')
  expect(await field().inputValue()).toBe('On Saturday')
  // Escape closes the field but keeps the words beside the file. Only Cancel in the dialog
  // discards them.
  await window.keyboard.press('Escape')
  await field().waitFor({ state: 'detached' })
  await left('On Satur').click()
  await window
    .getByRole('dialog', { name: /^Comment on/ })
    .getByRole('button', { name: 'Cancel' })
    .click()
  await field().waitFor({ state: 'detached' })
  expect(await left('On Satur').count()).toBe(0)
})

test('a chat begun with “Ask” makes way for what is opened next, and neither takes letters from a document nor the focus at a start', async () => {
  const { app, provider, window } = await sharedChatApp()
  const desk = newDesk(app)
  for (const name of ['letter', 'plan']) writeFileSync(path.join(desk.folder, `${name}.md`), `The ${name}.\n`)
  writeFileSync(path.join(desk.folder, 'list.csv'), 'id,name\n1,ann\n2,bob\n')
  const textOf = (name: string) => readFileSync(path.join(desk.folder, name), 'utf8')
  const item = (name: string) => up(window).locator(`[data-file-system-item="${desk.name}/${name}"]`)
  const reply = small(window).getByRole('textbox', { name: 'Reply' })
  const close = window.getByRole('button', { name: 'Close chat' })
  // Finds the bar by its neighbour: the button that has the close button directly after it.
  const bar = window.locator('button', { has: window.locator(':scope + button[aria-label="Close chat"]') })
  // Asks from the active tab and returns once the reply is there and the field has changed from a
  // new chat's to one for replies. `more` is kept apart from `answer` because its Markdown is
  // shown as a link, so its raw text would never be found.
  const askAbout = async (words: string, answer: string, more = '') => {
    await up(window).getByRole('button', { name: 'Ask', exact: true }).click()
    await small(window).getByRole('textbox', { name: 'New chat' }).waitFor()
    provider.answer(answer + more)
    await say(window, words)
    await small(window).getByText(answer).waitFor()
    await expect.poll(() => focused(window)).toBe('Reply')
  }
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  for (const name of ['', 'letter.md']) await item(name).dblclick()
  await up(window).getByText('The letter.').waitFor()
  // The page renames itself at any key, so the title of its tab tells whether a key press has
  // reached it.
  const site = await serveSite((_request, response) =>
    response.end(`<title>Letters</title><body onkeydown="document.title = 'Further down'"><h1>How to write one</h1>`),
  )
  onTestFinished(() => void site.stop())
  await askAbout('Is it good?', 'It is.', ` So says [a guide](${site.address}/letters).`)
  // Whoever follows its link reads on in it.
  await small(window).getByText('a guide').click()
  await expect.poll(() => tabsOf(window).first().textContent()).toContain('Letters')
  expect(await small(window).getByText('It is.').count()).toBe(1)
  // The keys are for the page.
  const afterKey = () => window.keyboard.press('PageDown').then(() => tabsOf(window).first().textContent())
  // Each try presses the key again, as one pressed before the page has the focus would have no
  // effect.
  await expect.poll(afterKey).toContain('Further down')
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  // Opening Files puts the chat down into its bar. Once the bar is there, the small window must be
  // gone.
  await close.waitFor()
  expect(await small(window).count()).toBe(0)
  await item('list.csv').click()

  // The keyboard stays in the table while the next chat is put down by hand, and only the latest has a bar.
  await askAbout('Who is first?', 'Ann is.')
  await small(window).getByRole('button', { name: 'Put down' }).click()
  await up(window).getByRole('gridcell', { name: 'bob' }).click()
  await say(window, 'Bea')
  await expect.poll(() => textOf('list.csv')).toContain('2,Bea')
  // The bar doesn't cover what stands at the foot of the file.
  await up(window).getByText('Saved', { exact: true }).click({ trial: true })
  // Two chats have been begun by now, but the bar of the first has made way for that of the
  // second.
  expect(await close.count()).toBe(1)

  // Opened again, it stays.
  await bar.click()
  await small(window).getByText('Ann is.').waitFor()
  await expect.poll(() => focused(window)).toBe('Reply')
  await item('plan.md').click()
  await up(window).getByText('The plan.').click()
  await window.keyboard.press('End')
  await window.keyboard.type(' And a garden')
  await expect.poll(() => textOf('plan.md')).toContain('The plan. And a garden')
  // The letters were typed while the chat was open above the file, so an empty reply shows that
  // none went astray.
  expect(await reply.textContent()).toBe('')

  const { window: next } = await restartShared()
  await small(next).getByRole('textbox', { name: 'Reply' }).waitFor()
  await up(next).getByText('And a garden').waitFor()
  // After the start, the focus has to be somewhere within the active tab. If it were on the body
  // or in the small window, `closest` would find nothing and the poll would go on.
  await expect.poll(() => next.evaluate(() => document.activeElement?.closest('[data-app-tab-active]') !== null)).toBe(true)
})
