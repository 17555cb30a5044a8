/*
 * Sends made-up drag events to the scene and checks which files the window opens. The test is one
 * sequence, in which each step relies on what the earlier ones have left.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'

/** Returns whether the window accepted the drag, which the pointer then shows. */
const drop = (page: Page, onto: string, names: readonly string[]) =>
  page.getByText(onto).evaluate((target, files) => {
    const dataTransfer = new DataTransfer()
    for (const name of files) dataTransfer.items.add(new File([], name))
    if (!files.length) dataTransfer.setData('text/plain', 'words')
    // `dispatchEvent` returns false if a handler cancelled the event, and cancelling is how a
    // target accepts a drag.
    const send = (type: string) => !target.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }))
    // Both events are sent, in this order, but only the answer to `dragover` is returned.
    return [send('dragover'), send('drop')][0]
  }, names)
/**
 * `splice(0)` also empties the list, so each check sees only what was opened since the last one.
 */
const opened = (page: Page) =>
  page.evaluate(() => window.windowDrops.dropped.splice(0).map((item) => (item as { hostPath: string }).hostPath))

test('files dropped where nothing else accepts them are opened, in order', async () => {
  const page = await openScene(import.meta.url, 'Around')
  expect(await drop(page, 'Anywhere', ['b.txt', 'made here', 'a.txt'])).toBe(true)
  await expect.poll(() => opened(page)).toEqual(['/home/b.txt', '/home/a.txt'])
  await drop(page, 'Reply box', ['c.txt'])
  expect(await drop(page, 'Anywhere', [])).toBe(false)
  await page.evaluate(() => window.windowDrops.carry())
  await drop(page, 'Anywhere', ['own.txt'])
  // Nothing is being dragged any more.
  await drop(page, 'Anywhere', ['d.txt'])
  // An exact match, so it also shows that neither `c.txt` nor `own.txt` was opened.
  await expect.poll(() => opened(page)).toEqual(['/home/d.txt'])
})
