/*
 * Drives the Storage scene through a Playwright page and checks the words shown and the RPC calls
 * made. The scene shares two objects through `globalThis`: a test writes the next replies into
 * `answers`, clicks, then reads `calls`. A reply stays in force until it is overwritten, so a step
 * sets just what differs from the one before, and the steps of a test depend on their order. Each
 * test starts with its own `openScene` call.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../../tests/browser/open-scene.ts'

/**
 * Merges into the object the handlers read, key by key, so replies set earlier under other names
 * stay. `void` keeps the merged object from being sent back out of the page.
 */
const answer = (page: Page, answers: object) =>
  page.evaluate((given) => void Object.assign(Reflect.get(globalThis, 'answers'), given), answers)
/**
 * The log holds `[name, input]` pairs and is not emptied between steps, so counts add up over a
 * test.
 */
const callsOf = (page: Page, name: string) =>
  page.evaluate((wanted) => (Reflect.get(globalThis, 'calls') as [string, unknown][]).filter(([each]) => each === wanted), name)
/**
 * Matches by the path text or by the menu button, so the same helper finds a row that has just one
 * of the two.
 */
const row = (page: Page, name: string) =>
  page
    .locator('[data-slot=setting-row]')
    .filter({ hasText: `~/${name}` })
    .or(page.locator('[data-slot=setting-row]').filter({ has: page.getByRole('button', { name: `More for ${name}` }) }))

const REFUSED = { kind: 'refused', reason: 'unwritable' }
/**
 * Serves as a reply by itself and, with its verdict replaced, as a folder that already is a
 * workspace.
 */
const MOVABLE = { contents: 'new', path: '/disk/Tesselwick', verdict: { kind: 'movable' } }

test('a folder is opened or moved after a question, and every result is shown and keeps the page usable', async () => {
  const page = await openScene(import.meta.url, 'Storage')
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  // `first()` is needed because the words can be on the page more than once, and waiting on
  // several matches is an error in Playwright.
  const told = (words: string) => page.getByText(words).first().waitFor()
  // `movable` is neither a workspace nor a refusal, so the check ends in the “isn’t a Tesselwick
  // folder” message, which names the last part of `/disk/Other`.
  await answer(page, { pick: { path: '/disk/Other' }, checkFolder: { kind: 'movable' } })
  await press('Open another…')
  await told('“Other” isn’t a Tesselwick folder')
  await answer(page, { checkFolder: { kind: 'refused', reason: 'current' } })
  await press('Open another…')
  await told('Your Tesselwick folder is already there')
  // Without `mayBeMoved` the question about a copy is skipped and the restart question comes at
  // once.
  await answer(page, { checkFolder: { kind: 'workspace', name: 'Other' } })
  // The last reply is a bare string, which the scene throws as an error, so its text has to reach
  // the person. Each round begins with “Open another…”, which also proves that the result before
  // it brought the buttons back.
  for (const [open, words] of [
    [{ outcome: 'refused', reason: 'own-data' }, 'Tesselwick can’t open that folder'],
    [{ outcome: 'unsupported' }, 'Quit Tesselwick and open it again to switch to that folder.'],
    [{ outcome: 'canceled' }, 'Your folder wasn’t opened'],
    ['This instance is pinned', 'This instance is pinned'],
  ] as const) {
    await answer(page, { open })
    await press('Open another…')
    await press('Open and restart')
    await told(words)
  }
  // One call for each round of the loop; the two picks before it ended at the check and didn't get
  // as far as `open`.
  expect(await callsOf(page, 'open')).toHaveLength(4)
  // `canceled` returns the page to rest after each answer, so the second reply can be tried in the
  // same page.
  await answer(page, { checkFolder: { kind: 'workspace', mayBeMoved: true, name: 'Other' }, open: { outcome: 'canceled' } })
  for (const reply of ['It’s a copy', 'I moved it']) {
    await press('Open another…')
    await told('Was “Other” moved here, or is this a copy?')
    await press(reply)
    await press('Open and restart')
  }
  // The click can return before the call is logged, hence the poll. `slice(4)` drops the loop's
  // calls, and `toMatchObject` lets the input carry a `path` as well.
  await expect
    .poll(async () => (await callsOf(page, 'open')).slice(4))
    .toMatchObject([
      ['open', { isMoved: false }],
      ['open', { isMoved: true }],
    ])

  // With no `itself` in the reply, the folder is judged directly and no question about making one
  // appears.
  await answer(page, { checkPick: { folder: { ...MOVABLE, verdict: { kind: 'workspace', name: 'Other' } } } })
  await press('Move…')
  await told('“Tesselwick” already is a Tesselwick folder')
  // `itself` is the picked `/disk`, which holds files, so the person must choose between it and
  // the new `/disk/Tesselwick`.
  await answer(page, { checkPick: { folder: MOVABLE, itself: { contents: 'files', path: '/disk', verdict: { kind: 'movable' } } } })
  await press('Move…')
  // An Enter by reflex doesn't open the folder's other files to agents.
  const make = page.getByRole('button', { name: 'Make folder' })
  // Enter acts on the focused button, so the focus has to arrive before the key is pressed.
  await expect.poll(() => make.evaluate((button) => button === document.activeElement)).toBe(true)
  await page.keyboard.press('Enter')
  // The first Enter leads to the restart question, where Cancel takes the focus; the second Enter
  // therefore cancels, and no move is sent.
  await expect.poll(() => page.getByRole('button', { name: 'Cancel' }).evaluate((button) => button === document.activeElement)).toBe(true)
  await page.keyboard.press('Enter')
  expect(await callsOf(page, 'move')).toEqual([])
  await answer(page, { move: REFUSED })
  await press('Move…')
  await press('Make folder')
  await press('Move and restart')
  await told('Tesselwick can’t use that folder')
  // Comparing the whole log shows that the cancelled attempt above sent nothing and that making
  // the folder sends the new path.
  expect(await callsOf(page, 'move')).toEqual([['move', { create: true, path: '/disk/Tesselwick' }]])
  // This reply leaves the “Restarting…” notice in place of the buttons, so it has to come last in
  // this test.
  await answer(page, { move: { kind: 'relaunching' } })
  await press('Move…')
  await press('Don’t make one')
  await told('Everything else stays in “Home”')
  await press('Move and restart')
  await told('Restarting…')
  // The refused move is still first in the log, so the latest entry is taken.
  expect((await callsOf(page, 'move')).at(-1)).toEqual(['move', { create: false, path: '/disk' }])
})

test('a workspace can be opened, added, created and deleted, and a refusal is shown in its own words', async () => {
  const page = await openScene(import.meta.url, 'Storage')
  // Three rows that offer no switch, for different reasons: Home is the current one, Away is
  // unreachable and Busy is held by another process.
  for (const [name, why] of [
    ['Home', 'Open here'],
    ['Away', 'Folder not found'],
    ['Busy', 'Open in another process'],
  ]) {
    await row(page, name).getByText(why).waitFor()
    // `count()` doesn't wait, so a zero means something only after the reason has appeared in the
    // row.
    expect(await row(page, name).getByRole('button', { name: 'Switch' }).count()).toBe(0)
  }
  await answer(page, { switch: 'This instance is pinned to its workspace' })
  await row(page, 'Work').getByRole('button', { name: 'Switch' }).click()
  await page.getByText('Couldn’t switch workspaces').waitFor()
  await page.getByText('This instance is pinned to its workspace').waitFor()

  await row(page, 'Stray').getByRole('button', { name: 'Add' }).click()
  await row(page, 'Stray').getByRole('button', { name: 'Switch' }).waitFor()

  const remove = async (name: string) => {
    await page.getByRole('button', { name: `More for ${name}` }).click()
    await page.getByRole('menuitem', { name: 'Delete…' }).click()
    const asked = page.getByRole('alertdialog', { name: `Delete “${name}”?` })
    // Pressing Enter without reading deletes nothing.
    await expect
      .poll(() => asked.getByRole('button', { name: 'Cancel' }).evaluate((button) => button === document.activeElement))
      .toBe(true)
    await asked.getByRole('button', { name: 'Delete' }).click()
    // Waits for the dialog to go whether the deletion worked or was refused, so the next step
    // finds the page uncovered.
    await asked.waitFor({ state: 'detached' })
  }
  await answer(page, { remove: 'Switch to another workspace before deleting this one' })
  await remove('Home')
  await page.getByText('Switch to another workspace before deleting this one').waitFor()
  // Clears the refusal; a string left here would make the next deletion fail too.
  await answer(page, { remove: undefined })
  await remove('Work')
  // Work disappears some time after the dialog closes, hence the poll. Home must remain, as its
  // deletion was refused.
  await expect.poll(() => page.getByRole('button', { name: 'More for Work' }).count()).toBe(0)
  expect(await page.getByRole('button', { name: 'More for Home' }).count()).toBe(1)

  // Creating and opening makes two calls, so both need a reply. The new `switch` value also
  // replaces the error string set earlier in this test.
  await answer(page, { create: { id: 'new', path: '/x' }, switch: { outcome: 'canceled' } })
  await page.getByRole('button', { name: 'New workspace…' }).click()
  const dialog = page.getByRole('dialog', { name: 'New workspace' })
  // The keys go to whatever has the focus, so this also relies on the dialog focusing its name
  // field. Blanks alone don't count as a name.
  await page.keyboard.type('  ')
  expect(await dialog.getByRole('button', { name: 'Create', exact: true }).isDisabled()).toBe(true)
  await page.keyboard.type('Choir')
  await dialog.getByRole('button', { name: 'Create and open' }).click()
  await page.getByText('Switch canceled').waitFor()
  await dialog.waitFor({ state: 'detached' })
  // The field held two blanks and “Choir”; the name is sent trimmed, with grey and no copied
  // sign-ins as the untouched defaults.
  expect(await callsOf(page, 'create')).toEqual([['create', { color: 'gray', copySignIns: false, name: 'Choir' }]])
})

test('what an upgrade or a move left behind is named with its reason, can be shown and tried again, and is never offered for deletion', async () => {
  const page = await openScene(import.meta.url, 'Storage')
  const section = page.getByRole('region', { name: 'Not brought over' })
  await section.getByText('photo.jpg').waitFor()
  await section.getByText('Your account has no access to it.').waitFor()
  // The full list of buttons is compared, so an added delete button would fail here.
  expect(await section.getByRole('button').allTextContents()).toEqual(['Show in folder', 'Try again'])
  await section.getByRole('button', { name: 'Show in folder' }).click()
  await expect.poll(() => callsOf(page, 'showFileInFolder')).toEqual([['showFileInFolder', { filepath: '/disk/Old/photo.jpg' }]])
  await answer(page, { retry: 'unsupported' })
  await section.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => callsOf(page, 'retry')).toHaveLength(1)
})
