/*
 * Drives one window through key presses and reads the outcome from the tab strip, the command menu
 * and the focused element. Each step starts from the tabs that the one before it left, so the
 * order matters. Most outcomes are polled, since a key press returns before the window has
 * answered it.
 */
import { expect, test } from 'vitest'
import { startApp } from './app/start-app.ts'

test('a window is worked by keys alone: tabs, the way back and the command menu', async () => {
  const app = await startApp()
  const window = await app.window()
  await window.getByRole('navigation', { name: 'Places' }).waitFor()
  const tabs = window.getByRole('banner').getByRole('tab')
  /** Which tab is up, and its name. */
  const up = () =>
    tabs.evaluateAll((all) => {
      // Counted from 1, like the key chords: the second of two tabs gives '2 Chats'. With no tab
      // selected it gives '0 undefined', which a poll simply reads again.
      const index = all.findIndex((tab) => tab.ariaSelected === 'true')
      return `${index + 1} ${all[index]?.ariaLabel}`
    })
  const menu = window.getByRole('dialog', { name: 'Search everything' })
  const press = (keys: string) => window.keyboard.press(keys)

  await press('Control+t')
  await expect.poll(up).toBe('2 New tab')
  await press('Control+k')
  await menu.getByRole('combobox').waitFor()
  await window.keyboard.type('chat')
  await press('Enter')
  await expect.poll(() => menu.count()).toBe(0)
  await expect.poll(up).toBe('2 Chats')
  await press('Alt+ArrowLeft')
  await expect.poll(up).toBe('2 New tab')
  await press('Alt+ArrowRight')
  await expect.poll(up).toBe('2 Chats')

  await press('Control+1')
  await expect.poll(up).toBe('1 Chats')
  await press('Control+Tab')
  await expect.poll(up).toBe('2 Chats')
  // With the menu up, the chord that closes tabs closes the menu, and the others wait.
  await press('Control+k')
  await menu.waitFor()
  await press('Control+Tab')
  await press('Control+w')
  await expect.poll(() => menu.count()).toBe(0)
  // With two tabs, a Control+Tab that got through would have shown tab 1.
  expect([await tabs.count(), await up()]).toEqual([2, '2 Chats'])
  await press('Control+w')
  await expect.poll(() => tabs.count()).toBe(1)
  await press('Control+Shift+t')
  await expect.poll(up).toBe('2 Chats')

  // Into the search of the chats, which comes out for it.
  await press('Control+l')
  await expect.poll(() => window.evaluate(() => document.activeElement?.ariaLabel)).toBe('Search chats')
})
