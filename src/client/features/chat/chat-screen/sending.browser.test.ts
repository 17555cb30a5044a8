/*
 * Follows a message in the browser from the reply box to the stored transcript, and checks that
 * its text is neither lost nor shown twice when sending fails, the chat is closed or archived, or
 * the agent is stopped. Each test opens a scene and then steers the page through objects on
 * `window`. Setting `view.wait` before a send holds it back until `view.release`, which leaves
 * time to act in between. Polls wait for what is still to come, while plain expectations check
 * what must already be true.
 */
import { expect, test } from 'vitest'
import { openChat, sent } from '../../../../../tests/browser/open-chat.ts'

test('a message sent twice appears twice until both are stored, and an older message with the same text replaces neither', async () => {
  // This scene has an older "go" far up, which isn't loaded at first. Hence two bubbles after
  // sending and three after scrolling.
  const { bubbles, page, send } = await openChat('LongChat')
  await send('go')
  await send('go')
  await expect.poll(() => bubbles('go').count()).toBe(2)
  await expect.poll(() => sent(page)).toEqual(['go', 'go'])
  // The old message arrives with a page of older turns.
  await page.getByRole('region', { name: 'Messages' }).hover()
  // The wheel acts on what is under the pointer, so the hover has to come first.
  await page.mouse.wheel(0, -20_000)
  await expect.poll(() => bubbles('go').count()).toBe(3)

  const thinking = page.locator('[data-slot=thinking-row]')
  // Stores one "go" per call. The count stays at three because the stored message takes the place
  // of one that was being sent.
  const store = () => page.evaluate(() => window.main.wrote(window.session.user('go', { createdAt: new Date() })))
  await store()
  await thinking.waitFor({ state: 'attached' })
  expect(await bubbles('go').count()).toBe(3)
  await page.evaluate(() => {
    window.main.work(true)
    window.main.work(false)
  })
  // The other message is still being sent, so the chat is working.
  await page.waitForTimeout(300)
  // The fixed wait gives a wrong removal time to happen. A poll for one row would pass at once on
  // the row that was there before.
  expect(await thinking.count()).toBe(1)
  await store()
  await expect.poll(() => thinking.count()).toBe(0)
  expect(await bubbles('go').count()).toBe(3)
})

test('a failed message returns above newer text, and the messages behind it keep their order', async () => {
  const { box, bubbles, page, send, toasts } = await openChat('Chat', { expectedErrors: /disk is full/ })
  await page.evaluate(() => {
    window.view.wait = true
    window.main.refuse('first')
  })
  await send('first')
  await page.evaluate(() => (window.view.wait = false))
  await send('second')
  await page.waitForTimeout(100)
  // The second message isn't held back itself, as waiting was switched off before it was sent. It
  // must still not overtake the first.
  expect(await sent(page)).toEqual([])
  await page.keyboard.type('a third, not')
  await page.evaluate(() => window.view.release())
  // The refused message is listed too, because its request was made before the refusal came.
  await expect.poll(() => sent(page)).toEqual(['first', 'second'])
  await toasts.getByText('Couldn’t send your message').waitFor()
  await page.keyboard.type(' sent yet')
  // The failed text goes above what was typed meanwhile, and the caret stays in the newer text, so
  // " sent yet" continues that line.
  expect(await box.innerText()).toMatch(/^first\s+a third, not sent yet$/)
  expect(await toasts.count()).toBe(1)
  expect(await bubbles('first').count()).toBe(0)
  expect(await bubbles('second').count()).toBe(1)
  // The marked places were only sent with the second message.
  expect(await page.evaluate(() => window.marked.sent)).toBe(1)
  // One draft contains everything, and none is still reserved.
  await expect
    .poll(() => page.evaluate(() => window.drafts()))
    .toMatchObject([{ chatId: expect.any(String), words: 'first\na third, not sent yet' }])
})

test('an unfinished reply, or one that failed while the chat was closed, is there when the chat is opened again', async () => {
  const { box, page, send } = await openChat('Chat', { expectedErrors: /disk is full/ })
  await page.keyboard.type('half a thou')
  // Waiting for "Closed" makes sure that the screen is gone before it is opened again; otherwise
  // the text might simply never have left the box.
  await page.evaluate(() => window.openTab(false))
  await page.getByText('Closed').waitFor()
  await page.evaluate(() => window.openTab(true))
  await expect.poll(() => box.innerText()).toBe('half a thou')

  await page.evaluate(() => {
    window.view.wait = true
    window.main.refuse('a thought')
  })
  await send('a thought')
  await page.evaluate(() => window.openTab(false))
  await page.getByText('Closed').waitFor()
  await page.evaluate(() => window.openTab(true))
  await box.click()
  await page.keyboard.type('another')
  await page.evaluate(() => window.view.release())
  await page.getByText('Another reply: a thought').waitFor()
  // The box already has new words when the send fails, so the failed text is offered beside it and
  // not mixed in.
  expect(await box.innerText()).toBe('another')
  await page.getByRole('button', { name: 'Bring it back' }).click()
  // Bringing one back swaps the two: the text from the box becomes the other reply, and a second
  // click swaps them again.
  await expect.poll(() => box.innerText()).toBe('a thought')
  await page.getByText('Another reply: another').waitFor()
  // Both are written by now, so no draft changes.
  await page.getByRole('button', { name: 'Bring it back' }).click()
  await page.getByText('Another reply: a thought').waitFor()
  expect(await box.innerText()).toBe('another')
})

test('the agent can be stopped while it works, and the chat says so until it has stopped', async () => {
  const { page, send } = await openChat()
  await send('go on')
  await page.evaluate(() => window.main.work(true))
  // Measured before the click, since the button has no place once it is gone.
  const place = await page.getByRole('button', { name: 'Stop' }).boundingBox()
  await page.getByRole('button', { name: 'Stop' }).click()
  await expect.poll(() => page.evaluate(() => window.main.calls)).toContain('stop')
  await page.evaluate(() => window.main.work(false))
  await expect.poll(() => page.getByRole('button', { name: 'Stop' }).count()).toBe(0)
  // A second click at the same place must not hit what has moved up.
  const under = ({ height, width, x, y }: NonNullable<typeof place>) =>
    [x + 1, x + width - 1].map((at) => document.elementFromPoint(at, y + height / 2)?.closest('button')?.textContent)
  // Looks one pixel inside the left and right edges of the old button, at half its height.
  // Undefined twice means that no button is there now.
  expect(await page.evaluate(under, place!)).toEqual([undefined, undefined])
})

test('the notice about an archived chat shows how to restore it', async () => {
  const { page, toasts } = await openChat('Chat', { size: { width: 700, height: 700 } })
  await page.evaluate(() => window.archive())
  // The free space in pixels between the notice and the line below it. A notice at 600 with a
  // height of 40 above a line at 660 leaves 20; an overlap gives a negative number.
  const gap = async () => {
    const [notice, foot] = [await toasts.getByText('Archived').boundingBox(), await page.getByText('This chat is archived.').boundingBox()]
    return foot!.y - (notice!.y + notice!.height)
  }
  await page.getByText('This chat is archived.').waitFor()
  await expect.poll(gap).toBeGreaterThan(8)
})

test('an unfinished reply is in its box again once its chat is unarchived, but a sent one is not', async () => {
  const { box, page, send, toasts } = await openChat()
  const thereAndBack = async () => {
    await page.evaluate(() => window.archive())
    await page.getByText('This chat is archived.').waitFor()
    await toasts.filter({ hasText: 'Archived' }).getByRole('button', { name: 'Undo' }).click()
    await box.waitFor()
  }
  await box.fill('half a thought')
  await thereAndBack()
  expect(await box.innerText()).toBe('half a thought')
  // The caret has to be at the end, or the new words would land elsewhere in the restored text.
  await box.press('ControlOrMeta+End')
  await page.keyboard.type(' more')
  // A list of exactly one: typing after the return goes on in the same draft and doesn't begin
  // another.
  await expect.poll(() => page.evaluate(() => window.drafts())).toMatchObject([{ words: 'half a thought more' }])
  await send('all of it')
  await thereAndBack()
  // Trimmed because an empty editor can still report a line break as its text.
  expect((await box.innerText()).trim()).toBe('')
})

test('if the window’s context cannot be read, the message is kept with its text', async () => {
  const { box, page, send, toasts } = await openChat('Chat', { expectedErrors: /no view/ })
  await page.evaluate(() => (window.view.wait = true))
  await send('hello')
  // Releasing with a reason makes the held reading fail, so the message stops before any request
  // is made.
  await page.evaluate(() => window.view.release('no view'))
  await toasts.getByText('Couldn’t send your message').waitFor()
  expect([await box.innerText(), await sent(page)]).toEqual(['hello', []])
  expect(await page.getByRole('button', { name: 'Stop' }).count()).toBe(0)
})

test('the message that started a chat stays in place while more are sent, until it is stored', async () => {
  const { bubbles, page, send } = await openChat('StartedChat')
  const top = async () => (await bubbles('Hello there').boundingBox())?.y
  const before = await top()
  await send('And one more thing')
  await bubbles('And one more thing').waitFor()
  // Compares heights on the screen: sending another message must not move the first one.
  expect(await top()).toBe(before)
  await page.evaluate(() => window.main.wrote(window.session.user('Hello there', { createdAt: new Date() })))
  await page.waitForTimeout(200)
  // The stored message replaces the one shown since the start, so there is still one bubble, at
  // the same height.
  expect([await bubbles('Hello there').count(), await bubbles('And one more thing').count(), await top()]).toEqual([1, 1, before])
})
