/*
 * Drives the dictation scene in a real browser, from the press of the microphone to the text in a
 * box or the sent prompt. The tests reach the scripted service through the page's global object:
 * they push live events with `say`, make transcription fail or work, and read what the service has
 * received. The interface catches up asynchronously, so the steps poll for a result or wait for an
 * element before they go on.
 */
import { expect, test } from 'vitest'
import type { DictationEvent } from '../../../../../main/platform/dictation/live-dictation.ts'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

type Service = { fed: number; held: number; whole: { size: number; type: string }[]; say: (event: DictationEvent) => void }

test('text appears while the person speaks, and none is lost if the stream breaks', async () => {
  const page = await openScene(import.meta.url, 'Dictation')
  // Returns a copy made at the time of the call, so the counts have to be fetched again after each
  // step.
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
  // Still recording: one hold is open, and the whole audio hasn't been submitted yet.
  expect(await service()).toMatchObject({ held: 1, whole: [] })

  // Long enough not to count as an accidental press.
  await page.waitForTimeout(1000)
  // If the message is sent during dictation, it waits for the last words.
  await composer.getByRole('button', { name: 'Send' }).click()
  // The transcript of the whole audio is sent, not the "Hello" that was heard live.
  await expect.poll(() => page.locator('output').textContent()).toBe('<dictated>Hello to all of you</dictated>')
  const { held, whole } = await service()
  expect({ held, whole }).toEqual({ held: 0, whole: [{ size: expect.any(Number), type: 'audio/webm;codecs=opus' }] })
  expect(whole[0].size).toBeGreaterThan(200)

  const note = page.getByRole('textbox', { name: 'Note' })
  // The note stands before the composer in the page, so the first button is its own.
  await page.getByRole('button', { name: 'Dictate' }).first().click()
  await page.getByText('Listening…').waitFor()
  const stop = page.getByRole('button', { name: 'Stop dictating' })
  await stop.waitFor()
  await page.waitForTimeout(1000)
  await stop.click()
  // The box ends up with 18 characters. The next word would make 21, over the limit of 20, so the
  // text is cut between words.
  await expect.poll(() => note.inputValue()).toBe('Note: Hello to all')
  await page.getByText('This box holds up to 20 characters').waitFor()

  await page.getByRole('button', { name: 'Dictate' }).first().click()
  await stop.waitFor()
  await page.waitForTimeout(1000)
  // This takes the box away while its recording runs, so the words have to turn up outside it.
  await page.getByRole('button', { name: 'Close the note' }).click()
  await page.getByText('The box that you dictated into is closed').waitFor()
  await page.getByText('Hello to all of you', { exact: true }).last().waitFor()
})

test('a recording that can’t be transcribed waits in a notice, with the words heard so far in the box', async () => {
  const page = await openScene(import.meta.url, 'Dictation')
  const say = (event: DictationEvent) => page.evaluate((said) => (Reflect.get(globalThis, 'service') as Service).say(said), event)
  const isDown = (down: boolean) => page.evaluate((is) => Object.assign(Reflect.get(globalThis, 'service'), { isDown: is }), down)
  const service = () => page.evaluate(() => Reflect.get(globalThis, 'service') as Service)
  const field = page.getByRole('textbox', { name: 'Message' })
  const composer = page.locator('[data-slot=composer]')
  const dictate = composer.getByRole('button', { name: 'Dictate' })
  await isDown(true)
  await dictate.click()
  await composer.getByRole('button', { name: 'Stop dictating' }).waitFor()
  await say({ type: 'open', id: 'one' })
  await say({ type: 'text', final: true, text: 'Hello two' })
  await say({ type: 'lost' })
  await page.waitForTimeout(1000)
  await composer.getByRole('button', { name: 'Send' }).click()
  const notice = page.getByText('Your recording is kept until you discard it or quit.')
  await notice.waitFor()
  // Transcribing failed, so the words heard live are left in the box.
  expect(await field.textContent()).toBe('Hello two')
  expect(await page.getByRole('button', { name: 'Dismiss' }).count()).toBe(0)

  // Neither a new dictation nor another failure ends it.
  await dictate.click()
  await composer.getByRole('button', { name: 'Cancel' }).click()
  // Holds on to this very element, since the locator also matches the notice that the next failure
  // brings.
  const first = await notice.elementHandle()
  await page.getByRole('button', { name: 'Try again' }).click()
  // One attempt came from Send and one from the retry. The canceled dictation submitted nothing.
  await expect.poll(() => service().then(({ whole }) => whole.length)).toBe(2)
  // The first notice fades out.
  await first!.waitForElementState('hidden')
  await notice.waitFor()
  await field.press('End')
  await field.pressSequentially(', and more')
  await isDown(false)
  await page.getByRole('button', { name: 'Try again' }).click()
  // Only the words that came from the recording are replaced. What was typed after them stays.
  await expect.poll(() => field.textContent()).toBe('Hello to all of you, and more')
  await expect.poll(() => service().then(({ held }) => held)).toBe(0)
  await expect.poll(() => notice.count()).toBe(0)
  // The text was edited after the failure, so the late transcript doesn't send the message.
  expect(await page.locator('output').textContent()).toBe('')
})
