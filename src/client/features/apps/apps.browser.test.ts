/*
 * Drives the Apps scenes in a browser and checks both what they show and which calls they make. A
 * test opens a scene by its export name, acts through roles and visible text, and usually ends a
 * step by draining the shared `calls` list and comparing it in full. A drain empties the list, so
 * a comparison covers just the calls since the drain before it. That makes the order of steps
 * matter, and an unexpected extra call fails the next comparison.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { sharedScene } from '../../../../tests/browser/open-scene.ts'

/**
 * The scenes put both members on `globalThis`, which is how functions evaluated inside the page
 * can reach them.
 */
type Scene = typeof globalThis & { calls: unknown[]; stand: (slug: string, status: string) => void }
/** The scenes have no icons. */
const options = { expectedErrors: /status of 404|ERR_NAME_NOT_RESOLVED|ERR_UNKNOWN_URL_SCHEME/ }
/**
 * `splice(0)` returns the recorded calls and empties the same array in one step. The array must be
 * emptied in place, because the scene's handlers keep pushing into it.
 */
const calls = (page: Page) => page.evaluate(() => (globalThis as Scene).calls.splice(0))

test('the screen shows the workspace’s apps, and connects those found by a search', async () => {
  const page = await sharedScene(import.meta.url, 'Place', options)
  // A locator is looked up again at each use, so this one still works after the search has
  // replaced the list and Escape has brought it back.
  const own = page.getByRole('list', { name: 'Your apps' }).getByRole('button')
  await own.filter({ hasText: 'Tallyfold' }).getByText('Needs a sign-in').waitFor()
  // The scene's history holds four pages. The one on news.test belongs to no app, which leaves
  // three.
  expect(await page.getByRole('list', { name: 'Recently opened' }).getByRole('button').count()).toBe(3)
  await own.filter({ hasText: 'Kitecrate' }).click({ modifiers: ['ControlOrMeta'] })
  await page.getByRole('button', { name: 'Connect Merelbank' }).click()
  // The click with a modifier opens a tab behind the current one. The scene answers `setUp` for
  // merelbank with the slug `merelbank-2`, and the screen that opens must be the one from the
  // answer, not the one that was asked for.
  await expect
    .poll(() => calls(page))
    .toEqual([
      ['openScreen', '/apps/kitecrate', { behind: true, newTab: true }],
      ['setUp', { slug: 'merelbank' }],
      ['openScreen', '/apps/merelbank-2'],
    ])

  await page.getByRole('button', { name: 'Add app' }).click()
  await page.keyboard.type('Ferry')
  await page.getByText('Connect “Ferry” anyway').waitFor()
  await page.getByRole('button', { name: 'Connect Ferrygram' }).click()
  // For ferrygram the scene answers `needs-agent`, so no screen opens and the request goes to a
  // chat instead.
  await expect
    .poll(() => calls(page))
    .toEqual([
      ['setUp', { slug: 'ferrygram' }],
      ['ask', 'Connect [Ferrygram](tesselwick://app/ferrygram)'],
    ])
  await page.getByRole('textbox').fill('dayloom')
  // Both Dayloom accounts have the same name, so the second row is recognised by its account.
  const found = page.getByRole('list', { name: 'Found apps' }).getByRole('listitem')
  await expect.poll(() => found.count()).toBe(4)
  expect(await found.nth(1).textContent()).toContain('board@choir.example')
  await page.getByRole('textbox').fill('Abacus & Co')
  await page.getByText('“Abacus & Co” isn’t listed').waitFor()
  // No service has this text in its name. The scene finds Merelbank just through the search by
  // meaning, which looks for “savings”.
  await page.getByRole('textbox').fill('where my savings are')
  await page.getByText('Connect “where my savings are” anyway').waitFor()
  await page.getByRole('button', { name: 'Connect Merelbank' }).waitFor()
  // The words are in another order than in the app's name, and the button says Open because the
  // workspace already has this app.
  await page.getByRole('textbox').fill('council ledger')
  await page.getByRole('button', { name: 'Open Ledger of the parish council' }).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('heading', { name: 'Money and shops' }).waitFor()

  await own.filter({ hasText: 'Postwren' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Name this account…' }).click()
  await page.getByRole('textbox', { name: 'Account name' }).fill('  me@home.test ')
  await page.keyboard.press('Enter')
  // The spaces around the typed account are gone from the call.
  await expect.poll(() => calls(page)).toEqual([['nameAccount', { account: 'me@home.test', slug: 'postwren' }]])
  await own.filter({ hasText: 'Postwren' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Rename…', exact: true }).click()
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill(' ')
  // A name of spaces alone can't be saved, while “ Letters ” is saved without its spaces. `exact`
  // matters for this field: Playwright otherwise matches parts of names in any case, so “Name”
  // would also fit “Account name”.
  expect(await page.getByRole('button', { name: 'Save' }).isDisabled()).toBe(true)
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill(' Letters ')
  await page.keyboard.press('Enter')
  await expect.poll(() => calls(page)).toEqual([['rename', { name: 'Letters', slug: 'postwren' }]])

  await page.setViewportSize({ width: 760, height: 600 })
  // A difference of 0 means that nothing sticks out sideways at this width.
  expect(await page.locator('[data-keyboard-home]').evaluate((place) => place.scrollWidth - place.clientWidth)).toBe(0)
})

test('an app’s page reads what it can by itself, and describes the rest', async () => {
  const page = await sharedScene(import.meta.url, 'Page', options)
  await page.getByRole('button', { name: 'Parents’ evening about the tour' }).click()
  await page.getByText('School library, first floor').waitFor()
  // The list is read without a click, since `list_events` needs no arguments. Choosing the second
  // event then passes its id, e2, as the `event_id` that `get_event` requires.
  expect(await calls(page)).toEqual([
    ['read', { args: {}, slug: 'dayloom', tool: 'list_events' }],
    ['read', { args: { event_id: 'e2' }, slug: 'dayloom', tool: 'get_event' }],
  ])
  // A list of records is summed up by its first three titles and its length, here four guests.
  // Each guest has a name and an answer, hence “2 fields” in the next step.
  await page.getByRole('button', { name: 'Jonas Peeters, Pia Hendrickx, Bart Claes, … (4)' }).click()
  await page.getByRole('button', { name: 'Lies Maes · 2 fields' }).waitFor()
  await page.getByRole('button', { name: 'Show all' }).click()
  await page.getByRole('button', { name: 'dayloom.test/e/parents-evening' }).click()
  await page.getByRole('button', { name: 'Delete event' }).click()
  await page.getByText('Changes things in Dayloom. Runs only when you ask in a chat.').waitFor()
  await page.getByRole('button', { name: 'Ask', exact: true }).click()
  await page.getByRole('button', { name: 'maren@lindqvist.example' }).click()
  await page.getByRole('menuitem', { name: 'board@choir.example' }).click()
  // `delete_event` isn't a read, so Ask only hands a mention of the app to a chat, with a space
  // after it for the person's own words. No `read` call for it may appear here.
  expect(await calls(page)).toEqual([
    ['openPage', 'https://dayloom.test/e/parents-evening', { newTab: true }],
    ['ask', '[Dayloom](tesselwick://app/dayloom) '],
    ['openScreen', '/apps/dayloom-2'],
  ])

  // In a narrow window, a tool replaces the list, and the focus moves with it.
  await page.setViewportSize({ width: 560, height: 480 })
  // Gives the text of whatever has the focus, which shows where the keyboard would act next.
  const holder = () => page.evaluate(() => document.activeElement?.textContent)
  await page.getByRole('button', { name: 'All that Dayloom does' }).click()
  await page.getByRole('button', { name: /^Calendars/ }).press('Enter')
  // Enter moves the focus to the way back, and Escape returns it to the tool that was opened. The
  // description there has lost the asterisks that it has in the scene.
  expect(await holder()).toBe('All that Dayloom does')
  await page.keyboard.press('Escape')
  expect(await holder()).toContain('Lists the calendars you can see.')
  await expect.poll(() => calls(page)).toEqual([['read', { args: {}, slug: 'dayloom', tool: 'list_calendars' }]])

  // The next person who signs in may have another account.
  await page.evaluate(() => (globalThis as Scene).stand('dayloom', 'needs-sign-in'))
  // Waiting for this heading makes sure that the page has shown the signed-out state before the
  // app is connected again. Without the wait, the page might see both changes as none.
  await page.getByRole('heading', { name: 'Sign in to Dayloom' }).waitFor()
  await page.evaluate(() => (globalThis as Scene).stand('dayloom', 'connected'))
  // The list must be read anew after the sign-in, not shown from the earlier answer.
  await expect.poll(() => calls(page)).toEqual([['read', { args: {}, slug: 'dayloom', tool: 'list_events' }]])
})

test('removing or disconnecting a web app says that its sign-in stays in the browser, and offers to sign out', async () => {
  const page = await sharedScene(import.meta.url, 'PageOfSite', options)
  // The two addresses are the app's endpoint and its sign-in page, as the scene gives them.
  const signedOut = ['signOut', { addresses: ['https://altolist.test', 'https://altolist.test/login'] }]
  const choose = async (item: string) => {
    await page.getByRole('button', { name: 'More for Altolist' }).click()
    await page.getByRole('menuitem', { name: item }).click()
  }
  await choose('Disconnect on this computer')
  await page.getByText('You’re still signed in to altolist.test in Tesselwick’s browser, and agents can work there.').waitFor()
  await page.getByRole('button', { name: 'Sign out' }).click()
  // Waits by length, without draining. Two calls are expected one after the other, and draining
  // between them would lose the first.
  const called = (times: number) => expect.poll(() => page.evaluate(() => (globalThis as Scene).calls.length)).toBe(times)
  await called(2)
  expect(await calls(page)).toEqual([['disconnect', { slug: 'altolist' }], signedOut])
  await choose('Remove…')
  // Later lookups stay within the dialog, so the same words elsewhere on the page can't match.
  const dialog = page.getByRole('alertdialog')
  await dialog.getByText('You’re still signed in to altolist.test').waitFor()
  await dialog.getByRole('checkbox', { name: 'Sign out' }).click()
  await dialog.getByRole('button', { name: 'Remove' }).click()
  await called(2)
  expect(await calls(page)).toEqual([['remove', { slug: 'altolist' }], signedOut])
})

test('a connected app that no agent can describe yet offers to let one finish its guide', async () => {
  const page = await sharedScene(import.meta.url, 'PageWithoutGuide', { ...options, size: { width: 700, height: 440 } })
  await page.getByRole('button', { name: 'Let an agent finish the guide' }).click()
  // The request names the app by a link with its slug, and nothing else is called.
  expect(await calls(page)).toEqual([['ask', 'Find out what [Kitecrate](tesselwick://app/kitecrate) can do, and finish its guide.']])
})

test('a key is sent to the address that the page showed', async () => {
  const page = await sharedScene(import.meta.url, 'PageAfterWrongKey', { ...options, size: { width: 500, height: 440 } })
  await page.getByRole('button', { name: 'Use another key' }).press('Enter')
  await page.getByText('https://mcp.ledger.test', { exact: true }).waitFor()
  // Typed without choosing a field first, so the key's field must already have the focus after
  // Enter on the button.
  await page.keyboard.type(' s3cret ')
  await page.keyboard.press('Enter')
  // The origin equals the address shown above, and the key is sent without the spaces around it.
  await expect.poll(() => calls(page)).toEqual([['saveKey', { origin: 'https://mcp.ledger.test', slug: 'ledger', value: 's3cret' }]])
})

test('while the keyring is locked, an app’s page says so, and it needs nothing else', async () => {
  const page = await sharedScene(import.meta.url, 'PageWithLockedKeyring', options)
  const panel = page.getByRole('region', { name: 'Connect Kitecrate' })
  await panel.getByRole('heading', { name: 'This computer’s keyring is locked' }).waitFor()
  expect(await panel.getByRole('textbox').count()).toBe(0)
  // The scene's keyring reports itself locked once. When asked again it opens and takes the lock
  // off every app, after which the Ask button can appear.
  await panel.getByRole('button', { name: 'Try again' }).click()
  await page.getByRole('button', { name: 'Ask about Kitecrate' }).waitFor()
})

test('a further account of a website is asked for by its email address before the person signs in', async () => {
  const page = await sharedScene(import.meta.url, 'PageOfOtherAccount', { ...options, size: { width: 700, height: 440 } })
  const panel = page.getByRole('region', { name: 'Connect Postwren' })
  const email = panel.getByRole('textbox', { name: 'Email address of the other Postwren account' })
  await email.fill('Anna@post.test')
  await page.keyboard.press('Enter')
  await panel.getByText('Agents use this account already.').waitFor()
  await email.fill('choir@post.test')
  await page.keyboard.press('Enter')
  await panel.getByRole('button', { name: 'I’m signed in' }).waitFor()
  // Just one call: the address that was already in use was turned down without being saved.
  expect(await calls(page)).toEqual([['nameAccount', { account: 'choir@post.test', slug: 'postwren-2' }]])
})
