import { globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { say } from './app/chat-app.ts'
import type { App } from './app/run-app.ts'
import { newDesk, restartShared, sharedApp, sharedChatApp } from './app/shared-app.ts'
import { startApp } from './app/start-app.ts'

const box = (window: Page, name: 'New chat' | 'Reply') => window.getByRole('textbox', { name })
const transcript = (window: Page) => window.locator('[data-app-tab-active] [data-slot=message-scroller-content]')
const attached = (window: Page) => window.locator('[data-slot=composer-attachments] > *').allTextContents()
const paste = (window: Page, name: 'New chat' | 'Reply', pasted: { text?: string; picture?: string }) =>
  box(window, name).evaluate((field, { picture, text }) => {
    const clipboardData = new DataTransfer()
    if (text !== undefined) clipboardData.setData('text/plain', text)
    if (picture !== undefined) clipboardData.items.add(new File([picture], 'image.png', { type: 'image/png' }))
    field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  }, pasted)

/** Returns a function that lists the new files in the workspace's own folder. */
function newFiles({ workspaceFolder }: App, pattern: string) {
  const all = () => globSync(path.join(workspaceFolder, '.tesselwick', pattern))
  const before = new Set(all())
  return () => all().filter((file) => !before.has(file))
}

const LONG = 'A line of a long list\n'.repeat(500)

test('text pasted as a file is kept with the message, through a restart and after leaving the chat, and is sent once', async () => {
  const { app, provider, window } = await sharedChatApp()
  const drafts = newFiles(app, 'drafts/*')
  const kept = newFiles(app, '{chats,drafts}/**/*.{txt,png}')
  await paste(window, 'New chat', { text: LONG })
  await paste(window, 'New chat', { picture: 'not wanted' })
  await expect.poll(() => attached(window)).toEqual(['pasted-text-501-lines.txt', 'image.png'])
  await box(window, 'New chat').click()
  await window.keyboard.type('What is in here?')

  // Files that another device adds to the draft's folder are sent with the message, so they must be shown.
  const [draft] = drafts()
  writeFileSync(path.join(draft, 'from a phone.txt'), 'x')
  await expect.poll(() => attached(window)).toEqual(['pasted-text-501-lines.txt', 'image.png', 'from a phone.txt'])
  rmSync(path.join(draft, 'from a phone.txt'))
  await expect.poll(() => attached(window)).toEqual(['pasted-text-501-lines.txt', 'image.png'])

  const next = (await restartShared()).window
  await expect.poll(async () => (await attached(next)).toSorted()).toEqual(['image.png', 'pasted-text-501-lines.txt'])
  await next.getByRole('button', { name: 'Remove image.png' }).click()
  provider.answer('Five hundred lines.')
  await box(next, 'New chat').press('Enter')
  await transcript(next).getByText('Five hundred lines.').waitFor()
  await expect.poll(() => kept().map((file) => path.basename(file))).toEqual(['pasted-text-501-lines.txt'])
  expect(readFileSync(kept()[0], 'utf8')).toBe(LONG)

  await paste(next, 'Reply', { picture: 'wanted' })
  await expect.poll(() => attached(next)).toEqual(['image.png'])
  await next.getByRole('button', { name: 'New', exact: true }).click()
  await box(next, 'New chat').waitFor()
  await next.getByRole('complementary', { name: 'Inbox' }).getByRole('button', { name: 'Spring tour' }).click()
  await expect.poll(() => attached(next)).toEqual(['image.png'])
  provider.answer('A picture.')
  await box(next, 'Reply').click()
  await say(next, 'And here?')
  await transcript(next).getByText('A picture.').waitFor()
  await expect.poll(() => attached(next)).toEqual([])

  // A pasted path with spaces stays complete, whatever is typed after it.
  const songs = path.join(app.workspaceFolder, 'Songs of the tour.txt')
  writeFileSync(songs, 'x')
  await paste(next, 'Reply', { text: songs })
  await expect.poll(() => box(next, 'Reply').textContent()).toBe(`"${songs}"`)
})

test('a new tab’s box keeps its undo history once its text is a draft, and what is typed while its chat opens appears in the reply box', async () => {
  const { app, provider, window } = await sharedChatApp()
  const drafts = newFiles(app, 'drafts/*')
  await window.keyboard.press('Control+t')
  await expect.poll(() => window.locator('[data-app-tab-active][data-tab-screen] [role=textbox]:focus').count()).toBe(1)
  await expect.poll(() => window.getByRole('tab').count()).toBe(2)
  await window.keyboard.type('Nothing')
  await expect.poll(() => drafts().length).toBe(1)
  await window.keyboard.press('Control+z')
  provider.answer('Hello.')
  await say(window, 'Hello')
  await window.keyboard.type('and who are you?', { delay: 20 })
  await expect.poll(() => box(window, 'Reply').textContent()).toBe('and who are you?')
  expect(await transcript(window).getByText('Nothing').count()).toBe(0)

  // A click before the chat appears doesn't lose it either.
  await window.keyboard.press('Control+t')
  await box(window, 'New chat').waitFor()
  provider.answer('Hello again.')
  await say(window, 'Hello again')
  await window.keyboard.type('one more thing', { delay: 20 })
  await window.mouse.click(900, 700)
  await expect.poll(() => box(window, 'Reply').textContent()).toBe('one more thing')
})

test('text typed just before the app ends is there at the next start', async () => {
  const { window } = await sharedChatApp()
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await window.keyboard.type('Half a thought')
  const { window: next } = await restartShared()
  await expect.poll(() => next.getByRole('textbox', { name: 'New chat' }).innerText()).toBe('Half a thought')
})

test('a project’s instructions are kept if the app ends while they are being typed, or conflict with somebody else’s', async () => {
  const { app, window } = await sharedApp()
  const file = (project: string) => path.join(app.workspaceFolder, 'Projects', project, 'AGENTS.md')
  const instructions = (of: Page) => of.getByRole('textbox', { name: 'Instructions' })
  const openDetails = async (of: Page, project: string) => {
    await of.getByRole('button', { name: `Actions for ${project}` }).press('Enter')
    await of.getByRole('menuitem', { name: 'View project details' }).click()
    await instructions(of).click()
  }
  for (const project of ['Choir tour', 'Garden']) mkdirSync(path.dirname(file(project)), { recursive: true })
  await openDetails(window, 'Garden')
  await window.keyboard.type('Water at night')
  writeFileSync(file('Garden'), 'Water in the morning\n')
  await window.getByText('These were changed elsewhere while you wrote.').waitFor()
  await window.keyboard.press('Escape')
  await openDetails(window, 'Choir tour')
  await window.keyboard.type('Never mention the surprise')

  const { window: next } = await restartShared()
  expect(readFileSync(file('Choir tour'), 'utf8')).toBe('Never mention the surprise\n')
  await openDetails(next, 'Garden')
  await next.getByText('Water in the morning').waitFor()
  expect(await instructions(next).inputValue()).toBe('Water at night')
})

test('links from outside open in the running window, which is restored the next day with its history', async () => {
  const { app, window } = await sharedChatApp()
  const words = async (of: Page) => of.getByRole('textbox', { name: 'New chat' }).textContent()
  const follow = async (link: string) => (await startApp({ home: app.home, arguments: [link] })).ended
  expect(await follow('tesselwick://new?text=Pack%20for%20Ghent')).toBe(0)
  await expect.poll(() => words(window)).toBe('Pack for Ghent')
  // Letters and Enter don't send what others wrote, and the person sees where to write.
  await window.getByText('press Tab to write in it').waitFor()
  await window.keyboard.type('Yes')
  await window.keyboard.press('Enter')
  await follow('tesselwick://nonsense/x')
  await window.getByText('It may be for a newer version of Tesselwick.').waitFor()
  await follow('tesselwick://screen/debug')
  await window.getByText('This version of Tesselwick can’t open what it points to.').waitFor()

  const next = (await restartShared()).window
  await expect.poll(() => words(next)).toBe('Pack for Ghent')
  await next.keyboard.press('Alt+ArrowLeft')
  await expect.poll(() => words(next)).toBe('')
})

test('a Markdown file that is opened by its path can be written in at once', async () => {
  const { app, window } = await sharedApp()
  const file = path.join(newDesk(app).folder, 'plan.md')
  writeFileSync(file, 'The plan\n')
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await window.keyboard.press('Control+l')
  await expect.poll(() => window.evaluate(() => document.activeElement?.matches('input'))).toBe(true)
  await window.keyboard.type(file)
  await window.keyboard.press('Enter')
  await window.getByRole('region', { name: 'Open file' }).waitFor()
  await window.keyboard.type('First, ', { delay: 20 })
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('First, The plan\n')
})
