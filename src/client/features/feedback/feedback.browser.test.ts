/*
 * Drives the feedback scene in a browser and checks what reaches its scripted service. The tests
 * and the scene share global objects in the page: tests change `main` to delay or fail calls, and
 * read `sent` and `kept` to see what arrived and what is still stored. Code inside `page.evaluate`
 * runs in the page, so values from the test have to be passed in as arguments.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'
import { UNSENT_FEEDBACK_KEY } from '../../../shared/kept-files.ts'
import type { Sent } from './feedback.scenes.tsx'

/**
 * Created by the first test itself, with one function per note that settles the pending call. The
 * three globals below come from the scene.
 */
declare const ends: Record<string, (isDone: boolean) => void>
declare const kept: Record<string, unknown>
declare const sent: Sent[]
declare const main: { hasService: boolean; describing: Promise<unknown>; sending: (note?: string) => Promise<unknown> }

const expectedErrors = /%o|Error sending|Couldn’t/
const write = async (page: Page, note: string) => {
  await page.getByRole('button', { name: 'Ask' }).click()
  await page.getByRole('textbox').fill(note)
}
const send = (page: Page) => page.getByRole('button', { name: 'Send', exact: true }).click()
/**
 * Lists the notes of feedback still in storage. Empty values are skipped, because the scene's
 * storage assigns values and never deletes a key, so a cleared entry remains as a key.
 */
const unsent = (page: Page) =>
  page.evaluate(
    (key) => Object.entries(kept).flatMap(([member, value]) => (member.startsWith(key) && value ? [(value as { note: string }).note] : [])),
    UNSENT_FEEDBACK_KEY,
  )
const arrived = (page: Page) => page.evaluate(() => sent.map(({ items, note }) => [note, items.map(({ id }) => id)]))

test('feedback sent before it could be seen is sent completely or not at all, and each of two is kept until it has arrived', async () => {
  const page = await openScene(import.meta.url, 'Feedback', { expectedErrors })
  // Installed before sending, so that timers started by the page run on the controlled clock and
  // the test needn't wait 11 real seconds.
  await page.clock.install()
  // Holds back the description with a promise that settles only when the test calls `describe`.
  await page.evaluate(() => {
    const { promise, resolve } = Promise.withResolvers()
    main.describing = promise
    Object.assign(globalThis, { describe: resolve })
  })
  await write(page, 'Too late')
  await send(page)
  await page.getByText('Sending your feedback…').waitFor()
  // By now sending must have given up waiting for the description. The empty list below shows that
  // no partial feedback went out instead.
  await page.clock.runFor(11_000)
  await page.getByText('Error sending your feedback').waitFor()
  expect(await arrived(page)).toEqual([])
  // Meanwhile, it waits at the bottom.
  await page.getByRole('button', { name: 'Too late' }).waitFor()
  await page.evaluate(() => (globalThis as unknown as { describe(): void }).describe())
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('Thanks! Feedback submitted.').waitFor()
  // The retry includes the parts that were unknown at the first attempt. Activity is absent
  // because its switch is off unless the person turns it on.
  expect(await arrived(page)).toEqual([['Too late', ['chat', 'diagnostics']]])
  expect(await page.getByRole('button', { name: 'Too late' }).count()).toBe(0)

  // From here on each call to send stays pending under its note, so the test decides the order in
  // which they end and whether they succeed.
  await page.evaluate(() => {
    main.sending = (note = '') =>
      new Promise((resolve, reject) => (ends[note] = (isDone) => (isDone ? resolve(1) : reject(new Error('No')))))
    Object.assign(globalThis, { ends: {} })
  })
  // The entry is removed before it is settled. A later `'One' in ends` therefore proves that a
  // retry made a new call.
  const end = (note: string, isDone: boolean) =>
    page.evaluate(
      (given) => {
        const settle = ends[given.note]
        delete ends[given.note]
        settle(given.isDone)
      },
      { isDone, note },
    )
  // Waiting for each call to be registered makes sure that both are under way at once before
  // either ends.
  for (const note of ['One', 'Two']) {
    await write(page, note)
    await page.getByRole('switch', { name: 'Send the chat' }).click()
    await send(page)
    await expect.poll(() => page.evaluate((name) => name in ends, note)).toBe(true)
  }
  // The second one finishes first, and only its own stored copy may disappear.
  await end('Two', true)
  await expect.poll(() => unsent(page)).toEqual(['One'])
  // If it fails, it doesn't replace what the person is writing.
  await write(page, '')
  await end('One', false)
  await page.getByText('Error sending your feedback').waitFor()
  await page.getByRole('textbox').fill('Three')
  await page.getByRole('button', { name: 'Finish later' }).click()
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => page.evaluate(() => 'One' in ends)).toBe(true)
  await end('One', true)
  // What is being written is kept as well.
  await expect.poll(() => unsent(page)).toEqual(['Three'])
  await page.getByRole('button', { name: 'Three' }).waitFor()
  // Skips "Too late" from the first half. The order is that of arrival, and "One" appears once
  // despite two attempts, because a failed call isn't recorded.
  expect((await arrived(page)).slice(1)).toEqual([
    ['Two', ['diagnostics']],
    ['One', ['diagnostics']],
  ])
})

test('up to four pictures can be pasted, others are named, and without a service everything becomes a file', async () => {
  const page = await openScene(import.meta.url, 'Feedback', { expectedErrors })
  await page.evaluate(() => void (main.hasService = false))
  await write(page, 'See')
  await page.getByRole('textbox').evaluate(async (field) => {
    const png = Uint8Array.from(
      atob('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='),
      (letter) => letter.charCodeAt(0),
    )
    // The first paste brings two pictures and a text file, which isn't attached. The second brings
    // three more, of which "3" and "4" fill the limit of four and "5" is left out.
    for (const names of [
      ['1', '2', 'a.txt'],
      ['3', '4', '5'],
    ]) {
      const clipboardData = new DataTransfer()
      for (const name of names)
        clipboardData.items.add(
          new File([name === 'a.txt' ? 'words' : png], name, { type: name === 'a.txt' ? 'text/plain' : 'image/webp' }),
        )
      // The event has to bubble, because the dialog around the field handles pasting, and it has
      // to be cancelable for `preventDefault` to have an effect.
      field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
    }
  })
  await page.getByText('You can attach up to 4 images, so we left out “5”.').waitFor()
  await page.getByRole('button', { name: 'Remove “2”' }).click()
  await page.getByRole('switch', { name: 'Send your activity' }).click()
  await page.getByRole('button', { name: 'Save as a file…' }).click()
  await page.getByText('Your report is saved').waitFor()
  await page.getByRole('button', { name: 'Close' }).click()
  expect(await arrived(page)).toEqual([['See', ['chat', 'actions', 'diagnostics']]])
  // Removing "2" frees a place, but "5" doesn't move up into it.
  expect(await page.evaluate(() => sent[0].images.map(({ name }) => name))).toEqual(['1', '3', '4'])
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
  // Saved feedback counts as finished, so it must not wait at the bottom of the window.
  expect(await page.getByRole('button', { name: 'See' }).count()).toBe(0)
})
