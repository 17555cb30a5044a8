/*
 * Drives the Places scene in a real browser with key presses and compares what its fields and
 * editors hold after undo, redo, cut and paste. Boxes are found by accessible name and read
 * through one helper, so the same expectations serve form fields and editable elements. Callbacks
 * given to evaluate run inside the page, where they reach the globals that the scene puts on the
 * window.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'
import { STEP_PAUSE_MS } from '../../../shared/undo-steps.ts'
import type { toast as toastObject } from '../ui/toast/index.ts'

/**
 * Types for globals that exist only in the page. Outside an evaluate callback, using one would
 * throw a ReferenceError.
 */
declare const toast: typeof toastObject
declare const ended: string[]
declare function pressUndoKey(way: 'undo' | 'redo'): void

const box = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
/** Without the empty line that an editor draws after its text. */
const textOf = (page: Page, name: string) =>
  box(page, name).evaluate((field) =>
    field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
      ? field.value
      : (field as HTMLElement).innerText.replaceAll('\n\n', '\n').replace(/\n$/, ''),
  )

test.each(['Prose', 'Code', 'Note'])(
  'in %s, undo takes back text typed without a pause step by step, and redo repeats it',
  async (name) => {
    const page = await openScene(import.meta.url, 'Places')
    await box(page, name).click()
    await page.keyboard.type('We leave early. Then we play\nuntil the last of them has gone home')
    const states = [await textOf(page, name)]
    // Four presses give five states, since the full text counts as the first.
    for (const key of Array<string>(4).fill('Control+z')) {
      await page.keyboard.press(key)
      states.push(await textOf(page, name))
    }
    // Trimming leaves open on which side of a step's border the space or line break falls.
    expect(states.map((text) => text.trimEnd())).toEqual([
      'We leave early. Then we play\nuntil the last of them has gone home',
      'We leave early. Then we play\nuntil the last of them',
      'We leave early. Then we play',
      'We leave early.',
      '',
    ])
    for (let steps = 0; steps < 4; steps++) await page.keyboard.press('Control+Shift+Z')
    expect(await textOf(page, name)).toBe(states[0])
    // The field's owner has heard of every step.
    expect(await page.locator('output').textContent()).toBe(name === 'Note' ? states[0] : '')
  },
)

test('undo, cut and paste only change what has the focus, whatever was written last', async () => {
  const page = await openScene(import.meta.url, 'Places')
  // Prose is written last, so an undo that belongs to the whole window would show up there first.
  for (const name of ['Name', 'Note', 'Code', 'Prose']) {
    await box(page, name).click()
    await page.keyboard.insertText(name)
  }
  const texts = async () => [
    await textOf(page, 'Name'),
    await textOf(page, 'Note'),
    await textOf(page, 'Code'),
    await textOf(page, 'Prose'),
  ]
  const all = ['Name', 'Note', 'Code', 'Prose']
  await page.keyboard.press('Control+a')
  // Puts the word Prose on the clipboard while it is selected, so that a stray paste or cut below
  // would have something to change.
  await page.keyboard.press('Control+c')
  // Focused rather than clicked, because a click would empty Note.
  await page.getByRole('button', { name: 'Clear' }).focus()
  for (const key of ['Control+z', 'Control+x', 'Control+v', 'Delete', 'Control+y']) await page.keyboard.press(key)
  expect(await texts()).toEqual(all)
  await page.locator('#prose').evaluate((element) => element.setAttribute('hidden', ''))
  await page.evaluate(() => pressUndoKey('undo'))
  await page.keyboard.press('Control+z')
  await box(page, 'Name').focus()
  await page.keyboard.press('Control+z')
  // The first press has already emptied Name. This one finds nothing more to undo and must not
  // move on to another field.
  await page.keyboard.press('Control+z')
  // Role locators skip hidden elements, so Prose has to be shown again before its text can be
  // read.
  await page.locator('#prose').evaluate((element) => element.removeAttribute('hidden'))
  expect(await texts()).toEqual(['', 'Note', 'Code', 'Prose'])
  // A menu does the same.
  await page.evaluate(() => pressUndoKey('redo'))
  await box(page, 'Code').focus()
  await page.evaluate(() => pressUndoKey('undo'))
  expect(await texts()).toEqual(['Name', 'Note', '', 'Prose'])
})

// Each row has a title, the input, and the text expected after each undo in turn. After one
// Backspace, the slip still belongs to its step, so a single undo empties the field. Three of them
// are a step of their own, so the first undo brings back 'We leave early' and the second leaves
// nothing.
test.each([
  ['a slip that is mended', ['helo', 'Backspace', 'lo'], ['']],
  ['a deleted end', ['We leave early', 'Backspace', 'Backspace', 'Backspace'], ['We leave early', '']],
  ['deleted words, and what came after them', ['One two three', 'Control+Backspace', 'Control+Backspace', 'more'], ['One two three', '']],
  ['a letter that is deleted after a pause', ['hello', 'pause', 'Backspace'], ['hello', '']],
  ['what is typed a while after a deletion', ['hello', 'Control+a', 'Delete', 'pause', 'bye'], ['', 'hello', '']],
  ['a text that is typed over', ['hello', 'Control+a', 'bye'], ['hello', '']],
])('in a field, undo tells apart %s', async (_, keys, states) => {
  const page = await openScene(import.meta.url, 'Places')
  await box(page, 'Note').click()
  for (const key of keys) {
    // Besides 'pause', a single capitalised word such as Backspace, or anything with a plus such
    // as Control+a, is pressed as a key. 'We leave early' has spaces, so it is typed.
    if (key === 'pause') await page.waitForTimeout(STEP_PAUSE_MS)
    else if (/^[A-Z]\w+$|\+/.test(key)) await page.keyboard.press(key)
    else await page.keyboard.type(key)
  }
  for (const state of states) {
    await page.keyboard.press('Control+z')
    expect(await textOf(page, 'Note')).toBe(state)
  }
})

test('what the app puts into a field is no step of the person’s', async () => {
  const page = await openScene(import.meta.url, 'Places')
  await box(page, 'Note').click()
  await page.keyboard.type('sent')
  await page.getByRole('button', { name: 'Clear' }).click()
  await box(page, 'Note').click()
  // Clear has changed the value from 'sent' to an empty one without typed input. The recorded
  // value no longer matches, so the field starts an empty history and 'sent' can't come back.
  await page.keyboard.press('Control+z')
  expect(await textOf(page, 'Note')).toBe('')
  await page.keyboard.type('next')
  await page.keyboard.press('Control+z')
  expect(await textOf(page, 'Note')).toBe('')
})

test('with nothing else to undo, the key takes back what the newest notice offers, but not what an undo raised', async () => {
  const page = await openScene(import.meta.url, 'Places')
  await page.evaluate(() => {
    // The handlers write to a list in the page, which shows which notices were taken back and in
    // what order.
    const offer = (name: string) => ({ action: { label: 'Undo', onClick: () => void ended.push(name) }, duration: 60_000 })
    toast('First', offer('first'))
    toast('Second', offer('second'))
    toast('Other', { action: { label: 'Open', onClick: () => void ended.push('opened') }, duration: 60_000 })
  })
  await page.getByText('Other').waitFor()
  const said = () => page.evaluate(() => ended.join())
  await box(page, 'Prose').click()
  await page.keyboard.type('x')
  // The first press removes the x. The other two find only something to redo, so the editor keeps
  // the key and no notice is touched.
  for (let presses = 0; presses < 3; presses++) await page.keyboard.press('Control+z')
  expect([await said(), (await textOf(page, 'Prose')).trim()]).toEqual(['', ''])
  await page.getByRole('button', { name: 'Clear' }).focus()
  await page.keyboard.press('Control+z')
  // The newest notice, Other, is passed over because its action isn't an undo.
  await expect.poll(said).toBe('second')
  await page.evaluate(() => void toast('Back', { action: { label: 'Undo', isOfUndo: true, onClick: () => void ended.push('redone') } }))
  await page.getByText('Back').waitFor()
  await page.locator('[data-visible=true]', { hasText: 'First' }).waitFor()
  await page.keyboard.press('Control+z')
  // Two presses add just one entry: the first takes back First, and the second finds nothing left,
  // as Back is marked as coming from an undo.
  await page.keyboard.press('Control+z')
  expect(await said()).toBe('second,first')
})
