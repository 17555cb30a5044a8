/*
 * Drives the Files step hook in a real browser and compares what was drawn with what the history
 * holds. The tests open the Tab scene and call go and history on window.files inside
 * page.evaluate, so calls in one evaluate follow each other with no render between them. After
 * that, seen lets the screen settle and returns the drawn lines, each made of path, selection and
 * layout. The scene starts in the folder '' with 2024 selected, which gives ' 2024 icons'.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'
import type {} from './use-files-step.scenes.tsx'
import type { FilesWay } from './use-files-step.ts'

declare global {
  interface Window {
    /** The way of a Files screen that is no longer there. */
    late: FilesWay['go']
  }
}

/** Everything that was on screen since the last call, once nothing changes any more. */
async function seen(page: Page) {
  return page.evaluate(async () => {
    for (let frame = 0; frame < 6; frame++) await new Promise(requestAnimationFrame)
    // The splice runs first and leaves the last line in the array, which concat then adds to the
    // result. So [A, B] is returned whole and [B] stays: the next call begins with the line still
    // on screen, and a result of one line means that nothing changed.
    return window.files.drawn.splice(0, window.files.drawn.length - 1).concat(window.files.drawn)
  })
}

test('steps are on screen at once, and Back restores the folder, layout and selection without showing anything else', async () => {
  const page = await openScene(import.meta.url, 'Tab')
  expect(await seen(page)).toEqual([' 2024 icons'])
  const steps = () => page.evaluate(() => window.files.history.length)

  // Two steps at once, with a selection between them.
  await page.evaluate(() => {
    const { go } = window.files
    go({ type: 'walk', path: 'Docs/' })
    go({ type: 'select', path: 'Docs/plans/' })
    go({ type: 'setLayout', view: 'list' })
    // The last chosen layout, which other folders use from now on.
    window.files.arrivalView = 'list'
    go({ type: 'walk', path: 'Docs/plans/' })
  })
  expect(await seen(page)).toEqual([' 2024 icons', 'Docs/plans/  list'])
  // The entries are the start, Docs/ and Docs/plans/. Selecting and changing the layout added
  // none, and steps the tab takes itself don't count as arrivals.
  expect([await steps(), await page.evaluate(() => window.files.arrivals)]).toEqual([3, 0])

  await page.evaluate(() => window.files.history.back())
  expect(await seen(page)).toEqual(['Docs/plans/  list', 'Docs/ Docs/plans/ list'])
  await page.evaluate(() => window.files.history.back())
  // The start address named no layout. The first walk wrote icons into it before pushing, so the
  // folder returns with icons although arrivalView is now list.
  expect(await seen(page)).toEqual(['Docs/ Docs/plans/ list', ' 2024 icons'])
  expect(await page.evaluate(() => window.files.arrivals)).toBe(2)
})

test('Back also works if the router had shown nothing of a step', async () => {
  const page = await openScene(import.meta.url, 'Tab')
  await seen(page)
  // There and back at once, then Back to something that was never drawn.
  await page.evaluate(() => {
    window.files.go({ type: 'walk', path: 'Docs/' })
    window.files.go({ type: 'walk', path: '', select: '2024' })
  })
  expect(await seen(page)).toEqual([' 2024 icons'])
  await page.evaluate(() => window.files.history.back())
  // Docs/ got its own entry although it was never drawn, so Back has to draw it for the first time
  // here.
  expect(await seen(page)).toEqual([' 2024 icons', 'Docs/  icons'])
  // A step and Back within one event.
  await page.evaluate(() => {
    window.files.go({ type: 'walk', path: 'Music/' })
    window.files.history.back()
  })
  expect((await seen(page)).at(-1)).toBe('Docs/  icons')
})

test('a drop into a folder that opened during the drag can be followed by Back', async () => {
  const page = await openScene(import.meta.url, 'Tab')
  await seen(page)
  await page.evaluate(() => {
    window.files.go({ type: 'spring', path: 'Docs/' })
    window.files.go({ type: 'spring', path: 'Docs/plans/' })
  })
  expect(await seen(page)).toEqual([' 2024 icons', 'Docs/plans/  icons'])
  await page.evaluate(() => window.files.go({ type: 'endSpring', dropped: true }))
  expect(await seen(page)).toEqual(['Docs/plans/  icons'])
  await page.evaluate(() => window.files.history.back())
  // One Back leads from Docs/plans/ to the start. Docs/, which opened on the way during the drag,
  // is not a stop.
  expect(await seen(page)).toEqual(['Docs/plans/  icons', ' 2024 icons'])
})

test('rows passed with an arrow key are on screen at once, and stored once it stops or before the next step', async () => {
  const page = await openScene(import.meta.url, 'Tab')
  await seen(page)
  const written = () => page.evaluate(() => new URLSearchParams(window.files.history.location.search).get('select'))
  // All at once, without a pause in between.
  const steps = await page.evaluate(() => {
    const { go, history } = window.files
    const after = (step: () => void) => {
      step()
      return new URLSearchParams(history.location.search).get('select')
    }
    // dispatchEvent runs the listeners before it returns, so the address can be read right after
    // it.
    const press = (init: KeyboardEventInit) => dispatchEvent(new KeyboardEvent('keydown', init))
    return [
      after(() => go({ type: 'select', path: 'a' })),
      after(() => press({ key: 'ArrowDown' })),
      after(() => go({ type: 'select', path: 'b' })),
      after(() => press({ altKey: true, key: 'ArrowLeft' })),
      after(() => go({ type: 'select', path: 'c' })),
    ]
  })
  // Selecting a waits, ArrowDown lets it wait on, and b takes its place, so the address stays at
  // 2024. Alt+ArrowLeft is no walk through the rows and writes b at once, then c waits again. The
  // router puts quotes around text that would parse as a number, so they are removed.
  expect(steps.map((select) => select?.replaceAll('"', ''))).toEqual(['2024', '2024', '2024', 'b', 'b'])
  expect((await seen(page)).at(-1)).toBe(' c icons')
  await expect.poll(written).toBe('c')
})

test('what ends once the person has left Files never brings them back, nor moves them when they have returned', async () => {
  const page = await openScene(import.meta.url, 'Tab')
  await seen(page)
  const goLate = (path: string) => page.evaluate((to) => window.late({ type: 'walk', path: to }), path)
  const place = () => page.evaluate(() => window.files.history.location.href)

  await page.evaluate(() => {
    // Keeps the go of this screen, because the next Files screen puts its own on window.files.
    window.late = window.files.go
    window.files.history.push('/chats')
    // Files is still on screen.
    window.late({ type: 'walk', path: 'Docs/' })
  })
  await page.getByText('Chat').waitFor()
  await goLate('Docs/')
  expect(await place()).toBe('/chats')

  await page.evaluate(() => window.files.history.push('/files?root=~&path=Music/'))
  await expect.poll(async () => (await seen(page)).at(-1)).toBe('Music/  icons')
  // The address is a Files address again, so the check of the path would let this through. The old
  // screen's go stays without effect because that screen has been removed.
  await goLate('Docs/')
  expect((await seen(page)).at(-1)).toBe('Music/  icons')
})
