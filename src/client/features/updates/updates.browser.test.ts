/*
 * Runs the update interface in a real browser against the scripted updater. The tests play the
 * server: they push a status or settle a pending install through the global `updater`, then wait
 * for what the page shows. Steps within a test build on each other, because the status and the
 * list of requests carry over from one to the next.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openScene } from '../../../../tests/browser/open-scene.ts'
import type { InstallOutcome, UpdateStatus } from '../../../shared/updates.ts'

/**
 * The script is sent as text and evaluated in the page. JSON is also a valid JavaScript
 * expression, so the value can be written straight into the call.
 */
const tell = (page: Page, status: UpdateStatus) => page.evaluate(`updater.tell(${JSON.stringify(status)})`)
const answer = (page: Page, outcome: InstallOutcome) => page.evaluate(`updater.answerInstall(${JSON.stringify(outcome)})`)
const corner = (page: Page) => page.locator('[data-part=corner]')

test('the corner shows an update that the person asked about, or that is ready, and a click installs it', async () => {
  const page = await openScene(import.meta.url, 'Updates', { expectedErrors: /Couldn’t install the update/ })
  const about = page.locator('[data-setting=version]')
  await about.getByText('This version doesn’t update itself.').waitFor()
  expect(await about.getByRole('button', { name: 'Check for updates' }).count()).toBe(0)
  // The same status is told twice, and only `notifyUser` differs. Without it the corner stays
  // empty, and with it the badge appears.
  expect(await corner(page).getByRole('button').count()).toBe(0)
  await tell(page, { type: 'inactive', notifyUser: true })
  await corner(page).getByRole('button', { name: 'Tesselwick can’t update itself' }).waitFor()

  await tell(page, { type: 'not-available', notifyUser: false })
  // Focus is set before the check starts, to prove below that the same button stays in place and
  // keeps it while disabled. Replacing the button would throw keyboard users back to the start of
  // the page.
  await about.getByRole('button', { name: 'Check for updates' }).focus()
  await tell(page, { type: 'checking', notifyUser: false })
  const checking = about.getByRole('button', { name: 'Checking...' })
  expect(await checking.isDisabled()).toBe(true)
  expect(await checking.evaluate((button) => button === document.activeElement)).toBe(true)
  // A check that the person didn't ask for shows in Settings but not in the corner. The download
  // that follows shows in both cases.
  expect(await corner(page).getByRole('button').count()).toBe(0)
  await tell(page, { type: 'downloading', progress: 40 })
  await corner(page).getByRole('button', { name: 'Downloading update' }).waitFor()
  await tell(page, { type: 'downloaded', version: '2.4.0' })
  const pill = corner(page).getByRole('button', { name: 'Update 2.4.0 ready' })

  // Hovering shows what the update contains. A click doesn't need that card.
  const card = page.getByText('Version 2.4.0 is ready to install', { exact: true })
  await pill.hover()
  await card.waitFor()
  await page.getByText('Tables that sort').waitFor()
  // Press and release are separate steps, because the card has to close on the press already. The
  // click, and with it the install, comes only with the release.
  await page.mouse.down()
  await expect.poll(() => card.count()).toBe(0)
  await page.mouse.up()
  const busy = corner(page).getByRole('button', { name: 'Restarting to update' })
  await busy.waitFor()
  // The preceding search for a newer release isn't shown as a check.
  await tell(page, { type: 'checking', notifyUser: true })
  // Settings and the corner differ here on purpose: the install is still unanswered, so the corner
  // keeps saying that it restarts.
  await about.getByRole('button', { name: 'Checking...' }).waitFor()
  expect(await busy.count()).toBe(1)
  // Settles the install that the click on the pill began. The next version then has to be reported
  // as downloaded before it can be installed.
  await answer(page, { type: 'deferred', version: '2.5.0' })
  await page.getByText('Getting version 2.5.0 instead').waitFor()
  await tell(page, { type: 'downloaded', version: '2.5.0' })

  await about.getByRole('button', { name: 'Install now' }).click()
  await about.getByRole('button', { name: 'Restarting...' }).waitFor()
  // A failed answer shows its message and leaves the update installable, so the same button can be
  // pressed again.
  await answer(page, { type: 'failed', message: 'The update isn’t signed by its publisher.' })
  await page.getByText('The update isn’t signed by its publisher.').waitFor()
  await about.getByRole('button', { name: 'Install now' }).click()
  await answer(page, { type: 'installing' })
  // A failure may come after the answer.
  await tell(page, { type: 'error', message: 'The disk is full.', notifyUser: true })
  await about.getByRole('link', { name: 'Download manually' }).waitFor()
  // Pressing the failed badge checks for updates again. It doesn't retry the install.
  await corner(page).getByRole('button', { name: 'Update failed: The disk is full.' }).click()
  // One install from the pill and two from Settings, then the check from the failed badge. The
  // order matters too.
  await expect.poll(() => page.evaluate('updater.asked')).toEqual(['install', 'install', 'install', 'check'])

  await about.getByRole('button', { name: 'What’s new' }).click()
  expect(await page.evaluate('opened')).toEqual(['/release-notes'])
})

test('the release notes start with the version that is ready, and include everything new since the last one', async () => {
  const page = await openScene(import.meta.url, 'AfterUpdate', {
    file: './release-notes/release-notes.scenes.tsx',
    expectedErrors: /ERR_|media\.example/,
  })
  const headings = () => page.getByRole('heading', { level: 2 }).allTextContents()
  await page.getByText('New since version 2.0.0').waitFor()
  await page.getByText(/ · Your version$/).waitFor()
  await page.locator('code', { hasText: 'Ctrl+Z' }).waitFor()
  // The scene runs 2.2.0 and was updated from 2.0.0. `planPage` therefore shows 2.2.0 and 2.1.0 in
  // full and folds 2.0.0, whose text appears only after the click.
  expect(await page.getByRole('article').count()).toBe(2)
  const folded = page.getByRole('button', { name: 'Version 2.0.0' })
  await folded.click()
  await page.getByText('Everything.').waitFor()

  const check = page.getByRole('button', { name: 'Check for updates' })
  // The scripted updater starts as inactive, and there is nothing to check with until another
  // status arrives.
  expect(await check.count()).toBe(0)
  await tell(page, { type: 'not-available', notifyUser: true })
  await check.click()
  await page.getByText('You’re on the newest version').waitFor()
  await tell(page, { type: 'downloading', progress: 10 })
  expect(await page.getByRole('button', { name: 'Downloading…' }).isDisabled()).toBe(true)

  await tell(page, { type: 'downloaded', version: '9.0.0' })
  await page.getByRole('button', { name: 'Restart to update' }).click()
  // Once a restart is requested, neither of these statuses may change the button back, since the
  // install hasn't been answered.
  for (const type of ['checking', 'installing'] as const) {
    await tell(page, { type, notifyUser: true })
    expect(await page.getByRole('button', { name: 'Restarting…' }).isDisabled()).toBe(true)
  }
  // Version 9.0.0 isn't in the list of releases, yet its heading still comes first.
  expect((await headings())[0]).toBe('Version 9.0.0 is ready to install')
})

test('unreadable release notes can be requested again with a click', async () => {
  const page = await openScene(import.meta.url, 'Away', { file: './release-notes/release-notes.scenes.tsx', expectedErrors: /ERR_|media/ })
  const again = page.getByRole('alert').getByRole('button', { name: 'Try again' })
  await again.waitFor()
  // This only changes how the server answers. The list is requested again by the click.
  await page.evaluate('service.isAway = false')
  await again.click()
  // Without a version that the app was updated from, only the running release is shown in full.
  await expect.poll(() => page.getByRole('article').count()).toBe(1)
})
