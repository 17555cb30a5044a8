/*
 * Dictates in a browser page, first into a message composer and then into a note of limited
 * length, against a service object that the page keeps as a global. The test plays the service by
 * passing stream events to `say`, and reads the object's counters to see what was fed, held and
 * sent whole. In the first half the live stream breaks, so the sent message has to come from the
 * whole recording.
 */
import { expect, test } from 'vitest'
import type { DictationEvent } from '../../../../main/platform/dictation/live-dictation.ts'
import { openScene } from '../../../../tests/browser/open-scene.ts'

type Service = { fed: number; held: number; whole: { size: number; type: string }[]; say: (event: DictationEvent) => void }

test('text appears while the person speaks, and none is lost if the stream breaks', async () => {
  const page = await openScene(import.meta.url, 'Dictation')
  // Returns a copy of the data as it stands at that moment, so each check has to ask again. `say`
  // must run inside the page, as a function can't cross over.
  const service = () => page.evaluate(() => Reflect.get(globalThis, 'service') as Service)
  const say = (event: DictationEvent) => page.evaluate((said) => (Reflect.get(globalThis, 'service') as Service).say(said), event)
  const field = page.getByRole('textbox', { name: 'Message' })
  const composer = page.locator('[data-slot=composer]')

  await composer.getByRole('button', { name: 'Dictate' }).click()
  await composer.getByRole('button', { name: 'Stop dictating' }).waitFor()
  await say({ type: 'open', id: 'one' })
  // Includes what was recorded before the stream had opened.
  await expect.poll(async () => (await service()).fed).toBeGreaterThan(0)
  await say({ type: 'text', final: true, text: 'Hello' })
  await say({ type: 'text', final: false, text: 'two' })
  await expect.poll(() => field.textContent()).toBe('Hello two')
  await say({ type: 'lost' })
  await expect.poll(() => field.textContent()).toBe('Hello The rest will appear when you stop')
  // The recording goes on after the loss, and nothing is sent whole before the stop.
  expect(await service()).toMatchObject({ held: 1, whole: [] })

  // Long enough not to count as an accidental press.
  await page.waitForTimeout(1000)
  // If the message is sent during dictation, it waits for the last words.
  await composer.getByRole('button', { name: 'Send' }).click()
  await expect.poll(() => page.locator('output').textContent()).toBe('<dictated>Hello to all of you</dictated>')
  const { held, whole } = await service()
  expect({ held, whole }).toEqual({ held: 0, whole: [{ size: expect.any(Number), type: 'audio/webm;codecs=opus' }] })
  expect(whole[0].size).toBeGreaterThan(200)

  const note = page.getByRole('textbox', { name: 'Note' })
  await page.getByRole('button', { name: 'Dictate' }).first().click()
  await page.getByText('Listening…').waitFor()
  const stop = page.getByRole('button', { name: 'Stop dictating' })
  await stop.waitFor()
  await page.waitForTimeout(1000)
  await stop.click()
  // "Note:" and a space leave 14 of 20 characters. "Hello to all of you" cut there ends in "o",
  // half a word, so the cut moves back to "Hello to all".
  await expect.poll(() => note.inputValue()).toBe('Note: Hello to all')
  await page.getByText('This box holds up to 20 characters').waitFor()
})
