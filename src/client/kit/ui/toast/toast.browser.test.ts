/*
 * Checks toasts in a page with a real layout, which their fading, focus, timers and positions
 * depend on. Each test opens a scene, calls `toast` inside the page, and reads the result from the
 * document or from the arrays that the scene fills. The names declared below exist only in the
 * page, so they work only inside `page.evaluate`.
 */
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import type { toast as toastObject } from './index.ts'

declare const toast: typeof toastObject
declare const shown: string[]
declare const logged: unknown[][]
declare function setDeveloperMode(isOn: boolean): void
/**
 * Not from the scene: the test of background work puts it on `window`, anew for each attempt, so
 * it settles the newest one.
 */
declare function end(isDone: boolean): void

test('an error is shown once, is recorded as it was shown, and keeps its cause for developers', async () => {
  const page = await openScene(import.meta.url, 'Toasts')
  const toasts = page.locator('[data-sonner-toast]')
  await page.evaluate(() => {
    toast.error('Couldn’t show the folder', { description: 'It may have been moved.', cause: new Error('ENOENT') })
    toast.error('Couldn’t show the folder', { description: 'It may have been moved.', cause: new Error('ENOENT') })
  })
  await toasts.first().waitFor()
  expect(await toasts.count()).toBe(1)
  expect(await toasts.textContent()).not.toContain('ENOENT')
  // Both calls are recorded, although the second only replaces the first toast, whose id is the
  // title. The title has no closing punctuation, so a full stop is added before the description.
  expect(await page.evaluate(() => shown)).toEqual(Array(2).fill('Couldn’t show the folder. It may have been moved.'))
  expect(await page.evaluate(() => logged[0][0])).toBe('Couldn’t show the folder')

  await page.evaluate(() => {
    setDeveloperMode(true)
    toast.error('Still trying…', { id: 'other', cause: 'the very words' })
    toast.error('Really?', { description: 'the very words', cause: 'the very words' })
  })
  await expect.poll(() => toasts.count()).toBe(3)
  for (const title of ['Still trying…', 'Really?']) {
    // Two parts mean that the words occur exactly once. One toast has them as the detail of its
    // cause, the other as its description, where an equal cause is left out.
    expect((await toasts.filter({ hasText: title }).textContent())?.split('the very words')).toHaveLength(2)
  }
  expect(await page.evaluate(() => shown.slice(2))).toEqual(['Still trying…', 'Really? the very words'])

  // The same failure happens again while its dismissed toast fades out.
  await page.evaluate(async () => {
    const wait = (time: number) => new Promise((resolve) => setTimeout(resolve, time))
    toast.dismiss('Really?')
    await wait(100)
    // Dismissing forgot the layer's id for this title, so this toast gets a new one. Under the old
    // id, it would be dropped together with the one that is fading out.
    toast.error('Really?', { description: 'Again.' })
    await wait(500)
  })
  await expect.poll(() => toasts.filter({ hasText: 'Really?' }).allTextContents()).toEqual(['Really?Again.'])
})

test('a repeated failure is shown for its full time, even if the pointer was on the first', async () => {
  const page = await openScene(import.meta.url, 'Toasts')
  const isThere = await page.evaluate(async () => {
    const wait = (time: number) => new Promise((resolve) => setTimeout(resolve, time))
    const fail = () => toast.error('Couldn’t move', { duration: 1000 })
    const shown = () => document.querySelector('[data-sonner-toast]')
    fail()
    while (!shown()) await wait(10)
    await wait(600)
    const pointer = (type: string) => shown()?.dispatchEvent(new MouseEvent(type, { bubbles: true, relatedTarget: document.body }))
    pointer('mousemove')
    await wait(50)
    fail()
    await wait(50)
    pointer('mouseout')
    // At the second failure, about 400 of the first one's 1000 ms were left. If that timer merely
    // resumed, the toast would be gone after these 800 ms, but a restarted one still has about
    // 200.
    await wait(800)
    return shown()?.getAttribute('data-removed')
  })
  expect(isThere).toBe('false')
})

test('one toast follows a piece of work through a failure and another try to its end', async () => {
  const page = await openScene(import.meta.url, 'Toasts')
  const toasts = page.locator('[data-sonner-toast]')
  await page.evaluate(() => {
    const run = () =>
      new Promise((resolve, reject) => {
        Object.assign(window, { end: (isDone: boolean) => (isDone ? resolve(undefined) : reject(new Error('The disk is full'))) })
      })
    toast.work({ running: 'Moving', done: 'Moved', failed: 'Couldn’t move', run, onDone: () => void (document.title += ' done') })
  })
  await page.getByText('Moving').waitFor()
  expect(await page.getByRole('status', { name: 'Loading' }).count()).toBe(1)
  await page.evaluate(() => end(false))
  // The button prevents the click's default, so the toast stays open and the next attempt replaces
  // its content under the same id.
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('Moving').waitFor()
  expect(await page.getByRole('button', { name: 'Try again' }).count()).toBe(0)
  await page.evaluate(() => end(true))
  await page.getByText('Moved').waitFor()
  expect(await toasts.count()).toBe(1)
  expect(await page.title()).toBe('Scene done')
})

test('toasts appear above a reply box that they would cover, and move up as it grows, but otherwise stay in the corner', async () => {
  const page = await openScene(import.meta.url, 'OverChat', { size: { width: 900, height: 700 } })
  await page.evaluate(() => {
    toast.error('Couldn’t send your message', { description: 'It’s back in the reply box.' })
    toast('Archived', { duration: Infinity })
  })
  // Negative if the lowest toast reaches below the top of the reply box. “Archived” is the newest
  // toast, so it is the lowest.
  const gap = async () => {
    const box = await page.locator('[data-slot=composer]').boundingBox()
    const lowest = await page.locator('[data-sonner-toast]', { hasText: 'Archived' }).boundingBox()
    return box!.y - (lowest!.y + lowest!.height)
  }
  await expect.poll(gap).toBe(8)
  // Six lines make the box 60 + 6 × 24 = 204 pixels high instead of 84, so the toasts must rise by
  // 120 to keep the gap.
  await page.evaluate(() => (window as unknown as { setLines(lines: number): void }).setLines(6))
  await expect.poll(gap).toBe(8)
  const column = page.locator('[data-composer-column]')
  // The margin and the column's padding of 24 put the box at 424, exactly where the room for
  // toasts ends (68 + 356). The other style makes the column narrower than 1 pixel. Neither is in
  // the way, so the toasts return to the corner.
  for (const elsewhere of ['margin-left: 400px', 'width: 0; padding: 0']) {
    await column.evaluate((element, style) => element.setAttribute('style', style), elsewhere)
    await expect.poll(gap).toBeLessThan(-100)
    await column.evaluate((element) => element.removeAttribute('style'))
    await expect.poll(gap).toBe(8)
  }
  // A chat in a hidden tab keeps its size.
  const hide = (isHidden: boolean) =>
    page.locator('main').evaluate((tab, visibility) => void (tab.style.contentVisibility = visibility), isHidden ? 'hidden' : '')
  await hide(true)
  await expect.poll(gap).toBeLessThan(-50)
  await hide(false)
  await expect.poll(gap).toBe(8)
})

test('clicking a toast’s button closes it without dismissing it, and F8 moves the focus to it, which then returns', async () => {
  const page = await openScene(import.meta.url, 'Toasts')
  const show = () =>
    page.evaluate(() => {
      const say = (word: string) => () => void (document.title += ` ${word}`)
      toast('Archived', { action: { label: 'Undo', onClick: say('undone') }, onDismiss: say('dismissed') })
    })
  const isBack = () => page.getByLabel('Reply').evaluate((field) => field === document.activeElement)
  const isGone = () => expect.poll(() => page.getByText('Archived').count()).toBe(0)
  await page.getByLabel('Reply').focus()
  // F8 focuses the layer, the first Tab the toast, and the second its button.
  for (const keys of [
    ['F8', 'Tab', 'Tab', 'Enter'],
    ['F8', 'Tab', 'Escape'],
  ]) {
    await show()
    await page.getByText('Archived').waitFor()
    for (const key of keys) await page.keyboard.press(key)
    await isGone()
    expect(await isBack()).toBe(true)
  }
  await show()
  await page.getByText('Archived').hover()
  await page.getByRole('button', { name: 'Dismiss' }).click()
  await isGone()
  await show()
  await page.getByRole('button', { name: 'Undo' }).dblclick()
  await isGone()
  // Enter, Escape, the dismiss button and the double click leave one word each. The second click
  // of the double click is ignored, and closing by a button doesn't call `onDismiss`.
  expect(await page.title()).toBe('Scene undone dismissed dismissed undone')
})
