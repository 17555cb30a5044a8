/*
 * Drives the app through its window to check which files and pages go along with a message, and
 * what becomes of chats and drafts in small windows. Each test starts from startAtDesk, which
 * leaves a chat with one answered message and two files in the folder Desk. Answers are queued at
 * the provider before the message that needs them is sent, and what the agent was told is read
 * back from the requests that the provider recorded. The active tab and the small windows have
 * locators of their own, because the same button or text can be in both.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { serveSite } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { say } from './app/chat-app.ts'
import { restartShared, sharedChatApp } from './app/shared-app.ts'

const up = (window: Page) => window.locator('[data-app-tab-active]')
const small = (window: Page) => window.locator('[data-compose-window]')
const inbox = (window: Page) => window.getByRole('complementary', { name: 'Inbox' })
const drafts = (window: Page) => window.getByRole('list', { name: 'Drafts' }).getByRole('listitem')

/**
 * Needs the folder that startAtDesk makes. The paths are relative, and a folder's ends in a slash,
 * so for tour.md the double-clicks go to "Desk/" and then to "Desk/tour.md", which is only listed
 * once the folder is open.
 */
async function openBeside(window: Page, name: string) {
  await window.getByRole('button', { name: 'Show tabs' }).click()
  await window.getByRole('button', { name: 'Open Files' }).click()
  for (const item of ['Desk/', `Desk/${name}`]) await up(window).locator(`[data-file-system-item="${item}"]`).dblclick()
}

/** The app with a chat, and two files that can be attached. */
async function startAtDesk() {
  const { app, provider, window } = await sharedChatApp()
  mkdirSync(path.join(app.home, 'Desk'), { recursive: true })
  for (const name of ['tour.md', 'plan.md']) writeFileSync(path.join(app.home, 'Desk', name), `About the ${name}\n`)
  provider.answer('Hello.')
  await say(window, 'Good morning')
  // Waits for the answer to be shown, so that a test doesn't begin while the first message is
  // still under way.
  await up(window).getByText('Hello.').waitFor()
  /** What the agent was told in addition to a message of the person. */
  const toldWith = (words: string) =>
    provider.requests
      .findLast(({ body, text }) => body.tools && text.includes(words))!
      .text.split(words)[0]
      .slice(-900)
  // toldWith searches from the newest request backwards, skips those without tools, and returns at
  // most 900 characters from before the first place where the words occur. If no request has the
  // words, it throws instead of returning an empty text, so call it only after the answer has been
  // shown.
  return { app, provider, toldWith, window }
}

test('what is beside a chat is sent with a reply, unless the person leaves it out', async () => {
  const { provider, toldWith, window } = await startAtDesk()
  // One answer for each of the two messages below, in this order.
  provider.answer('It is a tour.', 'All right.')
  await openBeside(window, 'tour.md')
  // The mouse's back button applies to what is under the pointer, and not to the chat.
  await up(window).getByText('About the tour.md').dispatchEvent('mouseup', { button: 3 })
  // Going back has led from the file to its folder, so the file has to be opened again before it
  // can be offered to the chat.
  await up(window).locator('[data-file-system-item="Desk/tour.md"]').dblclick()
  await up(window).getByRole('button', { name: 'Leave tour.md out' }).waitFor()
  await window.getByRole('textbox', { name: 'Reply' }).click()
  await say(window, 'What is this?')
  await up(window).getByText('It is a tour.').waitFor()
  expect(toldWith('What is this?')).toContain('Desk/tour.md')
  // The focus is back in the box.
  await up(window).getByRole('button', { name: 'Leave tour.md out' }).press('Enter')
  await up(window).getByRole('button', { name: 'Take tour.md along' }).waitFor()
  await say(window, 'Never mind')
  await up(window).getByText('All right.').waitFor()
  // The second request repeats the first message, which does name the file. Only what follows the
  // first answer belongs to the new message, so the text is cut there.
  expect(toldWith('Never mind').split('It is a tour.')[1]).not.toContain('tour.md')
})

test('a page in its own tab is sent with a reply in a small window, and the button in its row asks about it', async () => {
  const site = await serveSite((_request, response) => response.end('<title>De Wilg</title>'))
  // Registered before the app is started, so that the site is also stopped if something after this
  // fails.
  onTestFinished(() => void site.stop())
  const { provider, toldWith, window } = await startAtDesk()
  // Moves the chat into the small window, which leaves the main one free for the browser.
  await up(window).getByRole('button', { name: 'Pop out' }).click()
  await window.getByRole('button', { name: 'Browser' }).click()
  await up(window).getByLabel('Address', { exact: true }).fill(`${site.address}/rooms`)
  await window.keyboard.press('Enter')
  // The name comes from the title that the site serves, so this also waits until the page has
  // loaded.
  await small(window).getByRole('button', { name: 'Take De Wilg along' }).click()
  await small(window).getByRole('button', { name: 'Leave De Wilg out' }).waitFor()
  await small(window).getByRole('textbox', { name: 'Reply' }).click()
  provider.answer('It is.')
  await say(window, 'Is it near?')
  await small(window).getByText('It is.').waitFor()
  expect(toldWith('Is it near?')).toContain(`${site.address}/rooms`)
  // By adding it, the person lets the agent act in it.
  expect(toldWith('Is it near?')).toContain(`(this chat's tab tab_`)
  // It was only sent with that reply, and isn't offered again.
  await expect.poll(() => small(window).locator('[data-slot=context-chip], [data-slot=offered-chip]').count()).toBe(0)
  await small(window).getByRole('button', { name: 'Close' }).click()

  const ask = up(window).getByRole('button', { name: 'Ask' })
  // The tooltip names the page that the button would ask about, and only hovering shows it.
  await ask.hover()
  await window.getByText('Ask about “De Wilg”').waitFor()
  await ask.click()
  // The page stays visible.
  await small(window).getByText('De Wilg').waitFor()
  // Unlike before, no click puts the focus into the box. The small window has to do so itself,
  // which may take a moment, hence the poll.
  await expect.poll(() => small(window).locator('[data-keyboard-home="1"]:focus-within').count()).toBe(1)
  provider.answer('Five.')
  await say(window, 'How many beds?')
  await small(window).getByText('Five.').waitFor()
  expect(toldWith('How many beds?')).toContain(`${site.address}/rooms`)
  // The agent may only read this page, and asks for it if that isn't enough.
  expect(toldWith('How many beds?')).toContain('in their own tab')
  // The page went along with that one question. Afterwards it is merely offered again, instead of
  // staying included.
  await small(window).getByRole('button', { name: 'Take De Wilg along' }).waitFor()
  await small(window).getByRole('button', { name: 'Close' }).click()
})

test('a draft with its files floats above other screens, survives a killed app, and becomes a chat that leads back to them', async () => {
  // The window is taken out separately because the restart below replaces it. The provider stays
  // the same, so toldWith still works after the restart.
  const { app, provider, toldWith, ...started } = await startAtDesk()
  let { window } = started
  await inbox(window).getByRole('button', { name: 'New', exact: true }).click()
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await window.keyboard.type('Read these')
  await openBeside(window, 'plan.md')
  await inbox(window).getByRole('button', { name: 'Inbox', exact: true }).press('Enter')
  await window.getByRole('menuitemradio', { name: 'Drafts' }).click()
  await drafts(window).getByText('Read these').waitFor()
  await drafts(window).locator('[data-slot=draft-marks]').waitFor()

  // Above Files, which the draft offers to include.
  await window.getByRole('button', { name: 'Pop out' }).press('Enter')
  // A comment on a file belongs to the file, and isn't mixed with the text written below.
  await small(window).getByText('About the plan.md').dblclick()
  // The double-click selected a word, and the shortcut comments on that selection.
  await window.keyboard.press('ControlOrMeta+Shift+A')
  await window.getByRole('textbox', { name: 'What should be done here' }).fill('Shorter')
  await window.keyboard.press('Enter')
  await small(window).getByRole('button', { name: 'Add 1 comment to new chat' }).click()
  await small(window).getByRole('group', { name: 'Comments sent with the message' }).getByText('Shorter').waitFor()
  await expect.poll(() => small(window).locator('[data-keyboard-home="1"]:focus-within').count()).toBe(1)
  // With the small window's own tabs hidden, the file that is chosen next is one in the main
  // window.
  await small(window).getByRole('button', { name: 'Hide tabs' }).click()
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await up(window).locator('[data-file-system-item="Desk/"]').dblclick()
  // A single click selects the file without opening it, and that is enough for the draft to offer
  // it.
  await up(window).locator('[data-file-system-item="Desk/tour.md"]').click()
  await small(window).getByRole('button', { name: 'Take tour.md along' }).click()
  await small(window).getByRole('button', { name: 'Remove tour.md' }).waitFor()
  // Typed without clicking the box first, so adding the file must have left the focus there. The
  // heading follows the words of the draft.
  await window.keyboard.type(' two')
  await expect.poll(() => small(window).getByRole('heading').textContent()).toBe('Read these two')
  // Check that it is saved, not only shown.
  await window.waitForTimeout(500)
  // SIGKILL can't be handled, so the app can't save anything on its way out. What comes back after
  // the restart was on the disk by now.
  process.kill(app.pid, 'SIGKILL')
  // At another computer, this draft has tabs beside it.
  const elsewhere = path.join(app.workspaceFolder, '.tesselwick/drafts/Elsewhere/DRAFT.md')
  // Not recursive on purpose of the check: it fails unless the app has already made the folder for
  // drafts while saving this one.
  mkdirSync(path.dirname(elsewhere))
  writeFileSync(elsewhere, '---\nid: "elsewhere"\n---\n')
  ;({ window } = await restartShared())

  // The two buttons tell the files apart: tour.md was added to the draft and can be removed, while
  // plan.md is only open beside it and can be left out.
  await small(window).getByRole('button', { name: 'Remove tour.md' }).waitFor()
  await small(window).getByRole('button', { name: 'Leave plan.md out' }).waitFor()
  await window.getByRole('button', { name: 'Chat', exact: true }).click()
  await up(window).getByRole('textbox', { name: 'Reply' }).waitFor()
  await inbox(window).getByRole('button', { name: 'Inbox', exact: true }).press('Enter')
  await window.getByRole('menuitemradio', { name: 'Drafts' }).click()
  // A locator that matches two buttons would throw here, so the draft from elsewhere, which has no
  // words, must not have a row in the list.
  await drafts(window).getByRole('button', { name: 'Discard' }).press('Enter')
  await expect.poll(() => small(window).count()).toBe(0)
  await window.getByRole('button', { name: 'Undo' }).click()
  provider.answer('Both say little.')
  await small(window).getByRole('textbox', { name: 'New chat' }).press('Enter')
  await small(window).getByText('Both say little.').waitFor()
  // [^] also matches line breaks, which a dot wouldn't. The files have to be named in this order,
  // the open one before the added one.
  expect(toldWith('Read these two')).toMatch(/plan\.md[^]*tour\.md/)
  await small(window).locator('[data-slot=sent-with-message]').getByRole('button', { name: 'plan.md' }).click()
  await small(window).getByText('About the plan.md').waitFor()
  await small(window).getByRole('button', { name: 'Bring back' }).click()
  await up(window).getByText('Both say little.').waitFor()
  // No small window and no listed draft are left, but the file of the draft from elsewhere must
  // still exist: not being listed doesn't mean being deleted.
  expect([await small(window).count(), await drafts(window).count(), existsSync(elsewhere)]).toEqual([0, 0, true])

  // A draft that was closed above another place can be reopened from there.
  await inbox(window).getByRole('button', { name: 'New', exact: true }).click()
  await window.getByRole('textbox', { name: 'New chat' }).click()
  await window.keyboard.type('And a garden')
  // Waits until the draft is in the list before it is popped out and closed.
  await drafts(window).getByText('And a garden').waitFor()
  await window.getByRole('button', { name: 'Pop out' }).press('Enter')
  // With the inbox hidden, the draft can only be seen in the list at the end if View brings the
  // inbox back.
  await window.getByRole('button', { name: 'Hide the inbox' }).click()
  await window.getByRole('button', { name: 'Files', exact: true }).click()
  await small(window).getByRole('button', { name: 'Close' }).click()
  await window.locator('[data-sonner-toast]').getByRole('button', { name: 'View' }).click()
  await drafts(window).getByText('And a garden').waitFor()
})

test('small windows leave the box of the chat below them free', async () => {
  const { window } = await startAtDesk()
  await up(window).getByRole('button', { name: 'Pop out' }).click()
  await small(window).getByText('Hello.').waitFor()
  // Starts a draft in the main window. The small windows that are already open stay, so each round
  // adds to what could cover the box.
  const begin = async (words: string) => {
    await inbox(window).getByRole('button', { name: 'New', exact: true }).click()
    await up(window).getByRole('textbox', { name: 'New chat' }).click()
    await window.keyboard.type(words)
  }
  await begin('And a garden')
  await up(window).getByRole('button', { name: 'Pop out' }).click()
  await small(window).getByRole('heading', { name: 'And a garden' }).waitFor()
  // The words went along, although they had only just been written.
  await expect.poll(() => up(window).getByRole('textbox', { name: 'New chat' }).textContent()).toBe('')
  await begin('And a pond')
  for (const size of [
    { width: 1280, height: 800 },
    { width: 900, height: 640 },
  ]) {
    await window.setViewportSize(size)
    // Runs in the page, so it can't use anything from out here. It asks which element is on top at
    // the middle of the button: for one at left 100 with a width of 32, that is x 116. An icon
    // within the button counts as the button, whereas a small window above it doesn't. A point
    // outside the viewport gives null, and so false.
    const isFree = (button: Element) => {
      const { height, left, top, width } = button.getBoundingClientRect()
      return button.contains(document.elementFromPoint(left + width / 2, top + height / 2))
    }
    const send = up(window).getByRole('button', { name: 'Send', exact: true })
    // Polled because the small windows may still be moving after the change of size.
    await expect.poll(() => send.evaluate(isFree)).toBe(true)
  }
})
