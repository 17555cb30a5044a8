/*
 * Drives the capture mark in a real browser, through functions that the CaptureMarks scene puts on
 * its global object. A test passes in a change of the page's capture state, works the dialog by
 * role and name as a person would, and then compares the requests that the scene has recorded.
 * Reading the requests also removes them, so each check covers only what happened since the last
 * one.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import type { PageCapture } from '../../../../shared/browser/captures.ts'

type Scene = {
  calls: unknown[]
  closeWhatIsOpen: () => void
  running: () => number
  setActive: (is: boolean) => void
  setBusy: (is: boolean) => void
  show: (change: Partial<PageCapture>) => void
}
/**
 * The change travels as an argument, because the function runs inside the browser, where the
 * variables of this file don't exist.
 */
const show = (page: Page, change: Partial<PageCapture>) => page.evaluate((next) => (globalThis as unknown as Scene).show(next), change)
/**
 * Empties the list as it reads. A poll must therefore expect requests that arrive together, since
 * a failed try has already dropped what it read.
 */
const calls = (page: Page) => page.evaluate(() => (globalThis as unknown as Scene).calls.splice(0))
const running = (page: Page) => page.evaluate(() => (globalThis as unknown as Scene).running())

test('a question shows what the page would get, on the devices of its site, and lets go of them with the answer', async () => {
  const page = await openScene(import.meta.url, 'CaptureMarks')
  expect(await page.locator('[data-tabs] [role=img]').evaluateAll((marks) => marks.map((mark) => mark.ariaLabel))).toEqual([
    'Using your camera',
    'Using your microphone and camera',
    'Paused your camera',
  ])
  await page.getByRole('textbox', { name: 'Elsewhere' }).focus()
  await show(page, { ask: { audio: true, video: true }, devices: { audio: 'Fake Audio Input 2' } })
  const ask = page.getByRole('dialog')
  await ask.getByRole('heading', { name: 'Let call.test use your microphone and camera?' }).waitFor()
  await ask.getByRole('button', { name: 'Microphone: Fake Audio Input 2' }).waitFor()
  // Only a lit bar carries data-lit, so this waits until sound from the preview reaches the level
  // display.
  await expect.poll(() => ask.locator('[data-lit]').count()).toBeGreaterThan(0)
  await expect.poll(() => running(page)).toBe(2)
  // Who writes elsewhere goes on writing.
  expect(await page.getByRole('textbox', { name: 'Elsewhere' }).evaluate((field) => field === document.activeElement)).toBe(true)

  const pick = async (device: string) => {
    // Matches only the start, because the rest of the button's name changes with the picked
    // device.
    await ask.getByRole('button', { name: /^Microphone/ }).click()
    await page.getByRole('menuitemradio', { name: device }).click()
    // The new name shows that the pick has come back to the menu, so the next step doesn't act on
    // the old choice.
    await ask.getByRole('button', { name: `Microphone: ${device}` }).waitFor()
  }
  // From a device that another app has, there is a way back.
  const failed = ask.getByText('Another app may be using it')
  // Has to come before the pick, because picking is what opens the device and makes it fail.
  await page.evaluate(() => (globalThis as unknown as Scene).setBusy(true))
  await pick('Fake Audio Input 1')
  await failed.waitFor()
  await page.evaluate(() => (globalThis as unknown as Scene).setBusy(false))
  await pick('Fake Audio Input 2')
  await failed.waitFor({ state: 'detached' })
  await pick('Fake Audio Input 1')
  await ask.getByRole('button', { name: 'This time' }).click()
  await expect.poll(() => running(page)).toBe(0)
  // The camera was never picked by hand, so its label is the browser's own and only a part of it
  // is compared.
  expect(await calls(page)).toEqual([
    ['answer', { answer: 'visit', devices: { audio: 'Fake Audio Input 1', video: expect.stringContaining('fake') }, targetId: 'call' }],
  ])

  // A key that was meant for the page answers nothing, and Escape puts the question away.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  // Nothing has the focus now, so the question's heading may take it. Enter and Space then land on
  // the heading and not on a button.
  await show(page, { ask: { audio: true, video: false } })
  await ask.getByRole('heading', { name: 'Let call.test use your microphone?' }).waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.press('Space')
  expect(await calls(page)).toEqual([])
  await page.waitForTimeout(600)
  await page.keyboard.press('Escape')
  // None of the three buttons gives this answer. It carries no devices, although a microphone was
  // on offer.
  await expect.poll(() => calls(page)).toEqual([['answer', { answer: 'dismiss', devices: {}, targetId: 'call' }]])
  await expect.poll(() => running(page)).toBe(0)
})

test('a question waits while the person clicks into the page or goes to another tab, and what the mark tells closes', async () => {
  const page = await openScene(import.meta.url, 'CaptureMarks')
  const pressInPage = () => page.evaluate(() => (globalThis as unknown as Scene).closeWhatIsOpen())
  const setActive = (is: boolean) => page.evaluate((next) => (globalThis as unknown as Scene).setActive(next), is)
  await show(page, { ask: { audio: true, video: false } })
  const panel = page.getByRole('dialog')
  await panel.waitFor()
  await pressInPage()
  await setActive(false)
  // Waits until the panel is gone, or the check after the return could find the old one.
  await panel.waitFor({ state: 'detached' })
  await setActive(true)
  await panel.getByRole('heading', { name: 'Let call.test use your microphone?' }).waitFor()
  // A press in the page or a change of tab that counted as an answer would show up here as a
  // request.
  expect(await calls(page)).toEqual([])

  await show(page, { using: { audio: true, video: false } })
  await panel.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'call.test is using your microphone' }).click()
  await panel.getByRole('button', { name: 'Pause' }).waitFor()
  // The same press left the question open above, but closes a panel that only tells what is in
  // use.
  await pressInPage()
  await panel.waitFor({ state: 'detached' })
})

test('the mark of a page pauses and stops it, lets it have what it was refused, and keeps what its site may do', async () => {
  const page = await openScene(import.meta.url, 'CaptureMarks')
  await show(page, { using: { audio: true, video: false } })
  await page.getByRole('button', { name: 'call.test is using your microphone' }).click()
  const panel = page.getByRole('dialog')
  await panel.getByRole('button', { name: 'Pause' }).click()
  // The test itself passes in the paused state that the click asked for, and the button then reads
  // "Resume".
  await show(page, { using: { audio: true, video: false }, paused: true })
  await panel.getByRole('button', { name: 'Resume' }).click()
  await panel.getByRole('button', { name: 'Stop' }).click()
  await panel.getByRole('combobox', { name: 'Camera' }).click()
  await page.getByRole('option', { name: 'Never allow' }).click()
  await show(page, { refused: { audio: true, video: false } })
  await panel.getByRole('button', { name: 'Allow this time' }).click()
  // The order counts here too. "Never allow" is only the label, and the request carries the
  // setting's key, 'block'.
  expect(await calls(page)).toEqual([
    ['pause', { paused: true, targetId: 'call' }],
    ['pause', { paused: false, targetId: 'call' }],
    ['stop', { targetId: 'call' }],
    ['setting', { setting: 'block', targetId: 'call', type: 'video' }],
    ['allow', { targetId: 'call' }],
  ])
})
