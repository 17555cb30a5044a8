/*
 * Checks the Linux side of updating by running the generated shell scripts for real, with
 * processes and files in temporary folders. In the Debian tests, `handOver` puts small programs
 * ahead of the system's in PATH, so root's command runs as the current user and nothing is really
 * installed. Those programs and the tests communicate through files in one folder: a test creates
 * `before`, `breaks` or `runs` to steer them, and reads `calls`, `installed` and `relaunched`
 * afterwards. Such files must exist before `quit`, since the script acts as soon as the app's
 * process has ended.
 */
import { spawn } from 'node:child_process'
import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { publishedSha512 } from './checksum.ts'
import { reportPreviousInstall, startDetachedInstall } from './install-script.ts'
import { replaceAppImage } from './linux-installer.ts'
import { restartCommand } from './linux-installer.ts'

const sha512 = (bytes: Buffer | string) => createHash('sha512').update(bytes).digest('base64')
const newFolder = () => mkdtempSync(path.join(tmpdir(), 'install-'))

/** Replaces the system's programs with small scripts that record what happens to the package. */
const PROGRAMS = {
  pkexec: 'shift; exec "$@"',
  'systemd-run': 'while [ "$1" != -- ]; do shift; done; shift; echo scoped >> "$AT/calls"; exec "$@"',
  'dpkg-deb': 'case "$3" in Package) echo tesselwick;; Version) echo 1.2.0;; esac',
  dpkg: '[ "$1" = --compare-versions ] && exec /usr/bin/dpkg "$@"; echo "dpkg $1" >> "$AT/calls"; [ -e "$AT/breaks" ] && exit 1; cp "$2" "$AT/installed"',
  'apt-get': 'echo "apt-get $*" >> "$AT/calls"',
  'dpkg-query': '[ -e "$AT/installed" ] && echo "installed 1.2.0" || cat "$AT/before" 2>&- || echo "installed 1.0.0"',
  pgrep: '[ -e "$AT/runs" ]',
  'my app': 'echo "$*" > "$AT/relaunched"',
}

/** Starts an app and passes its package on. `quit` ends the app and waits for the script's last output. */
async function handOver() {
  const at = newFolder()
  const bin = path.join(at, 'bin')
  mkdirSync(bin)
  for (const [name, text] of Object.entries(PROGRAMS)) writeFileSync(path.join(bin, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  // The apostrophe and the space would break the script if a path were put into it unquoted.
  const installer = path.join(at, "it's new.deb")
  const bytes = randomBytes(5000)
  writeFileSync(installer, bytes)
  const app = spawn('sleep', ['60'])
  onTestFinished(() => void app.kill())
  await startDetachedInstall({
    userDataDir: at,
    logger: silentLogger,
    installer,
    sha512: sha512(bytes),
    command: [path.join(bin, 'my app'), '--open', "a friend's file"],
    pid: app.pid,
    environment: { ...process.env, AT: at, PATH: `${bin}:${process.env.PATH}` },
    guardedFolder: at,
  })
  const log = path.join(at, 'update-install.log')
  const read = (name: string) => (existsSync(path.join(at, name)) ? readFileSync(path.join(at, name), 'utf8') : undefined)
  // From this line on, the script only waits for the app, and root's command hasn't copied the
  // package yet. So a test can still change files before it calls `quit`.
  await vi.waitFor(() => expect(read('update-install.log')).toContain(`waiting for pid ${app.pid} to exit`))
  return {
    at,
    installer,
    bytes,
    read,
    quit: async () => {
      app.kill()
      await vi.waitFor(() => expect(readFileSync(log, 'utf8')).toMatch(/ finished\n$/))
      // The script deletes itself only after its last line of output. The prefix covers both the
      // script and root's copy of the package, so this also proves that neither stays behind.
      await vi.waitFor(() => expect(readdirSync(at).filter((name) => name.startsWith('tesselwick-'))).toEqual([]))
      return readFileSync(log, 'utf8')
    },
  }
}

test('a Debian package is installed once the app has ended, and the app then restarts and reports the result', async () => {
  const { at, bytes, quit, read } = await handOver()
  expect(read('calls')).toBe('scoped\n')
  expect(await quit()).toContain('install exited 0\nrelaunching\n')
  expect(readFileSync(path.join(at, 'installed'))).toEqual(bytes)
  // The app is started in the background, so its file may appear only after the log is complete.
  await vi.waitFor(() => expect(read('relaunched')).toBe("--open a friend's file\n"))

  const info = vi.fn<(text: unknown) => void>()
  reportPreviousInstall({ userDataDir: at, logger: { ...silentLogger, info } })
  // The second call must add nothing, because the first one has used up the log.
  reportPreviousInstall({ userDataDir: at, logger: { ...silentLogger, info } })
  expect(info.mock.calls).toEqual([[expect.stringMatching(/^Previous update install:\n===[^]*finished$/)]])
})

test('a package that was replaced after the check is not installed, and the old app restarts', async () => {
  const { installer, quit, read } = await handOver()
  // The script already contains the digest of the original bytes, and root's copy is made only
  // after the app has ended. So the copy has the new content, and its digest no longer fits.
  writeFileSync(installer, 'a program of somebody else')
  expect(await quit()).toContain('the package is not the one that was published\ninstall exited 65\nrelaunching')
  expect(read('calls')).toBe('scoped\n')
  await vi.waitFor(() => expect(read('relaunched')).toBeDefined())
})

test('a package older than the installed one is refused, whatever its feed says', async () => {
  const { at, quit, read } = await handOver()
  // The real dpkg compares the versions, so this needs a system that has it. 1.2.0 is older than
  // 1.10.0 because 2 is less than 10, though as text it would sort after it.
  writeFileSync(path.join(at, 'before'), 'installed 1.10.0')
  expect(await quit()).toContain('the package is tesselwick 1.2.0, older than 1.10.0, which is installed\ninstall exited 65\nrelaunching')
  expect(read('installed')).toBeUndefined()
})

test('an unsuccessful installation counts as failed, removes nothing else, and starts no second app', async () => {
  const { at, quit, read } = await handOver()
  // With `breaks`, dpkg fails, and the apt-get that follows succeeds without installing anything.
  // Only the final query, which still finds 1.0.0, reveals the failure and leads to exit code 70.
  writeFileSync(path.join(at, 'breaks'), '')
  writeFileSync(path.join(at, 'runs'), '')
  const log = await quit()
  expect(log).toContain('wanted tesselwick 1.2.0, the system has: installed 1.0.0\ninstall exited 70\n')
  expect(log).toContain('an instance is already running, not relaunching')
  expect([read('calls'), read('relaunched')]).toEqual(['scoped\ndpkg -i\napt-get install -f -y --no-remove\n', undefined])
})

test('an AppImage is replaced completely by the published one, or not at all', async () => {
  const at = newFolder()
  const [app, download] = [path.join(at, 'Tesselwick.AppImage'), path.join(at, 'new')]
  writeFileSync(app, 'old', { mode: 0o755 })
  writeFileSync(download, 'new')
  await expect(replaceAppImage(app, download, sha512('published'))).rejects.toThrow("doesn't match the one that was published")
  // The listing includes hidden files, so it also shows that the partial copy next to the app was
  // deleted.
  expect([readFileSync(app, 'utf8'), readdirSync(at)]).toEqual(['old', ['Tesselwick.AppImage', 'new']])
  await replaceAppImage(app, download, sha512('new'))
  // The download isn't executable, so the mode must come from the old app.
  expect([readFileSync(app, 'utf8'), statSync(app).mode & 0o777]).toEqual(['new', 0o755])
})

test.each([true, false])('the app restarts with the same arguments (bash: %s)', async (bash) => {
  const file = path.join(newFolder(), 'said')
  // Its parent never collects it.
  const parent = spawn('sh', ['-c', 'sleep 60 & echo $!; exec sleep 60'])
  onTestFinished(() => void parent.kill())
  const old = Number(await once(parent.stdout, 'data'))
  // Here `$0` is the file and `$@` the three arguments after it. Renaming the finished part keeps
  // the test from reading a half-written file.
  const script = 'printf "%s\\n" "$@" > "$0.part"; mv "$0.part" "$0"'
  const { program, args } = restartCommand({ argv: ['-c', script, file, 'a b', "it's", ''], bash, executable: 'sh', pid: old })
  spawn(program, args, { stdio: 'ignore' })
  // Leaves enough time for a restart that doesn't wait to show itself.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(existsSync(file)).toBe(false)
  // As nobody collects it, the killed process remains as a zombie, which `kill -0` still finds.
  // The wait has to count it as ended.
  process.kill(old)
  await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toBe("a b\nit's\n\n"))
})

// A matching name wins, then a single file with the same ending in any case. Two `.deb` files with
// other names give no answer rather than a guess.
test.each([
  ['its own name, written as an address', ['My%20App-2.deb', 'other.deb'], 'first'],
  ['the only one of its kind', ['App_2.DEB', 'App.AppImage'], 'first'],
  ['none of several', ['a.deb', 'b.deb'], undefined],
])('the published checksum is found by %s', (_name, urls, found) => {
  const files = urls.map((url, index) => ({ url, sha512: index ? 'other' : 'first' }))
  expect(publishedSha512({ files }, '/cache/My App-2.deb')).toBe(found)
})
