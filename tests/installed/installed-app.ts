// Installs the app's package on this computer, uses and updates it as a person does, and takes it away again. `.ci/run` starts it as root,
// with the account that uses it and two packages of the same build, the older one first. Its last line counts as that of `npm test` does.
import { spawn, spawnSync } from 'node:child_process'
import {
  copyFileSync,
  createReadStream,
  existsSync,
  globSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { once } from 'node:events'
import { createServer } from 'node:http'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { FILES_ENTRY, PACKAGE_ENTRY } from '@tesselwick/desktop/launches/link-scheme.ts'
import type { Page } from 'playwright-core'
import { answerAsides, forgetEndedBrowser, say, SIZE } from '../app/chat-app.ts'
import { attachToBrowser, writeOpenBrowser } from '../app/drive-browser.ts'
import { furnishHome } from '../app/persons-home.ts'
import { startDisplay } from '../app/start-display.ts'
import { startProvider } from '../provider/start-provider.ts'

/**
 * The order of the arguments is fixed, and all four come as strings, which is why `serveFeed`
 * turns the port into a number.
 */
const [account, port, older, newer] = process.argv.slice(2)
const PLACE = '/usr/lib/tesselwick'
const PROFILE = '/etc/apparmor.d/tesselwick'
/**
 * `findWindow` allows this long for reaching the browser and then as long again for its first
 * window.
 */
const START_LIMIT_MS = 90_000
const STEP_LIMIT_MS = 180_000

/**
 * The fields of a passwd line are name, password, uid, gid, comment, home and shell. A line
 * `ann:x:1001:1001:,,,:/home/ann:/bin/sh` gives '1001', '1001' and '/home/ann'. The colon in the
 * search keeps `anna` from being taken for `ann`.
 */
const [, , uid, gid, , accountHome] = readFileSync('/etc/passwd', 'utf8')
  .split('\n')
  .find((line) => line.startsWith(`${account}:`))!
  .split(':')
// An empty home below the account's own.
const home = path.join(accountHome, 'installed')
const personsOwn = furnishHome(home)
const profiles = path.join(home, '.config/Tesselwick/browser')
const versionOf = (file: string) => run('dpkg-deb', '-f', file, 'Version').trim()
/**
 * This goes round `run` because dpkg-query fails for a package it doesn't know, which is an
 * ordinary answer here. The text is like `installed 1.2.3`. During an install the status is
 * another one, such as `half-installed`, so `startsWith('installed')` holds only for a finished
 * install.
 */
const installed = () => spawnSync('dpkg-query', ['-W', '-f', '${db:Status-Status} ${Version}', 'tesselwick'], { encoding: 'utf8' }).stdout

/**
 * It blocks the whole process until the program ends, so neither the feed, the `pkexec` timer nor
 * a step's time limit gets its turn meanwhile. Use it only for commands that need none of them.
 */
function run(program: string, ...args: string[]): string {
  const { status, stdout, stderr } = spawnSync(program, args, {
    encoding: 'utf8',
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  })
  // The status is null when a signal ended the program or it couldn't be started, so that throws
  // as well.
  if (status !== 0) throw new Error(`${program} ${args.join(' ')} ended with ${status}:\n${stdout}${stderr}`)
  return stdout
}

async function until(what: string, isSo: () => boolean | Promise<boolean>, limitMs = 30_000) {
  // The condition is asked before the clock is looked at, so it is tried at least once, and one
  // that comes true at the last try still counts. The pause between tries is what lets timers and
  // servers in this process work.
  for (const latest = Date.now() + limitMs; !(await isSo()); await wait(100)) if (Date.now() > latest) throw new Error(`Not ${what}`)
}

/** Writes a file as root and gives it to the person. */
function give(file: string, text: string) {
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, text, { mode: 0o755 })
  // Folders made on the way belong to root as well, so ownership is set for the whole home and not
  // just for the file.
  run('chown', '-R', `${uid}:${gid}`, home)
}

/** Replaces the person's `pkexec` with one that needs no password: root runs the command, and the person gets its result. */
function standForPkexec() {
  // These two files carry the exchange between the person's script and root. The script drops its
  // first three arguments and writes the fourth, the command, under another name before renaming
  // it, so the timer can't read half a command. It then waits until `told` exists, prints
  // `told.said` and ends with the code in `told`.
  const [asked, told] = [path.join(home, 'asked'), path.join(home, 'told')]
  give(
    path.join(home, 'bin/pkexec'),
    `#!/bin/sh\nshift 3\nprintf %s "$1" > ${asked}.new && mv ${asked}.new ${asked}\nuntil [ -e ${told} ]; do sleep 0.1; done\ncat ${told}.said\nexit "$(cat ${told})"\n`,
  )
  return setInterval(() => {
    if (!existsSync(asked)) return
    const command = readFileSync(asked, 'utf8')
    // Removed before the command starts, or the next tick, 100 ms later, would run it a second
    // time.
    rmSync(asked)
    const root = spawn('/bin/sh', ['-c', command], { stdio: ['ignore', 'pipe', 'pipe'] })
    let said = ''
    for (const stream of [root.stdout, root.stderr]) stream.on('data', (text: Buffer) => (said += text.toString()))
    // Unlike `exit`, `close` comes after both outputs have ended, so `said` is complete.
    root.once('close', (code) => {
      // The output has to be there before `told`, because the script reads both as soon as `told`
      // appears.
      writeFileSync(`${told}.said`, said)
      writeFileSync(told, String(code))
    })
  }, 100)
}

/** Serves the folder with the packages as a local update feed. */
const serveFeed = (folder: string) =>
  createServer(({ url = '' }, response) => {
    // Only the last part of the requested path counts, so `/some/folder/app.deb` is answered with
    // `app.deb` from the folder. A missing file shows up as an error of the stream before anything
    // is sent, so the status can still become 404.
    createReadStream(path.join(folder, decodeURIComponent(path.basename(url))))
      .on('error', () => response.writeHead(404).end())
      .pipe(response)
  }).listen(Number(port), '127.0.0.1')

let passed = 0
let failed = 0
/** Later steps depend on earlier ones, so the first failure ends the test. */
async function step(name: string, act: () => Promise<void>) {
  if (failed) return
  const began = performance.now()
  const limit = AbortSignal.timeout(STEP_LIMIT_MS)
  const tooLong = new Promise<never>((_, reject) => limit.addEventListener('abort', () => reject(new Error('It took too long'))))
  // An error becomes a value here, so a failed step still gets its line with the time. Work that
  // took too long isn't stopped, just no longer waited for. It ends with the process.
  const failure = await Promise.race([act(), tooLong]).then(
    () => undefined,
    (error: unknown) => error,
  )
  console.log(`${failure ? '✗' : '✓'} ${name} ${((performance.now() - began) / 1000).toFixed(1)} s`)
  if (failure) console.log(failure)
  if (failure) failed++
  else passed++
}

const provider = await startProvider()
const display = await startDisplay()
const feed = serveFeed(path.dirname(newer))
const root = standForPkexec()
/**
 * `findWindow` sets both and the steps share them. They are replaced when the app starts again, so
 * a step has to read `window` afresh and not keep an older page.
 */
let open: Awaited<ReturnType<typeof attachToBrowser>> | undefined
let window: Page | undefined

/** Runs the app's menu entry like the desktop does, with files that the person opens with the app. */
function launch(...files: string[]) {
  const session = {
    ...personsOwn,
    USER: account,
    LANG: 'C.UTF-8',
    DISPLAY: display.name,
    TESSELWICK_BROWSER: path.join(home, 'browser/browser'),
  }
  // `setpriv` gives up root for the person's ids and groups, and `env -i` then starts from
  // nothing, so no variable of root's reaches the app. Each entry of `session` becomes one
  // argument, such as `LANG=C.UTF-8`.
  const person = [
    'setpriv',
    `--reuid=${uid}`,
    `--regid=${gid}`,
    '--init-groups',
    'env',
    '-i',
    ...Object.entries(session).map((one) => one.join('=')),
  ]
  // `gio` leaves the app running, so don't give the app an output that would stay open.
  const entry = path.join('/usr/share/applications', files.length ? FILES_ENTRY : PACKAGE_ENTRY)
  // Nothing waits for this process, so a caller has to wait for what the launch should bring
  // about.
  spawn(person[0], [...person.slice(1), 'gio', 'launch', entry, ...files], { stdio: 'ignore' })
}

async function startFromMenu() {
  forgetEndedBrowser(profiles)
  launch()
  await findWindow()
}

async function findWindow(): Promise<Page> {
  const signal = AbortSignal.timeout(START_LIMIT_MS)
  open = await attachToBrowser(profiles, signal)
  // The pages are listed anew at each try, since the window may open only after the browser can be
  // reached.
  const pages = () => open!.browser.contexts().flatMap((context) => context.pages())
  await until('a window is open', () => pages().length > 0, START_LIMIT_MS)
  window = pages()[0]
  await window.setViewportSize(SIZE)
  return window
}

/** The app's main process. */
const running = () => spawnSync('pgrep', ['-u', uid, '-f', `${PLACE}/current/dist/main/main.js`], { encoding: 'utf8' }).stdout.trim()

await step('the package installs with what it needs', async () => {
  // The last step purges the package, which would take away an install that somebody uses.
  if (installed().startsWith('installed')) throw new Error('Tesselwick is installed here already, and stays. Remove it first.')
  run('apt-get', 'update', '-qq')
  // AppArmor and `gio` come first, so that they are there when the package is set up. apt-get
  // rather than dpkg installs the package because it also fetches what it depends on. It takes
  // `older` for a file only if the path has a slash in it.
  for (const wanted of [['apparmor', 'libglib2.0-bin'], [older]]) run('apt-get', 'install', '-y', '--no-install-recommends', ...wanted)
  // The AppArmor installed here is expected to be one that can't read the profile, so the package
  // must not have left one. The last step covers the opposite case.
  if (existsSync(PROFILE)) throw new Error('AppArmor would no longer start: it has a profile that this version of it can’t read')
  // Arguments are evaluated from left to right, so `writeOpenBrowser` is done before the script is
  // read.
  give(await writeOpenBrowser(home), readFileSync(path.join(home, 'browser/browser'), 'utf8'))
})

await step('a person starts it from the menu and has a first answer, for which the agent runs programs and opens a page', async () => {
  answerAsides(provider)
  // A file left by a start without the package would hide the package's own menu entry.
  const before = path.join(home, '.local/share/applications/tesselwick.desktop')
  give(before, '')
  await startFromMenu()
  const setup = window!.locator('[data-setup]')
  const press = (name: string) => setup.getByRole('button', { name, exact: true }).click()
  await press('Get started')
  await press('Continue')
  await press('Connect a server on this computer')
  await setup.getByLabel('Base URL').fill(`${provider.address}/v1`)
  await press('Continue')
  await setup.getByRole('option', { name: /large/i }).waitFor()
  await press('Continue')
  // The pages before and after this one also have a Continue button. Without the wait, the next
  // press could land on the page that is just going away.
  await window!.getByRole('heading', { name: 'Pick a theme' }).waitFor()
  await press('Continue')
  await press('Open Tesselwick')

  // Each program leaves something to check: node prints 42 into the file, rg counts 1 line with
  // it, and the browser reads Harbour from the page's heading.
  const command = `printf %s "$(node -p '6 * 7')" > a.txt; rg --count 42 a.txt; agent-browser open ${provider.address}/page; agent-browser get text h1`
  provider.answerWhen(({ path: asked }) => !asked.startsWith('/v1'), {
    status: 200,
    headers: { 'content-type': 'text/html' },
    body: '<h1>Harbour',
  })
  let result = ''
  // The function gets the agent's next request, which holds what the command printed. It is kept
  // and checked further down, where a throw fails the step.
  provider.answer({ parts: [{ tool: 'bash', input: { activity: 'Looking', explanation: 'Looking', command } }] }, ({ text }) => {
    result = text
    return 'It is all there.'
  })
  await window!.getByRole('textbox', { name: 'New chat' }).click()
  await say(window!, 'Look around')
  await window!.getByRole('region', { name: 'Messages' }).getByText('It is all there.').waitFor({ timeout: 60_000 })
  await until('the earlier menu entry is gone', () => !existsSync(before))
  // The request is JSON text, so the line break after rg's 1 is a backslash and an n there. `[^]*`
  // also runs across real line breaks.
  if (!/1\\n[^]*Harbour/.test(result))
    throw new Error(`The agent heard something else: ${result.slice(result.indexOf('get text h1')).slice(0, 2000)}`)
})

await step('a file that the person opens with it comes up, whatever chat is on screen', async () => {
  const file = path.join(home, 'plan.md')
  give(file, 'The tour begins in spring.')
  // The person turns to their file manager, but without a window manager nothing takes the keyboard from the app.
  await window!.evaluate(() => dispatchEvent(new Event('blur')))
  launch(file)
  await window!.getByText('The tour begins in spring.').waitFor()
})

await step('Files shows a picture before it is opened', async () => {
  copyFileSync('/usr/share/icons/hicolor/192x192/apps/tesselwick.png', path.join(home, 'mark.png'))
  await window!.getByRole('button', { name: 'Files', exact: true }).click()
  await window!.locator('[data-file-system-item$="mark.png"]').click()
  const drawn = window!.locator('[data-app-tab-active] img').or(window!.getByRole('dialog').locator('img'))
  await window!.keyboard.press('Space')
  // The width is 0 as long as an image hasn't loaded or can't be read, so an `img` element alone
  // isn't enough.
  const isSeen = () => drawn.evaluateAll((all) => all.some((image) => (image as HTMLImageElement).naturalWidth > 1))
  await until('the picture is drawn', isSeen)
  await window!.keyboard.press('Escape')
})

await step('it is updated from its feed, starts again by itself, and has kept the chat', async () => {
  // The app checks for updates soon after its start.
  await window!.getByRole('button', { name: /^Update .+ ready$/ }).click({ timeout: 90_000 })
  await until('the newer version is installed', () => installed() === `installed ${versionOf(newer)}`, 90_000)
  forgetEndedBrowser(profiles)
  await findWindow()
  await window!.getByRole('button', { name: 'Chat', exact: true }).click()
  await window!.getByText('Spring tour').first().click()
  await window!.getByRole('region', { name: 'Messages' }).getByText('It is all there.').waitFor()
})

await step('a damaged package leaves the app as it is, and one that was killed half-way is mended by installing again', async () => {
  const damaged = path.join(home, 'damaged.deb')
  copyFileSync(older, damaged)
  // The package's description is at the front of a .deb, so dpkg can still read it and then lacks
  // the rest of the files.
  truncateSync(damaged, Math.round(statSync(older).size / 2))
  // One sum over the sorted sums and paths of all files, so a changed, added, missing or renamed
  // file alters it. Paths are relative, so it doesn't matter which folder `current` leads to.
  const filesNow = () => run('sh', '-c', `cd ${PLACE}/current && find . -type f -exec sha1sum {} + | sort | sha1sum`)
  const whole = filesNow()
  const dpkg = (file: string) => spawn('dpkg', ['-i', file], { stdio: 'ignore' })
  const [code] = (await once(dpkg(damaged), 'exit')) as [number]
  if (code === 0 || installed() !== `installed ${versionOf(newer)}`) throw new Error(`It took a damaged package: ${installed()}`)
  if (filesNow() !== whole) throw new Error('The app is not as it was')
  const killed = dpkg(newer)
  // Once the status is no longer `installed`, dpkg has begun to replace the package, and the kill
  // leaves it half done.
  await until('dpkg is at work', () => !installed().startsWith('installed'))
  killed.kill('SIGKILL')
  // A dpkg that is still alive holds the lock on the package database, and the next one would
  // fail.
  await once(killed, 'exit')
  run('dpkg', '-i', newer)
  if (filesNow() !== whole) throw new Error('The app is not as it was')
})

await step('the app that was running meanwhile still has all its own files', async () => {
  // For a program whose file was deleted, Linux adds ` (deleted)` to this link, so the path below
  // wouldn't exist.
  const program = readlinkSync(`/proc/${running()}/exe`)
  if (!existsSync(program)) throw new Error(`It has lost ${program}`)
  // `current` is resolved first, because the link in `/proc` names the real folder.
  if (program.startsWith(realpathSync(`${PLACE}/current`))) throw new Error('Its files are those of the newer install')
})

await step('it is removed whole, also where AppArmor has a profile that lets it make a sandbox', async () => {
  // pkill fails when nothing matches, so this also demands that the app was still running.
  run('pkill', '-TERM', '-u', uid, '-f', `${PLACE}/current/dist/main/main.js`)
  await until('the app has ended', () => !running())
  // Stands for a newer AppArmor, which can read the profile.
  const [asked, standIn] = [path.join(home, 'asked-parser'), path.join(home, 'parser')]
  // It writes down its arguments, one line for each call, and succeeds, which the package takes as
  // a yes to its profile.
  give(standIn, `#!/bin/sh\necho "$*" >> ${asked}\n`)
  const parser = run('sh', '-c', 'command -v apparmor_parser').trim()
  run('mount', '--bind', standIn, parser)
  try {
    run('dpkg', '-i', newer)
    const [, pattern = ''] = / (\/\S+) flags=\(unconfined\) \{ userns, \}/.exec(readFileSync(PROFILE, 'utf8')) ?? []
    // AppArmor goes by a program's real path, so the pattern is compared with that and not with
    // the one through `current`.
    const program = realpathSync(globSync(`${PLACE}/current/node_modules/node-*/bin/node`)[0])
    if (!path.matchesGlob(program, pattern)) throw new Error(`The profile isn’t for ${program}, but for ${pattern}`)
    run('apt-get', 'purge', '-y', 'tesselwick')
  } finally {
    run('umount', parser)
  }
  const told = readFileSync(asked, 'utf8')
  // Installing tries the profile and then loads it, and purging unloads it. The comparison is
  // exact, so a further call or another order fails too.
  if (told !== `-QK\n-r ${PROFILE}\n-R ${PROFILE}\n`) throw new Error(`AppArmor was told: ${told}`)
  const left = globSync(['/usr/**/*tesselwick*', '/etc/**/*tesselwick*', '/var/cache/tesselwick*', '/opt/*tesselwick*'])
  if (left.length) throw new Error(`These stay behind: ${left.join(', ')}`)
})

// Has to come before the display stops. There is no window if the first step failed, and a closed
// one can't be pictured, neither of which may hide the result.
if (failed) await window?.screenshot({ path: '/tmp/installed-app.png' }).catch(() => {})
console.log(`\n${passed} passed, ${failed} failed`)
clearInterval(root)
feed.close()
await display.stop()
// Exits outright, since the provider, the browser connection or a step that took too long could
// keep the process alive.
process.exit(failed ? 1 : 0)
