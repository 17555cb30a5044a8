import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openNewTab, say, tabsOf } from './app/chat-app.ts'
import { newDesk, sharedChatApp } from './app/shared-app.ts'

const shown = (window: Page) => window.locator('[data-app-tab-active]')

test('after archiving a chat, the undo shortcut brings it back and leaves the document in another tab alone', async () => {
  const { app, provider, window } = await sharedChatApp()
  provider.answer('A fine tour.')
  await say(window, 'Plan the tour')
  await shown(window).getByText('A fine tour.').waitFor()

  const desk = newDesk(app)
  const file = path.join(desk.folder, 'tour.md')
  writeFileSync(file, 'We leave on Monday.\n')
  await openNewTab(window)
  await window.getByRole('navigation', { name: 'Places', exact: true }).getByRole('button', { name: 'Files' }).click()
  await window.locator(`[data-file-system-item="${desk.name}/"]`).dblclick()
  await window.locator(`[data-file-system-item="${desk.name}/tour.md"]`).dblclick()
  await shown(window).locator('.ProseMirror').getByText('We leave on Monday.').click()
  await window.keyboard.press('End')
  for (const day of ['Monday', 'Tuesday', 'Wednesday']) await window.keyboard.type(`\nOn ${day}, we play. Then we eat.`)
  const written =
    'We leave on Monday.\n\nOn Monday, we play. Then we eat.\n\nOn Tuesday, we play. Then we eat.\n\nOn Wednesday, we play. Then we eat.\n'
  await expect.poll(() => readFileSync(file, 'utf8')).toBe(written)

  await tabsOf(window).first().click()
  const inbox = window.getByRole('complementary', { name: 'Inbox' })
  const chat = inbox.getByRole('button', { name: 'Spring tour' })
  await chat.hover()
  await inbox.getByRole('button', { name: 'Archive' }).first().click()
  await window.locator('[data-sonner-toast]').getByText('Archived').waitFor()
  await expect.poll(() => chat.count()).toBe(0)
  await window.keyboard.press('Control+z')
  await expect.poll(() => chat.count()).toBe(1)
  // The notice that the undo raised isn't undone in turn.
  await window.locator('[data-sonner-toast]').getByText('Moved to Inbox').waitFor()
  await window.keyboard.press('Control+z')
  await window.waitForTimeout(1000)
  expect(await chat.count()).toBe(1)
  expect(readFileSync(file, 'utf8')).toBe(written)

  await tabsOf(window).last().click()
  await window.keyboard.press('Control+z')
  const withoutLast = written.replace('On Wednesday, we play. Then we eat.', 'On Wednesday, we play.')
  await expect.poll(() => readFileSync(file, 'utf8')).toBe(withoutLast)

  // A comment that Escape closed comes back.
  const comment = window.getByRole('textbox', { name: 'What should be done here' })
  for (const key of ['Home', 'Shift+End', 'ControlOrMeta+Shift+A']) await window.keyboard.press(key)
  await comment.waitFor()
  await window.keyboard.type('Make it Sunday')
  await window.keyboard.press('Escape')
  await expect.poll(() => comment.count()).toBe(0)
  await window.keyboard.press('ControlOrMeta+Shift+A')
  await expect.poll(() => comment.inputValue()).toBe('Make it Sunday')
})
