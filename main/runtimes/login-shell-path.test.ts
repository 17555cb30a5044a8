/*
 * Runs the PATH lookup against a generated shell script and checks a plain environment object, the
 * log and the cache file, so the test process keeps its own PATH. A start sets a provisional PATH
 * at once; the shell's answer arrives later. Await `shellPathReady` before the next start, because
 * it only follows the latest one.
 */
import { chmodSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { shellPathReady, startLoginShellPath } from './login-shell-path.ts'

/** A person whose login shell runs this script before anything else. */
function openShell(profile: string) {
  const folder = mkdtempSync(path.join(tmpdir(), 'shell-'))
  const shell = path.join(folder, 'shell')
  // Skips options such as `-l -i` up to `-c`, then evaluates the command after it, so the
  // profile's PATH is what the command reports.
  writeFileSync(shell, `#!/bin/sh\n${profile}\nwhile [ "$1" != -c ]; do shift; done\neval "$2"\n`)
  chmodSync(shell, 0o755)
  const logged: string[] = []
  const cacheFile = path.join(folder, 'saved')
  return {
    cacheFile,
    folder,
    logged,
    start: (launchPath: string, timeoutMs = 10_000) => {
      const environment: Record<string, string | undefined> = { PATH: launchPath }
      const log = (words: string) => logged.push(words)
      // A fixed platform keeps the fallback folders the same on every machine.
      startLoginShellPath({ cacheFile, environment, log, ownFolder: '/app', platform: 'linux', shell, timeoutMs })
      return environment
    },
  }
}

test('programs from the person’s terminal are found after those of the app, and without a delay from the second launch on', async () => {
  // The welcome text comes before the first mark in the output, so its PATH is not taken for the
  // answer.
  const { cacheFile, logged, start } = openShell('echo "Welcome PATH=/nowhere"; PATH=/person:/usr/bin')
  const first = start('/usr/bin:/given')
  expect(first['PATH']).toMatch(/^\/usr\/bin:\/given:\/usr\/local\/bin/)
  // Does what the app does after the start. `/app` stands before the first folder known from the
  // start, so it stays in front when the shell's folders are inserted.
  first['PATH'] = `/app:${first['PATH']}`
  await shellPathReady()
  expect(first['PATH']).toBe('/app:/person:/usr/bin:/given')
  expect(logged).toEqual([expect.stringMatching(/^Login shell PATH read from .* in \d+ ms$/)])
  expect(readFileSync(cacheFile, 'utf8')).toBe('/person:/usr/bin')
  // Checked before any waiting: the saved answer is already in use.
  expect(start('/usr/bin:/given')['PATH']).toBe('/person:/usr/bin:/given')
  await shellPathReady()
})

test('a profile that leaves a program running does not hide the PATH', async () => {
  // The sleeping program holds the output open beyond the 2000 ms limit, so the answer has to come
  // from the printed marks, not from the end of the output.
  const { logged, start } = openShell('sleep 5 & PATH=/person')
  start('/usr/bin', 2000)
  await shellPathReady()
  expect(logged).toEqual([expect.stringMatching(/^Login shell PATH read/)])
})

test('an app that restarted itself, or was started by one of its programs, still prefers its own programs', async () => {
  const { cacheFile, start } = openShell('PATH="/person:$PATH"')
  // The second round starts with a saved answer, yet the shell is given only the launch PATH.
  for (const launchPath of ['/app:/usr/bin', '/usr/bin']) {
    const environment = start(launchPath)
    environment['PATH'] = `/app:${environment['PATH']}`
    await shellPathReady()
    expect([environment['PATH'], readFileSync(cacheFile, 'utf8')]).toEqual(['/app:/person:/usr/bin', '/person:/usr/bin'])
  }
  // The app's own folder is dropped from a saved list too.
  writeFileSync(cacheFile, '/app:/person')
  expect(start('/usr/bin')['PATH']).toBe('/person:/usr/bin')
  await shellPathReady()
})

// The second profile's background loop adds to a file beside the script, so a file that still
// grows reveals a survivor.
test.each([
  ['exit 3', 10_000, /printed no PATH \(exit 3\)$/],
  ['(while :; do echo . >>"$0.beats"; sleep 0.02; done) & wait', 500, /did not print its PATH within 500 ms$/],
])('a shell that does "%s" changes nothing, and leaves nothing running', async (profile, timeoutMs, words) => {
  const { cacheFile, folder, logged, start } = openShell(profile)
  writeFileSync(cacheFile, '/saved')
  const environment = start('/usr/bin', timeoutMs)
  await shellPathReady()
  expect(environment['PATH']).toBe('/saved:/usr/bin')
  expect(logged).toEqual([expect.stringMatching(words)])
  expect(logged[0]).toContain('keeping the saved one')
  const beats = () => statSync(path.join(folder, 'shell.beats'), { throwIfNoEntry: false })?.size
  await sleep(50)
  const atEnd = beats()
  // Long enough for a surviving loop to write several more times; without a file, both sizes are
  // undefined.
  await sleep(100)
  expect(beats()).toBe(atEnd)
})
