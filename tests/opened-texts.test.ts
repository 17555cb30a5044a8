/*
 * Checks that keys reach the text a person has just opened, and neither the rows beside it nor
 * another file. Apart from the test beside a chat, the tests start with `openDesk`, which writes
 * the files, opens their folder and returns helpers for opening and reading them. They then type
 * and compare the files on the disk, polling because the app saves by itself a little later.
 * Several tests deliberately do not wait for the text to be drawn, and some slow the processor
 * down so that the keys surely come early; adding a wait there would make them pass without
 * checking anything.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { newDesk, restartShared, sharedApp, sharedChatApp } from './app/shared-app.ts'

/**
 * Only looks in the active tab, and compares the end of the path. A name with its folder or a
 * slash in front, such as `/letter.docx`, cannot match a longer file name with the same ending.
 */
const row = (window: Page, name: string) => window.locator(`[data-app-tab-active] [data-file-system-item$="${name}"]`)
/**
 * The class of a ProseMirror editor or that of a CodeMirror editor, so that the same test can run
 * for several kinds of files.
 */
const text = (window: Page) => window.getByRole('region', { name: 'Open file' }).locator('.ProseMirror, .cm-content')

/** Opens Files in a folder with these files. */
async function openDesk(files: Record<string, string>) {
  const { app, window } = await sharedApp()
  const { folder, name: desk } = newDesk(app)
  for (const [name, content] of Object.entries(files)) writeFileSync(path.join(folder, name), content)
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await row(window, `${desk}/`).dblclick()
  // There has to be at least one file, because the first one's row shows that the folder is open.
  await row(window, Object.keys(files)[0]).waitFor()
  return {
    folder,
    // Waits for a text field with the file's name. Tests that type before the text is drawn, or
    // open a file nobody can write in, double-click or click the row themselves.
    open: async (name: string) => {
      await row(window, `${desk}/${name}`).dblclick()
      await window.getByRole('textbox', { name, exact: true }).waitFor()
    },
    onDisk: (name: string) => readFileSync(path.join(folder, name), 'utf8'),
    window,
  }
}

test.each(['md', 'txt', 'js'])(
  'a slip in a .%s file can be undone after another file was open, with what others wrote meanwhile',
  async (kind) => {
    const [one, two] = [`one.${kind}`, `two.${kind}`]
    const chapter = 'It rained.\n\nNobody came.\n\nThe end.\n'
    const { folder, onDisk, open, window } = await openDesk({ [one]: chapter, [two]: 'Another day.\n' })
    await open(one)
    await text(window).click()
    await window.keyboard.press('Control+a')
    await window.keyboard.type('x')
    // The slip has to be on the disk before the other file is opened, because the outside change
    // below is built on what is there.
    await expect.poll(() => onDisk(one).trim()).toBe('x')
    await open(two)
    // The file is now `x`, an empty line and the new paragraph, written while another file is
    // open.
    writeFileSync(path.join(folder, one), `${onDisk(one).trim()}\n\nFrom an agent.\n`)
    await open(one)
    await text(window).getByText('From an agent.').waitFor()
    await text(window).click()
    await window.keyboard.press('Control+z')
    // Undo must bring back the three old paragraphs in place of `x` and keep the new one.
    // Splitting at any number of line breaks ignores how many empty lines there are, and the last,
    // empty item comes from the line break at the end.
    await expect.poll(() => onDisk(one).split(/\n+/)).toEqual(['It rained.', 'Nobody came.', 'The end.', 'From an agent.', ''])
  },
)

test('a text that is opened has the caret at its start, and any other file leaves the keyboard on the rows', async () => {
  // Every line is followed by an empty one, so each is a paragraph of its own in Markdown. The
  // text is much longer than the window, so a caret anywhere but at the start would put `First `
  // in another place.
  const long = Array.from({ length: 300 }, (_, line) => `Line ${line}\n`).join('\n')
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="60" height="30"><rect width="60" height="30" fill="teal"/></svg>'
  const files = { 'a.md': long, 'b.txt': long, 'c.js': '// one\n', 'd.svg': svg, 'e.md': '# One\n\nTwo\n' }
  const { folder, onDisk, window } = await openDesk(files)
  const desk = path.basename(folder)
  await row(window, `${desk}/a.md`).click()
  await window.keyboard.press('Enter')
  await window.keyboard.type('First ')
  await expect.poll(() => onDisk('a.md')).toBe(`First ${long}`)
  await row(window, `${desk}/b.txt`).dblclick()
  await window.keyboard.type('First ')
  await expect.poll(() => onDisk('b.txt')).toBe(`First ${long}`)
  // Right away, before the text is drawn.
  for (const name of ['c.js', 'e.md']) {
    await row(window, `${desk}/${name}`).click()
    // If these keys reached the rows, Delete would remove the file, as it does with the picture
    // below. The list of files after the loop shows that none is gone.
    for (const key of ['Enter', 'Control+a', 'Delete']) await window.keyboard.press(key)
    await window.keyboard.type('New')
    await expect.poll(() => onDisk(name).trim()).toBe('New')
  }
  expect(readdirSync(folder).toSorted()).toEqual(Object.keys(files))
  await row(window, `${desk}/d.svg`).click()
  await window.keyboard.press('Enter')
  await window.getByRole('region', { name: 'Open file' }).getByRole('img').first().waitFor()
  // A picture has no caret, so the keyboard is still on its row and Delete applies to the file.
  await window.keyboard.press('Delete')
  await expect.poll(() => existsSync(path.join(folder, 'd.svg'))).toBe(false)
})

test('what is typed for a document that can only be shown reaches no other file', async () => {
  const { onDisk, open, window } = await openDesk({ 'letter.docx': 'damaged', 'zoo.txt': 'Two\n' })
  await row(window, '/letter.docx').dblclick()
  await window.getByRole('region', { name: 'Open file' }).waitFor()
  // If the rows took these keys, `zoo` and Enter could choose and open zoo.txt, and the next words
  // would be written into it.
  await window.keyboard.type('zoo')
  await window.keyboard.press('Enter')
  await window.keyboard.type('is closed')
  await open('zoo.txt')
  expect(onDisk('zoo.txt')).toBe('Two\n')
})

test('a text takes the keyboard as soon as it is opened, also if it was shown before, unless nobody can write in it', async () => {
  const long = Array.from({ length: 300 }, (_, line) => `Line ${line}\n`).join('\n')
  const message = '---\nto: ann@example.org\nsubject: Hello\n---\n\nDear Ann\n'
  const { folder, onDisk, window } = await openDesk({ 'a.md': long, 'b.txt': long, 'c.md': 'Three\n', 'locked.txt': message })
  chmodSync(path.join(folder, 'locked.txt'), 0o444)
  const desk = path.basename(folder)
  // The label of whatever has the keyboard. An open text is labelled with its file's name, so this
  // tells a text from the rows or the address.
  const holder = () => window.evaluate(() => document.activeElement?.getAttribute('aria-label'))
  const top = () => text(window).evaluate((element) => element.closest('[data-file-scroller]')?.scrollTop)
  await row(window, `${desk}/c.md`).dblclick()
  await expect.poll(holder).toBe('c.md')
  for (const name of ['a.md', 'b.txt']) {
    await row(window, `${desk}/${name}`).click()
    await window.getByRole('textbox', { name, exact: true }).waitFor()
    // One click shows the text but leaves the keyboard on the row, where Space scrolls the text.
    // Enter then has to do two things: move the keyboard into the text and bring its start back
    // into view.
    await window.keyboard.press('Space')
    await expect.poll(top).toBeGreaterThan(100)
    await window.keyboard.press('Enter')
    await expect.poll(holder).toBe(name)
    await expect.poll(top).toBeLessThan(50)
    await window.keyboard.press('Shift+End')
    await window.keyboard.type('Once')
    await expect.poll(() => onDisk(name)).toBe(long.replace('Line 0', 'Once'))
  }
  await row(window, `${desk}/locked.txt`).dblclick()
  await window.getByRole('region', { name: 'Open file' }).getByText('Dear Ann').waitFor()
  // The keyboard must be on a row or on the element directly around the listing, since a file
  // without write permission takes no text.
  await expect
    .poll(() => window.evaluate(() => document.activeElement?.matches('[role=row], :has(> [data-file-system-listing])')))
    .toBe(true)

  // Both files were open before, so this covers opening a text again, this time by its path in the
  // search.
  for (const name of ['c.md', 'b.txt']) {
    await window.keyboard.press('Control+k')
    await window.keyboard.type(path.join(folder, name))
    await window.keyboard.press('Enter')
    await expect.poll(holder).toBe(name)
    await window.keyboard.press('Control+a')
    await window.keyboard.press('Delete')
    await expect.poll(() => onDisk(name)).toBe('')
  }
})

test('at the next start, and on the way back to a document, keys reach it and never the files beside it', async () => {
  const { folder, onDisk, open } = await openDesk({ 'list.csv': 'One\n', 'plan.md': 'One\n', 'zoo.txt': 'One\n' })
  await open('plan.md')
  // The window from `openDesk` belongs to the run before, so only the new one is used from here
  // on.
  const { window } = await restartShared()
  const holder = () => window.evaluate(() => document.activeElement?.getAttribute('aria-label'))
  const clear = async () => {
    for (const key of ['Control+a', 'Delete']) await window.keyboard.press(key)
  }
  await row(window, 'plan.md').waitFor()
  // Sent as soon as the rows are there, perhaps before the document has the keyboard. The keys may
  // get lost, but they must not delete a file. They are repeated once the document surely has the
  // keyboard.
  await clear()
  await expect.poll(holder).toBe('plan.md')
  await clear()
  await window.keyboard.type('New')
  await expect.poll(() => onDisk('plan.md').trim()).toBe('New')
  await window.keyboard.press('Alt+ArrowLeft')
  // Without this wait, the way forward could be pressed before the document is gone, and the check
  // after it would pass on the old one.
  await text(window).waitFor({ state: 'detached' })
  await window.keyboard.press('Alt+ArrowRight')
  await expect.poll(holder).toBe('plan.md')
  // A table is opened to be written in as well.
  await row(window, 'list.csv').dblclick()
  await expect.poll(holder).toBe('Table')
  // One last count, as any Delete that reached the rows would have left fewer files.
  expect(readdirSync(folder)).toHaveLength(3)
})

test.each(['md', 'txt', 'js'])('after a look at the address, the person writes on in a .%s file', async (kind) => {
  const name = `a.${kind}`
  const { onDisk, open, window } = await openDesk({ [name]: 'The boat\n' })
  await open(name)
  const holder = () => window.evaluate(() => document.activeElement?.getAttribute('aria-label'))
  await expect.poll(holder).toBe(name)
  // Puts the caret after `boat`. The address takes the keyboard and Escape gives it back, and `
  // here` must follow ` is` without another click.
  await window.keyboard.press('End')
  await window.keyboard.type(' is')
  await window.keyboard.press('Control+l')
  await expect.poll(holder).toBe('Address')
  await window.keyboard.press('Escape')
  await expect.poll(holder).toBe(name)
  await window.keyboard.type(' here')
  await expect.poll(() => onDisk(name)).toBe('The boat is here\n')
})

test('Escape in the address above a document beside a chat leads back to the document, not to the message', async () => {
  const { provider, window } = await sharedChatApp({ title: 'Our songs' })
  // The command creates the file that the answer then links to, so that the click on the link has
  // something to open beside the chat.
  const input = { activity: 'Writing', explanation: 'Writing', command: `echo 'Morning' > songs.md` }
  provider.answer({ parts: [{ tool: 'bash', input }] }, 'See [the songs](songs.md).')
  await say(window, 'Write down a song')
  await window.getByRole('region', { name: 'Messages' }).getByText('the songs', { exact: true }).click()
  const words = window.getByRole('complementary', { name: 'Tabs beside the chat' }).getByRole('textbox', { name: 'songs.md' })
  await words.getByText('Morning').click()
  await window.keyboard.press('End')
  // Escape follows without a wait for the address. The chat's message field is in the same window,
  // so it could take the keyboard by mistake.
  for (const key of ['Control+l', 'Escape']) await window.keyboard.press(key)
  await expect.poll(() => window.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toBe('songs.md')
  await window.keyboard.type(' has broken')
  await words.getByText('Morning has broken').waitFor()
})

test.each(['md', 'js'])('where the person clicks and how they move before a .%s file is drawn counts in it', async (kind) => {
  const [one, two, three] = ['one', 'two', 'three'].map((name) => `${name}.${kind}`)
  const chapter = 'The boat was old.\n\nNobody knew how old.\n\nIt sank.\n'
  const { folder, onDisk, open, window } = await openDesk({ [one]: chapter, [two]: chapter, [three]: chapter })
  await open(one)
  // All three files have the same text, so the place measured in the first one is also right in
  // the second, before that is drawn.
  const { height, width, x, y } = (await text(window).getByText('Nobody knew how old.').boundingBox())!
  const session = await window.context().newCDPSession(window)
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  await row(window, `${path.basename(folder)}/${two}`).click()
  // At most 60 pixels from the left, because the element can be much wider than its words.
  await window.mouse.click(x + Math.min(width, 120) / 2, y + height / 2)
  await window.keyboard.press('End')
  await window.keyboard.type(' Not even Ann.')
  // The caret has to go to the clicked line and End to that line's end, so the words follow `how
  // old.` and not the start or end of the file.
  await expect.poll(() => onDisk(two)).toBe(chapter.replace('how old.', 'how old. Not even Ann.'))
  await row(window, `${path.basename(folder)}/${three}`).dblclick()
  await window.keyboard.press('Control+End')
  await window.keyboard.type(' The end.')
  // Allows line breaks before the added words, since the file ends with one and the caret may be
  // on the line after it.
  await expect.poll(() => onDisk(three).trimEnd()).toMatch(/It sank\.\s* The end\.$/)
  await session.detach()
})

// In the table, the arrow goes down to Clara and Tab to her town, where `Thun` replaces `Chur`.
// The next Tab leaves the last cell, so `Dora` begins a new row with an empty town.
test.each([
  ['tour.md', 'We sing.\n', ['Control+End', 'Enter', 'In May', 'Home', 'Now: '], 'We sing.\n\nNow: In May\n'],
  ['tour.js', 'sing()\n', ['Control+End', 'rest()', 'Home', '// '], 'sing()\n// rest()'],
  [
    'choir.csv',
    'Name,Town\nAnna,Bern\nClara,Chur\n',
    ['ArrowDown', 'Tab', 'Thun', 'Tab', 'Dora', 'Enter'],
    'Name,Town\nAnna,Bern\nClara,Thun\nDora,\n',
  ],
])('whoever opens %s by its name writes and moves there at once, in order', async (name, before, keys, after) => {
  const { folder, onDisk, window } = await openDesk({ [name]: before })
  const session = await window.context().newCDPSession(window)
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  await window.keyboard.press('Control+k')
  await window.keyboard.type(path.join(folder, name))
  await window.keyboard.press('Enter')
  // Only the search has to be closed. The text may not be drawn yet, and the keys are sent
  // regardless.
  await window.getByRole('listbox', { name: 'Suggestions' }).waitFor({ state: 'detached' })
  // The list mixes keys and words. Items that begin with the name of a key are pressed and all
  // others are typed, so no words in the table above may begin like that.
  for (const key of keys) await (/^(?:Control|Enter|Home|Tab|Arrow)/.test(key) ? window.keyboard.press(key) : window.keyboard.type(key))
  await expect.poll(() => onDisk(name)).toBe(after)
  await session.detach()
})

test('whoever searches again while a text is still opening has the next name in the search, not in the text', async () => {
  const { folder, onDisk, window } = await openDesk({ 'one.md': 'One\n', 'two.md': 'Two\n' })
  const session = await window.context().newCDPSession(window)
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  // The second round starts when the search is closed, without waiting for one.md. Its text must
  // not take the keyboard from the search that is open by then.
  for (const name of ['one.md', 'two.md']) {
    await window.keyboard.press('Control+k')
    await window.keyboard.type(path.join(folder, name))
    await window.keyboard.press('Enter')
    await window.getByRole('listbox', { name: 'Suggestions' }).waitFor({ state: 'detached' })
  }
  await window.getByRole('textbox', { name: 'two.md', exact: true }).waitFor()
  await window.keyboard.type('New ')
  await expect.poll(() => onDisk('two.md')).toBe('New Two\n')
  // Had the text of one.md taken the keyboard late, part of the second path would be in it.
  expect(onDisk('one.md')).toBe('One\n')
  await session.detach()
})

test('an empty line between two paragraphs of a Markdown text is still there when it is opened again', async () => {
  const { onDisk, open, window } = await openDesk({ 'scenes.md': 'It rained.\n', 'other.md': 'x\n' })
  await open('scenes.md')
  await text(window).click()
  await window.keyboard.press('Control+End')
  // The first Enter starts a paragraph, and the second one leaves it empty and starts the next.
  await window.keyboard.press('Enter')
  await window.keyboard.press('Enter')
  await window.keyboard.type('The next day')
  await expect.poll(() => onDisk('scenes.md')).toContain('The next day')
  await open('other.md')
  await open('scenes.md')
  await expect.poll(() => text(window).locator('> p').allTextContents()).toEqual(['It rained.', '', 'The next day'])
  // Markdown treats several empty lines like one, so the empty paragraph is saved as a line break
  // element. This is what lets it come back when the file is read again.
  expect(onDisk('scenes.md')).toBe('It rained.\n\n<br />\n\nThe next day\n')
})
