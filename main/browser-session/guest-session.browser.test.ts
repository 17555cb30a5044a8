/*
 * Runs real pages in one guest whose session has the app's rules for user agent, local files,
 * passkeys and content blocking, and checks what pages and the person then get. The setup applies
 * those rules before the guest exists, and all tests share the desktop, the window, the guest and
 * a small local site. Each test loads its own page, acts through scripts, clicks or keys, and
 * looks at the page or at arrays filled by the functions it passed in. Listeners added to the
 * shared session or guest can outlive a step, so several tests remove theirs when they finish.
 */
import { mkdirSync, renameSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { wordAtCaret } from '@tesselwick/desktop/page/word-at-caret.ts'
import { createTestHome, serveSite, startTestDesktop, type TestHome } from '@tesselwick/desktop/testing/start-test-desktop.ts'
import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { Guest } from '@tesselwick/desktop/types/guests.ts'
import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { thisDisk } from '../files/disk/disk.ts'
import { userDataViewRule } from '../files/view-rule.ts'
import { bindGuest } from '../guests/bind-guest.ts'
import { createEntry } from '../guests/guest-entry.ts'
import { guests, type GuestRecord } from '../guests/registry.ts'
import { createContentBlocking } from './content-blocking/content-blocking.ts'
import { downloadPlace } from './downloads/download-place.ts'
import { createAskedSaves } from './downloads/asked-saves.ts'
import { answerStorePage } from './extensions/answer-store-page.ts'
import { hasUnsavedInput } from './extensions/tabs/unsaved-input.ts'
import { confineLocalPagesToTheirFolder } from './guest-security/confine-local-pages.ts'
import { createLinkFollowing } from './links/follow-links.ts'
import { createPageMenus } from './page-menu.ts'
import { applyStandardUserAgent, refusePasskeys } from './session-policy/session-policy.ts'

/**
 * One rule of each sort, and the first test checks them all: block a host, hide an element on one
 * site, hide an element on all sites, and set a page's variable to a fixed value.
 */
const LIST = `||ads.localhost^
localhost##.banner
##.ad-box
localhost##+js(set, app.ads, false)`

let home: TestHome
let desktop: Desktop
let window: AppWindow
let site: Awaited<ReturnType<typeof serveSite>>
let guest: Guest
const at = (name: string) => path.join(home.folder, name)
const fileAt = (name: string) => `file://${at(name)}`

beforeAll(async () => {
  home = await createTestHome()
  desktop = await startTestDesktop(home)
  window = await desktop.windows.open({ bootValues: {} })
  // Apart from /headers, every path gets the same page, so tests can use addresses such as /menu
  // or /words freely.
  site = await serveSite(({ headers, url }, response) => {
    // Sends the request's own headers back, so that a page can compare them with what its scripts
    // see.
    if (url === '/headers') return response.end(JSON.stringify(headers))
    // Only scripts with this nonce may run, so the rule that sets app.ads has to work in spite of
    // the page's policy.
    response.setHeader('content-security-policy', `script-src 'nonce-x'`)
    // This isn't a well-formed permissions policy. Passkeys must be refused even when a site sends
    // such a header.
    response.setHeader('permissions-policy', `camera 'none'; not a policy`)
    response.end(
      `<title>Site</title><p class="banner">Ad</p><iframe src="/frame"></iframe><script nonce="x">window.app = {}; app.ads = 1</script>`,
    )
  })
  const session = desktop.capabilities.partitions!.open('pages')
  applyStandardUserAgent(session, desktop.browser)
  confineLocalPagesToTheirFolder(session, {
    disk: thisDisk,
    viewRule: () => userDataViewRule({ home: home.folder, userDataDir: at('data') }),
  })
  refusePasskeys(session)
  const request = async () => new Response(LIST)
  const lists = () => ['https://lists.test/a.txt']
  const blocking = createContentBlocking({ folder: () => home.folder, isOn: () => true, lists, logger: silentLogger, request })
  // The spy still calls the real method. It must be in place before blocking is enabled, because
  // the wait below counts the calls from here on.
  const addScript = vi.spyOn(session, 'guestScript')
  blocking.enableContentBlocking(session)
  // Waits until blocking has added its two scripts, so that they are there before the first page
  // loads.
  await vi.waitUntil(() => addScript.mock.calls.length === 2, 20_000)
  const make = `(() => {
    const { element } = createGuestElement({ id: 'page', partition: 'pages' })
    element.style = 'display:block;width:300px;height:200px'
    slot.append(element)
  })()`
  ;[guest] = await Promise.all([desktop.capabilities.guests!.claim(window, 'page'), window.run(make)])
})
afterAll(async () => {
  await desktop.stop()
  site.stop()
  await home.remove()
})

/**
 * Ignores a rejected load and waits for 'finished' instead, so a test can also load an address
 * that is refused and look at what the guest shows then.
 */
async function load(address: string) {
  const finished = new Promise<void>((resolve) => {
    const stop = guest.on('finished', () => {
      stop()
      resolve()
    })
  })
  await guest.load(address).catch(() => {})
  await finished
}
/**
 * An error in the page comes back as text, for example 'threw TypeError: …', so a failed
 * comparison shows the cause instead of undefined.
 */
async function valueOf(expression: string) {
  const asked = { expression, returnByValue: true, awaitPromise: true, userGesture: true }
  const { result, exceptionDetails } = (await guest.command('Runtime.evaluate', asked)) as {
    result: { value: unknown }
    exceptionDetails?: { exception?: { description?: string } }
  }
  return exceptionDetails ? `threw ${exceptionDetails.exception?.description?.split('\n')[0]}` : result.value
}

test('a site sees an ordinary browser without passkeys or ads, and nothing of the app', async () => {
  await load(`http://localhost:${site.port}/`)
  const brands = `navigator.userAgentData.brands.map(({ brand }) => brand).join()`
  expect(await valueOf(`navigator.userAgent + ${brands}`)).not.toMatch(/headless|controlled/i)
  const headers = JSON.parse(String(await valueOf(`fetch('/headers').then((one) => one.text())`))) as Record<string, string>
  expect(headers).toMatchObject({ 'user-agent': await valueOf('navigator.userAgent'), 'sec-ch-ua': expect.stringContaining('"Chromium"') })
  expect(headers['sec-ch-ua']).not.toContain('ControlledFrame')

  // Asks in the page and in its frame. The replacement changes the first 'document' into
  // 'frames[0].document', which is reachable because the frame has the same origin.
  const passkey = `document.featurePolicy.allowsFeature('publickey-credentials-get')`
  expect([await valueOf(passkey), await valueOf(passkey.replace('document', 'frames[0].document'))]).toEqual([false, false])

  const shown = (selector: string) => valueOf(`getComputedStyle(document.querySelector('${selector}')).display`)
  await vi.waitFor(async () => expect(await shown('.banner')).toBe('none'))
  // An element added after loading must be hidden too, not just those in the original HTML.
  await valueOf(`document.body.insertAdjacentHTML('beforeend', '<p class="ad-box">Ad</p>')`)
  await vi.waitFor(async () => expect(await shown('.ad-box')).toBe('none'))
  await vi.waitFor(async () => expect(await valueOf('app.ads')).toBe(false))
  // With no-cors, an answer counts even if the site doesn't allow this origin to read it, so
  // 'refused' means that the request itself failed.
  const ask = (address: string) => valueOf(`fetch('${address}', { mode: 'no-cors' }).then(() => 'answered', () => 'refused')`)
  // Both names lead to the same server and port, so only the list's rule can explain the
  // difference.
  expect([await ask(`http://ads.localhost:${site.port}/`), await ask(`http://other.localhost:${site.port}/`)]).toEqual([
    'refused',
    'answered',
  ])

  // The app's own hosts must be out of reach, both for a page's request and as the address of a
  // page.
  for (const host of ['shell', 'files']) expect(await ask(`https://${host}.localhost:47100/`)).toBe('refused')
  await load('https://shell.localhost:47100/')
  expect(await valueOf(`document.title + document.querySelectorAll('#slot').length`)).not.toMatch(/Test|1$/)
})

test('a page’s menu copies and saves the page’s content, and its links to other apps stay with the app', async () => {
  const session = desktop.capabilities.partitions!.open('pages')
  const outside: string[] = []
  const links = createLinkFollowing({
    askToOpenInAnotherApp: async () => true,
    browser: () => ({ createTarget: async () => {}, loadPage: async () => {} }),
    openInAnotherApp: async (address) => outside.push(address),
  })
  links.watchSession(session)
  // The menus and the download listener share this object. That is how the listener tells a save
  // chosen in the menu from a download that the page started.
  const askedSaves = createAskedSaves()
  const saved: string[] = []
  const stopSaving = session.onDownload((download) => {
    // The first 10 characters are enough to recognise the picture's data address: 'data:image'.
    if (askedSaves.takeAskedSave(guest.targetId, download)) saved.push(download.address.slice(0, 10))
    return downloadPlace(at('picture'))
  })
  onTestFinished(stopSaving)
  let wanted = ''
  const added: string[] = []
  const menus = createPageMenus({
    askedSaves,
    isDeveloperMode: () => false,
    noteFailedDownload: ({ fileName }) => void saved.push(`failed: ${fileName}`),
    session: () => session,
    spelling: {
      prepare() {},
      canAddWords: () => true,
      correctionsOf: async (word) => (word === 'recieve' ? ['receive'] : undefined),
      addWord: async (word) => void added.push(word),
    },
    async showMenu(_, rows) {
      // Picks the row with the wanted label instead of showing a menu. If there is no such row,
      // nothing happens, and the check after it has to notice.
      await rows.flatMap((row) => ('label' in row && row.label === wanted ? row : []))[0]?.click()
    },
  })
  menus.watchGuest(guest)
  // Right-clicks the middle of an element and picks a row by its label. The 'menu' listener is
  // added before the click, and the label is set before the menu opens, because showMenu reads it
  // then.
  const pick = async (label: string, selector: string) => {
    const middle = `(({ x, y, width, height }) => [x + width / 2, y + height / 2])(document.querySelector('${selector}').getBoundingClientRect())`
    const [x, y] = (await valueOf(middle)) as [number, number]
    const clicked = new Promise((resolve) => guest.on('menu', resolve))
    await guest.click({ x, y, button: 'right' })
    await clicked
    wanted = label
    await menus.openPageMenu({ contents: guest, entry: createEntry('tab') } as GuestRecord, { x, y })
  }

  await load(`http://localhost:${site.port}/menu`)
  const picture = `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="20" height="20"/>`
  await valueOf(
    `document.body.innerHTML = ${JSON.stringify(`<input value="words"><img src='${picture}'><a href="zoommtg://join">Join</a>`)}`,
  )
  await valueOf(`document.querySelector('a').click()`)
  await vi.waitFor(() => expect(outside).toEqual(['zoommtg://join']))
  expect(guest.state().address).toMatch(/menu$/)

  await pick('Copy Image', 'img')
  // The picture is an SVG, but it is copied as a PNG. The window reads the clipboard, not the
  // page.
  expect(await window.run('navigator.clipboard.read().then(([one]) => one.types)')).toEqual(['image/png'])
  await pick('Save Image As…', 'img')
  await vi.waitFor(() => expect(saved).toEqual(['data:image']))
  // Starting and stopping a server gives an address at which nothing answers, so the download
  // fails. The reported name is the decoded end of the address: 'my%20cat.png' becomes 'my
  // cat.png'.
  const away = await serveSite((_request, response) => response.end())
  away.stop()
  // A broken picture needs a set size, or there would be no area to click. Ending with .src
  // returns a string rather than an element.
  await valueOf(`Object.assign(document.querySelector('img'), { src: '${away.address}/my%20cat.png', width: 20, height: 20 }).src`)
  await pick('Save Image As…', 'img')
  await vi.waitFor(() => expect(saved.at(-1)).toBe('failed: my cat.png'))
  // Each pick is a new right click, so this also checks that the click keeps the selection that
  // Cut needs.
  await pick('Select All', 'input')
  await pick('Cut', 'input')
  await vi.waitFor(async () => expect(await valueOf(`document.querySelector('input').value`)).toBe(''))
  await pick('Paste', 'input')
  await vi.waitFor(async () => expect(await valueOf(`document.querySelector('input').value`)).toBe('words'))

  // The page's own scripts can't interfere, and the person can undo the correction.
  const written = () => valueOf(`Array.from(document.querySelectorAll('input, p'), (one) => one.value ?? one.textContent)`)
  // Both fields contain the same mistake, so the checks show that a correction changes the clicked
  // field alone. Replacing matchAll would break a search for the word that used the page's own
  // built-ins.
  await valueOf(`String.prototype.matchAll = () => []; document.body.innerHTML = '<input value="recieve"><p contenteditable>I recieve</p>'`)
  await pick('receive', 'input')
  await vi.waitFor(async () => expect(await written()).toEqual(['receive', 'I recieve']))
  await guest.pressKey('Control+z')
  await vi.waitFor(async () => expect(await written()).toEqual(['recieve', 'I recieve']))
  await pick('receive', 'p')
  await vi.waitFor(async () => expect(await written()).toEqual(['recieve', 'I receive']))
  await pick('Add to Dictionary', 'input')
  expect(added).toEqual(['recieve'])

  // A visible password isn't treated as a word.
  await valueOf(`document.body.innerHTML = '<input type="password" value="recieve">'; document.querySelector('input').focus()`)
  // The field now looks like plain text, but it has been a password field. The list of added words
  // must stay as it was.
  await valueOf(`document.querySelector('input').type = 'text'`)
  await pick('Add to Dictionary', 'input')
  expect(added).toEqual(['recieve'])
})

test('only text that the person writes is spell-checked, if the browser would check it', async () => {
  await load(`http://localhost:${site.port}/words`)
  /** Returns the texts with a "|" where the caret is. */
  const wordsIn = (html: string, texts: string[]) =>
    valueOf(`(() => {
      document.body.innerHTML = ${JSON.stringify(html)}
      const field = document.querySelector('[id]')
      return ${JSON.stringify(texts)}.map((text) => {
        const [from, to = from] = [text.indexOf('|'), text.lastIndexOf('|') - 1].filter((at) => at >= 0)
        field.focus()
        if ('value' in field) {
          field.value = text.replaceAll('|', '')
          field.setSelectionRange(from, Math.max(from, to))
        } else {
          field.firstChild.data = text.replaceAll('|', '')
          getSelection().setBaseAndExtent(field.firstChild, from, field.firstChild, Math.max(from, to))
        }
        return (${wordAtCaret.toString()})() ?? ''
      })
    })()`)
  // One bar is the caret, two bars are a selection. The second index is reduced by 1 because the
  // first bar is removed before it: '|Tour| bus' selects from 0 to 4. With one bar that gives a
  // smaller end than start, and Math.max brings it back to the caret.
  const texts = [
    'I rec|ieve it',
    'recieve|, it',
    'don’|t',
    '|Tour| bus',
    'To|ur| bus',
    'ТУ|Р',
    'GitHu|b',
    'a|b2',
    'a@b|c.de',
    'www.si|te.de',
    '~/not|es',
    ' | ',
  ]
  // A selection counts if it is the whole word, so 'Tour' is returned but 'ur' in 'To|ur|' gives
  // nothing. The last five texts give nothing either: a word with a digit, an email address, a web
  // address, a path and a blank.
  const words = ['recieve', 'recieve', 'don’t', 'Tour', '', 'ТУР', 'GitHub', ...Array.from({ length: 5 }, () => '')]
  expect(await wordsIn('<textarea id="a"></textarea>', texts)).toEqual(words)
  expect(await wordsIn('<p contenteditable id="a">x</p>', texts)).toEqual(words)
  // The browser checks none of these: a password, a read-only field, a field that inherits
  // spellcheck="false", and text that can't be edited.
  for (const html of [
    '<input type="password" id="a">',
    '<input readonly id="a">',
    '<div spellcheck="false"><input id="a"></div>',
    '<p id="a">x</p>',
  ])
    expect(await wordsIn(html, ['rec|ieve'])).toEqual([''])
  // The bold 've' directly follows the text. Without a space the word runs on into the other
  // element, so nothing is returned; with a space it ends at 'recie'.
  expect(await wordsIn('<p contenteditable id="a">x<b>ve</b><br>it</p>', ['re|cie', 're|cie '])).toEqual(['', 'recie'])
})

test('the store’s page adds and removes extensions through the app, and the person’s input in a page is recognised', async () => {
  const session = desktop.capabilities.partitions!.open('pages')
  const done: unknown[] = []
  answerStorePage(session, {
    asking: () => ({
      async confirmInstall({ id, name }) {
        done.push([name, id])
        return { action: 'allow' }
      },
    }),
    extensions: () => ({
      listBrowserExtensions: async () => [],
      removeBrowserExtension: async (id) => void done.push(id),
      setBrowserExtensionEnabled: async () => {},
    }),
  })
  const body = '<title>Store</title><input><textarea>kept</textarea>'
  const html = [{ name: 'content-type', value: 'text/html' }]
  const isStore = (address: string) => /^https:\/\/chrome(?:webstore)?\.google\.com\//.test(address)
  // Answers the store's addresses itself, so the test doesn't need the real store. Other requests
  // pass.
  onTestFinished(session.beforeRequest(({ address }) => (isStore(address) ? { answer: { body, headers: html } } : 'pass')))
  const entry = createEntry('page')
  bindGuest(entry, guest, silentLogger)
  // The guest outlives this test, so what was bound to the entry has to be released.
  onTestFinished(() => entry.disposers.forEach((dispose) => dispose()))
  // The load is part of the retry, so each attempt looks for the API in a freshly loaded page.
  await vi.waitFor(async () => {
    await load('https://chromewebstore.google.com/detail/notes')
    expect(await valueOf('typeof chrome.webstorePrivate')).toBe('object')
  }, 5000)
  const id = 'a'.repeat(32)
  // 'resolve' is a name inside the text. It gets its meaning from the promise that the evaluated
  // expression wraps around it.
  const add = `chrome.webstorePrivate.beginInstallWithManifest3({ id: '${id}', manifest: '{}', localizedName: 'Notes' }, resolve)`
  expect(await valueOf(`new Promise((resolve) => ${add})`)).toBe('')
  // Listens before it uninstalls, so that the event can't be missed.
  const remove = `chrome.management.onUninstalled.addListener(resolve); chrome.management.uninstall('${id}', {})`
  expect(await valueOf(`new Promise((resolve) => { ${remove} })`)).toBe(id)
  expect(done).toEqual([['Notes', id], id])

  const record = guests.get(guest.targetId)!
  // The textarea already contains 'kept', but that came with the page. Only what the person types
  // counts as input.
  expect(await hasUnsavedInput(record)).toBe(false)
  await valueOf(`document.querySelector('input').focus()`)
  await guest.type('words')
  expect(await hasUnsavedInput(record)).toBe(true)

  // The browser's own rules for its store would block this.
  await load('https://chrome.google.com/webstore/detail/notes')
  expect(await valueOf('document.title')).toBe('Store')
})

test('a local page cannot load anything from outside its folder, whatever it tries', async () => {
  const files = {
    'site/index.html': '<title>Index</title>',
    'site/near.txt': 'near',
    'site/worker.js': `onmessage = ({ data }) => fetch(data).then((one) => one.text(), () => '').then(postMessage)`,
    'closed.txt': 'closed',
    'closed.js': 'window.closed = 1',
    'data/keys.txt': 'keys',
    'Downloads/one.html': '<title>One</title>',
    'Downloads/one_files/saved.html': 'saved',
    'Downloads/two.html': '<title>Two</title>closed',
  }
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(at(name)), { recursive: true })
    writeFileSync(at(name), text)
  }
  // Puts links inside the page's folder that lead out of it: to two files, to a folder and to a
  // file in that folder.
  for (const name of ['closed.txt', 'closed.js', 'data', 'data/keys.txt']) symlinkSync(at(name), at(`site/to-${path.basename(name)}`))
  await load(fileAt('site/index.html'))
  await vi.waitFor(() => expect(guest.state()).toMatchObject({ title: 'Index', address: fileAt('site/index.html') }))

  // Three ways to read a file: from the page, from a worker and through a frame. Each gives the
  // file's text, or an empty string if it is refused.
  const read = (address: string) => `fetch(${JSON.stringify(address)}).then((one) => one.text(), () => '')`
  const byWorker = (address: string) => `new Promise((resolve) => {
    const worker = new Worker('worker.js')
    worker.onmessage = ({ data }) => resolve(data)
    worker.postMessage(new URL(${JSON.stringify(address)}, location).href)
  })`
  const byFrame = (address: string) => `new Promise((resolve) => {
    const frame = Object.assign(document.createElement('iframe'), { src: ${JSON.stringify(address)} })
    frame.onload = () => { try { resolve(frame.contentDocument.body.innerText) } catch { resolve('') } }
    document.body.append(frame)
  })`
  const ways = [read, byWorker, byFrame]
  // All three must work within the folder first, otherwise the empty results below would prove
  // nothing.
  for (const way of ways) expect(await valueOf(way('near.txt'))).toBe('near')
  // The page also can't read anything that replaces its folder.
  renameSync(at('site'), at('site-before'))
  // The folder's name now leads to the home folder, which has closed.txt but no near.txt. Getting
  // 'near' anyway shows that the page still reads the folder it was loaded from.
  symlinkSync(home.folder, at('site'))
  for (const way of ways.slice(0, 2)) expect([await valueOf(way('closed.txt')), await valueOf(way('near.txt'))]).toEqual(['', 'near'])
  // Puts the real folder back, because the next steps need its files and links.
  unlinkSync(at('site'))
  renameSync(at('site-before'), at('site'))
  const closed = [
    '../closed.txt',
    'to-closed.txt',
    'to-data/keys.txt',
    'to-keys.txt',
    fileAt('closed.txt'),
    `view-source:${fileAt('closed.txt')}`,
  ]
  // A refused frame sends no answer at all.
  const within = (asked: string) => `Promise.race([${asked}, new Promise((resolve) => setTimeout(resolve, 3000, ''))])`
  // Six empty strings joined by commas give ',,,,,'. A single readable address would add its text.
  for (const way of ways)
    expect(await valueOf(`Promise.all([${closed.map((address) => within(way(address))).join()}]).then(String)`)).toBe(',,,,,')
  // Settles on load and on error alike. If the script had run, window.closed would be 1.
  const script = `new Promise((resolve) => {
    const script = Object.assign(document.createElement('script'), { src: 'to-closed.js' })
    script.onload = script.onerror = () => resolve(String(window.closed))
    document.body.append(script)
  })`
  expect(await valueOf(script)).not.toBe('1')
  // A download is identified by the page's location, not by the host from which the browser loads it.
  const saving = new Promise<string>((resolve) => {
    const stop = desktop.capabilities.partitions!.open('pages').onDownload(({ address }) => {
      stop()
      resolve(address)
      return undefined
    })
  })
  await valueOf(`Object.assign(document.createElement('a'), { download: '', href: 'near.txt' }).click()`)
  expect(await saving).toBe(fileAt('site/near.txt'))
  // A window that the page opened can still access it, so the next page gets another origin.
  const origin = await valueOf('location.host')
  // The person's guest may go to a file outside the folder, but as a new page. The link is
  // followed, so the address becomes that of closed.txt itself.
  await valueOf(`void (location.href = 'to-closed.txt')`)
  await vi.waitFor(() => expect(guest.state().address).toBe(fileAt('closed.txt')))
  // The address can change before the new content is there, so this waits for the text as well.
  await vi.waitFor(async () => expect(await valueOf('location.host + document.body.innerText')).toMatch(/closed$/))
  expect(await valueOf('location.host')).not.toBe(origin)

  // This link leads into the data folder, which the view rule was given as userDataDir. The load
  // is refused and the previous page stays.
  await load(fileAt('site/to-keys.txt'))
  expect([guest.state().address, await valueOf('document.body.innerText')]).toEqual([fileAt('closed.txt'), 'closed'])

  await load(fileAt('Downloads/one.html'))
  const own = await valueOf('location.host')
  // In Downloads, a page doesn't get its neighbours: one.html can read its own one_files folder
  // but not two.html.
  expect(await valueOf(read('two.html'))).toBe('')
  for (const way of [read, byFrame]) expect(await valueOf(way('one_files/saved.html'))).toBe('saved')
  await load(fileAt('Downloads/two.html'))
  expect(await valueOf('document.title')).toBe('Two')
  // Two pages from the same folder get different hosts, so they don't share an origin either.
  expect(await valueOf('location.host')).not.toBe(own)
})
