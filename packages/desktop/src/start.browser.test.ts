/*
 * Starts the desktop with a real browser, or with small shell scripts in place of one, and checks
 * what it reports and what its pages can reach. All tests work in one temporary home, made before
 * the first and removed after the last. Many of them take a running desktop from `sharedDesktop`,
 * which keeps it in `shared` for the next test and replaces it when the other kind of window is
 * wanted or a test has failed. Tests that need a special browser or profile start their own
 * desktop. Order matters: a start on the default profile is refused while the shared desktop holds
 * it.
 */
import { spawn, spawnSync } from 'node:child_process'
import { globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import { processMark, runningPid } from '@tesselwick/shared/processes/running-process.ts'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { locateBrowser } from './chromium/locate.ts'
import { DesktopError } from './index.ts'
import {
  createTestHome,
  heard,
  openWindow,
  programOf,
  startTestDesktop,
  tryWay,
  WAYS_TO_NOWHERE,
  withoutIsolatedApps,
  type TestHome,
} from './testing/start-test-desktop.ts'
import type { OwnWindow } from './chromium/app-window.ts'
import type { Port } from './types/bridge.ts'
import type { Desktop } from './types/desktop.ts'

let home: TestHome
beforeAll(async () => {
  home = await createTestHome()
  // Each run appends one entry, so a script that ran twice in one load would leave two. An entry
  // holds whether `boot` existed yet, whether the document had its root element, and the id of the
  // window. The stack shows from which address the script was loaded.
  const script = `window.firsts = [...(window.firsts ?? []), [typeof boot, !!document.documentElement, tesselwickDesktop.window]]; window.stack = new Error().stack`
  writeFileSync(path.join(home.interfaceFolder, 'first.js'), script)
})
afterAll(async () => {
  // The browser has to end before the folder that holds its profile is deleted.
  await endShared()
  await home.remove()
})

type Kind = 'isolated' | 'plain'
let shared: { kind: Kind; desktop: Desktop } | undefined

async function endShared() {
  // Forgotten before the wait, so that no later test is handed a desktop that is stopping, even if
  // the stop fails.
  const ended = shared
  shared = undefined
  await ended?.desktop.stop()
}

/** Returns the desktop that the previous test left running, if its windows are of that kind. */
async function sharedDesktop(kind: Kind = 'isolated'): Promise<Desktop> {
  // A failed test may leave windows or handlers in an unknown state, so the next one gets a fresh
  // desktop. Because of this hook, the function can only be called while a test runs.
  onTestFinished(({ task }) => (task.result?.state === 'fail' ? endShared() : undefined))
  if (shared?.kind !== kind) {
    // The old desktop must be gone first: both use the default profile, and a second start on it
    // is refused as `profile-in-use`.
    await endShared()
    const browserPath = kind === 'plain' ? await withoutIsolatedApps(home) : undefined
    shared = { kind, desktop: await startTestDesktop(home, { browserPath, firstScript: 'first.js' }) }
  }
  return shared.desktop
}

/**
 * Resolves with the status of any answer, also a refusal, and rejects only if the connection
 * fails. The body is drained unread, so that the connection can finish.
 */
const statusOf = (request: http.RequestOptions) =>
  new Promise((resolve, reject) =>
    http
      .request(request, (answer) => resolve(answer.resume().statusCode))
      .on('error', reject)
      .end(),
  )

const isRunning = (pid: number) => {
  try {
    // Signal 0 is not delivered. It only checks that the process exists: the call returns true or
    // throws.
    return process.kill(pid, 0)
  } catch {
    return false // The process has ended.
  }
}

// Each row holds a name, the shell script that plays the browser, the expected kind of error, and
// options that replace the usual ones. The last script talks over file descriptors 3 and 4, with a
// null byte after each message. It cuts the id out of a command to answer it: from
// `{"id":7,"method":…}` the first cut leaves `7,"method":…}` and the second leaves `7`.
test.each([
  ['a chosen browser that is not there', 'exit 0', 'no-browser', { browserPath: '/nowhere/chromium' }],
  ['a browser that ends at once', 'echo "Missing X server or $DISPLAY" >&2; exit 1', 'browser-ended', {}],
  ['a browser that is no browser', 'exit 3', 'browser-ended', {}],
  ['a profile that another browser has open', 'exit 21', 'profile-in-use', {}],
  [
    'a profile that a browser of another computer has open',
    'echo "in use by another Chromium process (42) on another computer (attic). Chromium has locked it" >&2; exit 21',
    'profile-in-use',
    {},
  ],
  [
    'a browser from years ago',
    // Refuses the first command, and answers every other one with its version.
    `printf '{"id":1,"error":{"message":"no such command"}}\\0' >&4
     while IFS= read -r -d '' line <&3; do
       [[ "$line" == *Browser.close* ]] && exit 0
       id=\${line#*:}; printf '{"id":%s,"result":{"product":"Chrome/98.0"}}\\0' "\${id%%,*}" >&4
     done`,
    'browser-too-old',
    {},
  ],
])('%s gives a clear explanation', async (name, script, kind, changed) => {
  // The first row also gets a program, but its own `browserPath` is spread in later and wins.
  const browserPath = await programOf(home, `browser-${kind}`, script)
  // Turns the rejection into a value. A start that wrongly succeeds gives undefined and fails the
  // next check; that desktop is not stopped here.
  const error = await startTestDesktop(home, { browserPath, ...changed }).then(
    () => undefined,
    (reason: unknown) => reason,
  )
  // The name is compared with itself only so that a failure shows which row it belongs to.
  expect([name, error]).toEqual([name, expect.any(DesktopError)])
  // The message has to be a single line that begins with a capital and ends with a full stop, so
  // raw output of the browser cannot pass as an explanation.
  expect(error).toMatchObject({ kind, message: expect.stringMatching(/^[A-Z][^\n]+\.$/) })
})

test('if the kernel refuses the browser’s sandbox, the browser is not started without it, and the error says what to do', async () => {
  const started = path.join(home.folder, 'started-with')
  // Some browsers print a long list of functions after the error.
  const script = `echo "$@" >> '${started}'; echo 'ERROR: No usable sandbox! If this is' >&2; seq 5000 >&2; exit 1`
  const browserPath = await programOf(home, 'without-sandbox', script)
  await expect(startTestDesktop(home, { browserPath })).rejects.toMatchObject({
    kind: 'sandbox-refused',
    message: expect.stringMatching(/refuses the browser the sandbox.+start again/),
  })
  const starts = readFileSync(started, 'utf8').trim().split('\n')
  // The script writes one line per start, so a list of one also proves that there was no second
  // try. The flag is expected only when the tests run as root; where `getuid` does not exist, the
  // comparison gives false.
  expect(starts.map((line) => line.includes('--no-sandbox'))).toEqual([process.getuid?.() === 0])
})

test('a browser that starts but does not answer is given up with an explanation', async () => {
  // Only these two are faked, so that the real process and its pipes go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const browserPath = await programOf(home, 'silent-browser', 'sleep 20')
  const hasStarted = Promise.withResolvers<void>()
  const started = startTestDesktop(home, { browserPath, onBrowserStarted: hasStarted.resolve })
  // The clock may jump only after the browser has started, because a timer that is set after the
  // jump would not be run by it. The script really sleeps for 20 seconds, so it is still silent
  // and alive when the 61 seconds have passed on the fake clock.
  void hasStarted.promise.then(() => vi.advanceTimersByTime(61_000))
  await expect(started).rejects.toMatchObject({ kind: 'browser-ended', message: expect.stringContaining('did not answer') })
})

test.runIf(process.platform === 'linux')('a full disk is explained, whether the browser would open a window or not', () => {
  const folder = path.join(home.folder, 'full')
  const script = path.join(import.meta.dirname, 'testing/start-and-wait.ts')
  // The order counts. The whole file system is bound first, then a small file system in memory is
  // laid over the one folder, and `--size` applies to the `--tmpfs` after it. Only that folder can
  // fill up, not the real disk.
  const line = ['--dev-bind', '/', '/', '--size', '1000000', '--tmpfs', folder, process.execPath, script, folder, home.interfaceFolder]
  const { stderr } = spawnSync('bwrap', line, { encoding: 'utf8', timeout: 20_000 })
  expect(stderr).toContain('The disk is full: make some room and start Tesselwick again. Nothing was lost.')
})

test.runIf(process.platform === 'linux')(
  'the browser adds nothing to the person’s menus and desktop, even after an interrupted start',
  async () => {
    const profileFolder = path.join(home.folder, 'begun')
    const ending = await programOf(home, 'ends-early', 'exit 1')
    // This start fails after the profile folder was chosen, and the two complete starts below use
    // the same folder.
    await expect(startTestDesktop(home, { profileFolder, browserPath: ending })).rejects.toThrow(DesktopError)
    const icons = path.join(home.folder, 'Desktop')
    mkdirSync(icons)
    // One is of an earlier profile that is gone, and the other of the person's own browser.
    for (const [letter, profile] of Object.entries({ a: path.join(home.folder, 'gone'), b: icons })) {
      // The two entries differ in the letter of their file name and in the profile. The folder
      // `gone` was never made, while `icons` exists, so only the entry with `a` may be removed.
      const text = `[Desktop Entry]\nName=Tesselwick\nExec=/usr/bin/chromium --user-data-dir=${profile} --profile-directory=Default\n`
      writeFileSync(path.join(icons, `chrome-${letter.repeat(32)}-Default.desktop`), text)
    }
    const found = path.join(home.folder, 'found')
    // Notes which `xdg-desktop-menu` the browser would find, then becomes the real browser. With
    // `exec` the process id and the arguments stay the same.
    const browserPath = await programOf(home, 'tells', `command -v xdg-desktop-menu >> '${found}'; exec "${locateBrowser(undefined)}" "$@"`)
    // One after the other, since the second start needs the profile that the first one has
    // released.
    for (let start = 0; start < 2; start++) await (await startTestDesktop(home, { profileFolder, browserPath })).stop()
    const [first, second] = readFileSync(found, 'utf8').split('\n')
    // In the first start the command is found inside the profile folder, in the second it is not.
    // If the second start finds no such command at all, its line is empty, which passes too.
    expect([first.startsWith(profileFolder), second.startsWith(profileFolder)]).toEqual([true, false])
    // The command consists of nothing but its first line, so a browser that calls it succeeds
    // without changing a menu.
    expect(readFileSync(first, 'utf8')).toBe('#!/bin/sh\n')
    expect(globSync(`${home.folder}/**/applications/*.desktop`)).toEqual([])
    await vi.waitFor(() => expect(readdirSync(icons)).toEqual([`chrome-${'b'.repeat(32)}-Default.desktop`]))
  },
)

test('the browser ends with the process that started it', async () => {
  const script = path.join(import.meta.dirname, 'testing/start-and-wait.ts')
  const main = spawn(process.execPath, [script, home.folder, home.interfaceFolder], { stdio: ['ignore', 'pipe', 'inherit'] })
  // The first thing that the script prints is taken as the process id of the browser.
  const pid = Number(await new Promise((resolve) => main.stdout.once('data', resolve)))
  expect(isRunning(pid)).toBe(true)
  // SIGKILL cannot be caught, so the main process has no chance to stop the browser itself.
  main.kill('SIGKILL')
  await vi.waitFor(() => expect(isRunning(pid)).toBe(false), 5000)
})

test('without isolated apps, plain windows work the same, except for page tabs', async () => {
  // The test above has already installed the app. That alone must not count.
  const desktop = await sharedDesktop('plain')
  expect(desktop.capabilities).toMatchObject({ withoutGuests: expect.stringContaining('Chrome 143') })
  expect(desktop.capabilities.guests).toBeUndefined()
  // This would need a flag that makes the browser show a warning in each window.
  expect(desktop.capabilities.spellchecker?.addWord).toBeUndefined()
  // Each of these calls returns the function that undoes it. Without that, the handlers would stay
  // in the shared desktop and meet the next test.
  onTestFinished(desktop.bridge.answerSync('double', (value) => Number(value) * 2))
  onTestFinished(desktop.bridge.onPort((_window, port) => port.addEventListener('message', ({ data }) => port.send(data as string))))
  onTestFinished(desktop.origin.handle('files', () => ({ body: 'content' })))
  const outside: string[] = []
  desktop.windows.on('outside', ({ address }) => outside.push(address))

  const [one, two] = [
    await openWindow(desktop, { path: '/one', bootValues: { number: 1 } }),
    await openWindow(desktop, { bootValues: { number: 2 } }),
  ]
  // Uses every way to the app at once: boot values, path, isolation, a synchronous question, a
  // file and a port. In the first window the question gives 1 * 2 = 2, and the port sends back
  // what it got.
  const all = `Promise.all([
    boot.number, location.pathname, crossOriginIsolated, askSync('double', boot.number),
    fetch(${JSON.stringify(desktop.origin.addressOf('files', 'a'))}).then((answer) => answer.text()),
    new Promise((resolve) => { const port = openPort(); port.onopen = () => port.send('echo'); port.onmessage = ({ data }) => resolve(data) }),
  ])`
  expect(await one.run(all)).toEqual([1, '/one', true, 2, 'content', 'echo'])
  // The second window must get its own number again, not that of the window that was opened before
  // it.
  await two.reload()
  await vi.waitFor(async () => expect(await two.run('boot.number')).toBe(2))
  await tryWay(one, `location.href = 'https://one.invalid/'`)
  await vi.waitFor(() => expect(outside).toEqual(['https://one.invalid/']))
  expect(await one.run('location.pathname')).toBe('/one')
  for (const [, way] of WAYS_TO_NOWHERE) {
    // The mark lives in the global object of the page. If it is gone afterwards, the page was
    // really loaded anew and did not just stay where it was.
    await tryWay(one, `globalThis.isOld = true; ${way}`)
    const where = `[location.pathname, globalThis.boot?.number, typeof slot, typeof isOld]`
    await vi.waitFor(async () => expect(await one.run(where)).toEqual(['/one', 1, 'object', 'undefined']))
  }
  // Nobody else can load what the window's pages can.
  expect(await one.run('location.origin')).toBe(desktop.browser.pageOrigin)
  const { port } = new URL(desktop.browser.pageOrigin)
  // The host is right here, but the request comes from the test process and not from the browser.
  expect(await statusOf({ port, path: '/boot', method: 'POST', headers: { host: `shell.localhost:${port}` } })).toBe(403)
  // The browser forgets the data of this run when its last window closes.
  for (const window of [one, two]) await window.close()
  expect(await (await openWindow(desktop, { bootValues: { number: 3 } })).run('boot.number')).toBe(3)
}, 120_000)

test('in plain windows, another process only gets the interface, even if it knows the secret and the names of windows', async () => {
  const desktop = await sharedDesktop('plain')
  // Collects every port that reaches the app, to show at the end that no refused socket got that
  // far.
  let ports: Port[] = []
  onTestFinished(desktop.bridge.onPort((_window, port) => (ports = [...ports, port])))
  onTestFinished(desktop.origin.handle('files', () => ({ body: 'secret' })))
  // The file has to exist, or a 404 for the path that leads to it would prove nothing.
  writeFileSync(path.join(home.folder, 'above.json'), '{}')
  const window = await openWindow(desktop)
  const { port } = new URL(desktop.browser.pageOrigin)
  const secretPath = new URL(desktop.origin.addressOf('files', 'a')).pathname
  // Sends whatever host, origin and cookie it is given, as any local program could. An accepted
  // socket raises `upgrade` instead of an answer, and is counted as 101.
  const ask = (host: string, at: string, headers: http.OutgoingHttpHeaders = {}) =>
    new Promise<number>((resolve, reject) =>
      http
        .get({ port, path: at, headers: { host: `${host}:${port}`, ...headers } }, (answer) => resolve(answer.resume().statusCode ?? 0))
        .on('upgrade', () => resolve(101))
        .on('error', reject),
    )
  const files = 'files.localhost'
  // A complete request for a WebSocket, so that a refusal is not due to a missing header.
  const socket = {
    connection: 'upgrade',
    upgrade: 'websocket',
    'sec-websocket-version': '13',
    'sec-websocket-key': 'dGhlIHNhbXBsZSBub25jZQ==',
  }
  // Keeps the secret at the front and replaces the rest: `/S/at/files/a` becomes
  // `/S/port/<id>/any` and `/S/ask/<id>/any`.
  const [portPath, askPath] = ['port', 'ask'].map((what) => secretPath.replace('/at/files/a', `/${what}/${window.id}/any`))
  const asPage = { origin: desktop.browser.pageOrigin }
  // Reads the cookie out of the browser over its debugging connection, to find out what the
  // requests below lack without it.
  const [own] = (await (window as OwnWindow).session.send('Network.getCookies', { urls: [desktop.origin.addressOf('files', 'a')] })).cookies
  const asBrowser = { cookie: `${own.name}=${own.value}` }
  // Collected in one object, so that a failure shows all answers side by side. The last request
  // has the right host, secret and cookie and gets its 200, which shows that the handler works and
  // that the refusals come from what the others lack or get wrong.
  expect({
    interface: await ask('shell.localhost', '/'),
    'above the interface': await ask('shell.localhost', '/..%2fabove.json'),
    'wrong secret': await ask(files, secretPath.replace(/^\/../, '/zz')),
    'no secret': await ask(files, '/at/files/a'),
    'another name for this computer': await ask('evil.example', secretPath, asBrowser),
    'another page': await ask(files, secretPath, { ...asBrowser, origin: 'https://evil.example' }),
    'a file by its address': await ask(files, secretPath),
    'a file by its address, as the page': await ask(files, secretPath, {
      ...asPage,
      cookie: `${own.name}=${'0'.repeat(own.value.length)}`,
    }),
    'a procedure, as the page': await ask(files, askPath, asPage),
    'a socket, as the page': await ask(files, portPath, { ...socket, ...asPage }),
    'a socket without the secret': await ask(files, `/port/${window.id}`, { ...socket, ...asPage, ...asBrowser }),
    'a socket of another page': await ask(files, portPath, { ...socket, ...asBrowser, origin: 'https://evil.example' }),
    'a socket of no page': await ask(files, portPath, { ...socket, ...asBrowser }),
    'a file, as the browser': await ask(files, secretPath, asBrowser),
  }).toEqual({
    interface: 200,
    'above the interface': 404,
    'wrong secret': 403,
    'no secret': 403,
    'another name for this computer': 403,
    'another page': 403,
    'a file by its address': 403,
    'a file by its address, as the page': 403,
    'a procedure, as the page': 403,
    'a socket, as the page': 403,
    'a socket without the secret': 403,
    'a socket of another page': 403,
    'a socket of no page': 403,
    'a file, as the browser': 200,
  })
  expect(ports).toEqual([])
})

test.each(['plain', 'isolated'] as const)(
  'in %s windows, the first script runs once at each load, before those of the page',
  async (kind) => {
    const desktop = await sharedDesktop(kind)
    const window = await openWindow(desktop)
    // One entry means one run. `boot` was still undefined, so no script of the page had set it
    // yet.
    expect(await window.run('firsts')).toEqual([['undefined', true, window.id]])
    expect(await window.run('stack')).toContain(`${desktop.browser.pageOrigin}/first.js`)
    // Listens before the reload, or the event could pass unnoticed.
    const ready = heard(window, 'ready')
    await window.setBootValues({ number: 2 })
    await window.reload()
    await ready
    // The reload brings a new global object, so the list starts empty and again holds one entry,
    // not two.
    expect(await window.run('firsts')).toEqual([['undefined', true, window.id]])
  },
)

test('a second start on the same profile is refused and the first continues', async () => {
  const first = await sharedDesktop()
  await expect(startTestDesktop(home)).rejects.toMatchObject({ kind: 'profile-in-use' })
  expect(await (await openWindow(first)).run('1 + 1')).toBe(2)
})

test('a restarted app is known as the one that uses the profile, even if the app before it was still ending', async () => {
  const profileFolder = path.join(home.folder, 'restarted')
  const note = path.join(profileFolder, 'started-by')
  mkdirSync(profileFolder)
  // The parent process is still running, so the note names a living process that is not this one.
  // The start must succeed all the same and put its own mark there.
  writeFileSync(note, processMark(process.ppid))
  const desktop = await startTestDesktop(home, { profileFolder })
  onTestFinished(() => desktop.stop())
  expect(runningPid(readFileSync(note, 'utf8'))).toBe(process.pid)
})

test.each(['SIGKILL', 'SIGTERM'] as const)(
  'a browser ended by %s is reported at once with its pages, and a new start restores the windows',
  async (signal) => {
    const desktop = await sharedDesktop()
    const window = await openWindow(desktop)
    const make = `slot.append(createGuestElement({ id: 'one', partition: 'test' }).element)`
    // Both run together, because the page makes the element only now and the claim is for that
    // element.
    const [page] = await Promise.all([desktop.capabilities.guests!.claim(window, 'one'), window.run(make)])
    const told: string[] = []
    window.on('closed', () => told.push('closed'))
    page.on('gone', () => told.push('page gone'))
    const gone = new Promise((resolve) => desktop.on('gone', resolve))
    process.kill(desktop.browser.pid, signal)
    await gone
    // The browser is dead, so `sharedDesktop` must not hand out this desktop again. It starts a
    // new one on the same profile below.
    shared = undefined
    // The page reports that it is gone, but the window sends no `closed`, although it no longer
    // counts as open and is not in the list.
    expect([told, window.isOpen(), desktop.windows.list()]).toEqual([['page gone'], false, []])
    const again = await sharedDesktop()
    expect(await (await openWindow(again, { bootValues: { back: true } })).run('boot')).toEqual({ back: true })
  },
)

test.each(['isolated', 'plain'] as const)(
  'if the browser may keep no cookies, %s windows say so instead of staying empty',
  async (kind) => {
    const profileFolder = path.join(home.folder, `no-cookies-${kind}`)
    mkdirSync(path.join(profileFolder, 'profile/Default'), { recursive: true })
    const forbidden = { profile: { default_content_setting_values: { cookies: 2 } } }
    // The settings are written before the first start, so that the browser finds them in its new
    // profile.
    writeFileSync(path.join(profileFolder, 'profile/Default/Preferences'), JSON.stringify(forbidden))
    const browserPath = kind === 'plain' ? await withoutIsolatedApps(home) : undefined
    const desktop = await startTestDesktop(home, { profileFolder, browserPath })
    onTestFinished(() => desktop.stop())
    // Registered before the window opens, since opening it is what makes the desktop end with a
    // reason.
    const gone = new Promise((resolve) => desktop.on('gone', resolve))
    await desktop.windows.open({ bootValues: {} })
    expect(await gone).toEqual({ reason: expect.stringContaining('allow cookies for “files.localhost”') as string })
  },
)

test('the profile stores nothing of what the app told its windows', async () => {
  const desktop = await sharedDesktop()
  onTestFinished(desktop.origin.handle('files', () => ({ body: 'private-content', headers: { 'content-type': 'text/plain' } })))
  const window = await openWindow(desktop, { bootValues: { told: 'private-value' } })
  expect(await window.run('location.origin')).toBe(desktop.browser.pageOrigin)
  const address = desktop.origin.addressOf('files', 'private-name')
  expect(await window.run(`fetch(${JSON.stringify(address)}).then((answer) => answer.text())`)).toBe('private-content')
  // The search has to wait until the browser has ended, as it may still write to its profile while
  // it runs or closes.
  await endShared()
  // The path begins with a slash, so `/S/at/files/private-name` splits into an empty part, then
  // `S`, the secret.
  const secret = new URL(address).pathname.split('/')[1]
  const found = spawnSync('grep', ['-rlaE', `private-(content|value|name)|${secret}`, path.join(home.folder, 'browser')], {
    encoding: 'utf8',
  })
  // Status 1 means that grep searched and found nothing. An error, such as a folder that is not
  // there, gives 2 and fails the test.
  expect(found).toMatchObject({ status: 1, stdout: '' })
})

test('a browser that crashes at its start is started once more', async () => {
  const crashed = path.join(home.folder, 'crashed')
  // The mark is made before the script kills itself, so the second run finds it and becomes the
  // real browser. In the other order each run would crash.
  const script = `if [ ! -e '${crashed}' ]; then touch '${crashed}'; kill -SEGV $$; fi; exec "${locateBrowser(undefined)}" "$@"`
  const desktop = await startTestDesktop(home, { browserPath: await programOf(home, 'crashes-once', script) })
  await desktop.stop()
  // This one crashes at every start, so the start must end in an error that names the signal and
  // not in endless tries.
  await expect(startTestDesktop(home, { browserPath: await programOf(home, 'crashes', 'kill -SEGV $$') })).rejects.toMatchObject({
    message: expect.stringContaining('SIGSEGV'),
  })
})
