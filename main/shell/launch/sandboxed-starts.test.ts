/*
 * Starts real shell scripts through execShim with the reach of a test chat, and checks what they
 * can read, change and connect to, and what the agent is told about refusals. A test first calls
 * openStarts, then lays out files, grants and rules on its disk, and only then calls run. Each run
 * gives an exit code and one joined text, which the tests match by pattern. Changes are also read
 * back by the test process itself, outside the sandbox, so a program's own word isn't enough.
 * Helper folders and background programs last until the test that made them has finished.
 */
import { spawn } from 'node:child_process'
import { chmodSync, chownSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { NativeReach } from '../../base/turns/call-context.ts'
import { withinCall } from '../../base/turns/call-context.ts'
import { CHAT, chat, createChatDisk, grant, rule } from '../file-system/chat-disk.fixture.ts'
import { chatNativeReach } from '../paths/session-layout.ts'
import { execShim } from './run-native.ts'

/** Runs a script in the system's own shell as a program of the chat. */
function openStarts() {
  const disk = createChatDisk()
  const run = async (script: string, more: Partial<NativeReach> = {}, env: Record<string, string> = {}) => {
    // The reach is asked for in each run and not once in openStarts, because tests set their
    // grants and rules after openStarts has returned.
    const reach = await chatNativeReach({ chatId: CHAT })
    if (!reach) throw new Error('The chat has no reach')
    const options = { cwd: disk.work, env, stdin: 'ignore' as const }
    const ended = await withinCall({ nativeReach: { ...reach, ...more } }, () => execShim('/bin/bash', ['-c', script], options))
    // Standard output comes first, then standard error, then the launch error, whatever the order
    // in time. Patterns over this text rely on that: what `cat` printed stands before a refusal
    // that happened earlier.
    return { exitCode: ended.exitCode, said: ended.stdout.toString() + ended.stderr + (ended.shortMessage ?? '') }
  }
  return { disk, run }
}

function inComputersTemp() {
  const folder = mkdtempSync('/tmp/others-')
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

/** Starts another program, and waits for its first output. */
function listen(script: string, options: { uid?: number; gid?: number; cwd: string }): Promise<void> {
  // Settles only on output. A child that dies silently leaves the promise pending, so the test
  // ends by its timeout.
  const { promise, resolve } = Promise.withResolvers<void>()
  const child = spawn(process.execPath, ['-e', script], { ...options, stdio: ['ignore', 'pipe', 'ignore'] })
  child.stdout.once('data', () => resolve())
  onTestFinished(() => void child.kill('SIGKILL'))
  return promise
}

/** Creates and deletes sockets as fast as it can: with the same name, next to files, and each in its own folder. */
const RESTLESS = `
  const { mkdtempSync, rmSync } = require('node:fs')
  const { createServer } = require('node:net')
  const own = process.cwd()
  async function listen(place) {
    const server = createServer().on('error', () => {})
    await new Promise((resolve) => server.listen(place, resolve).on('error', resolve))
    if (Math.random() < 0.2) await new Promise((resolve) => setTimeout(resolve, 3))
    await new Promise((resolve) => server.close(resolve))
  }
  const again = async (once) => { for (;;) await once() }
  let count = 0
  again(() => listen(own + '/same.sock'))
  again(() => listen(own + '/' + count++))
  again(async () => { const folder = mkdtempSync(own + '/own-'); await listen(folder + '/agent'); rmSync(folder, { recursive: true }) })
  console.log('begun')`

test('programs can start while other programs’ sockets appear and disappear', async () => {
  const { disk, run } = openStarts()
  const [changeable, readable] = [path.join(disk.root, 'tmp/others'), disk.at('others')]
  for (const cwd of [changeable, readable]) {
    mkdirSync(cwd)
    writeFileSync(path.join(cwd, 'notes'), '')
    // Waits for `begun`, so the sockets are already coming and going before the first start below.
    await listen(RESTLESS, { cwd })
  }
  // Compares the whole text, so a start that succeeds but prints a warning fails too.
  for (let start = 0; start < 30; start++) expect(await run('echo begun')).toEqual({ exitCode: 0, said: 'begun\n' })
}, 60_000)

const isRoot = process.getuid?.() === 0
// Needs root, because chownSync and spawning under another uid are refused to ordinary users.
test.runIf(isRoot)('a program of the administrator starts next to those of other accounts, and can reach none', async () => {
  const { run } = openStarts()
  const account = 54_321
  const theirs = inComputersTemp()
  // mkdtempSync makes a folder that only its owner may enter. Without this, the other account
  // couldn't get to its own subfolders.
  chmodSync(theirs, 0o755)
  for (const name of ['closed', 'open']) {
    const socket = `${theirs}/${name}/socket`
    mkdirSync(path.dirname(socket))
    writeFileSync(`${theirs}/${name}/notes`, name)
    // Must come before the listener starts: binding creates the socket file in this folder, which
    // the other account may do only once it owns it.
    chownSync(path.dirname(socket), account, account)
    // With writableAll, the socket's own mode refuses nobody, so a failed connection has another
    // cause.
    const script = `require('node:net').createServer().listen({ path: '${socket}', writableAll: true }, () => console.log(1))`
    await listen(script, { cwd: '/', uid: account, gid: account })
  }
  // Only the owning account may enter now. Root's usual power to pass over file modes would still
  // get in, so the expected denial shows that the program lacks it.
  chmodSync(`${theirs}/closed`, 0o700)
  const connect = (name: string) =>
    `python3 -c 'import socket; socket.socket(socket.AF_UNIX).connect("${theirs}/${name}/socket"); print("reached")'`
  const { said } = await run(`cat ${theirs}/open/notes; ${connect('open')}; ${connect('closed')}`)
  expect(said).toMatch(/^open[^]*(?:Permission denied|refused)[^]*Permission denied/)
  expect(said).not.toContain('reached')
})

test('a program sees nothing of its sandbox’s launcher, and an impossible program gives an ordinary error', async () => {
  const { disk, run } = openStarts()
  // The fourth is the listed folder. The test runner may have left others open, with high numbers.
  expect((await run('ls /proc/self/fd | grep -x "[0-9]\\{1,2\\}"')).said).toBe('0\n1\n2\n3\n')
  // The values are empty and the names short, about 20 KB together, so it is the number of
  // variables that is extreme, not their size.
  const tooMany = Object.fromEntries(Array.from({ length: 3000 }, (_value, index) => [`V${index}`, '']))
  const { exitCode, said } = await run('true', {}, tooMany)
  // An undefined exit code means that the program never ran, as opposed to one that ran and
  // failed.
  expect([exitCode, said]).toEqual([undefined, expect.stringContaining('Its sandbox could not be set up')])
  expect(said).not.toContain(disk.at('.config'))
})

test('a chat with 3,500 files that were opened one by one starts programs, and the agent is told which they don’t reach', async () => {
  const { disk, run } = openStarts()
  const files = Array.from({ length: 3500 }, (_, index) => disk.write(disk.at(`Photos/${index}`), ''))
  disk.set(chat({ grants: files.map((file) => ({ ...grant(file), kind: 'file' as const })) }))
  // The last file granted is still changeable, while the first has become read-only. The closing
  // `echo` makes the script succeed, so the note is expected even with exit code 0.
  const { said } = await run(`cd ${disk.at('Photos')} && echo new > 3499; echo new > 0; echo end`)
  // The pattern accepts 2,000 to 2,999 refused files, so between 501 and 1,500 of the 3,500 stay
  // changeable.
  expect(said).toMatch(/Read-only file system[^]*Programs can't change 2,\d+ of the files/)
  expect(readFileSync(files[3499], 'utf8')).toBe('new\n')
})

test('a folder with too many files next to a protected link becomes read-only, and the agent is told why', async () => {
  const { disk, run } = openStarts()
  const project = disk.at('Projects')
  for (let file = 0; file < 4000; file++) disk.write(`${project}/${file}`, '')
  disk.write(disk.at('elsewhere/own/diary'), 'SECRET')
  symlinkSync(disk.at('elsewhere'), `${project}/link`)
  // The rule names the closed place by its path through the link, while the files really lie in
  // `elsewhere/own`. The link therefore has to stay as it is, which is why the script tries to
  // delete it.
  disk.set({ ...chat({ grants: [grant(project)] }), folders: [rule(`${project}/link/own`, 'never')] })
  const { said } = await run(`cat ${project}/link/own/diary; cd ${project} && rm link; echo new > 1; echo end`)
  expect(said).toMatch(/diary: Permission denied[^]*Read-only file system[^]*Programs only read/)
  expect(said).toContain(`the link ${project}/link leads to a closed place`)
  expect(readFileSync(`${project}/1`, 'utf8')).toBe('')
})

test('5,000 closed places stay closed, and programs still start', async () => {
  const { disk, run } = openStarts()
  const closed = Array.from({ length: 5000 }, (_name, project) => disk.at(`Projects/${project}/.env`))
  for (const file of closed) disk.write(file, 'SECRET')
  disk.write(disk.at('Projects/own/notes'), 'notes')
  disk.set({ ...chat({ grants: [grant(disk.at('Projects/own'))] }), folders: closed.map((file) => rule(file, 'never')) })
  // Reads the first and last closed file by name. The `grep` goes over the whole tree, so a single
  // place left open in between would print its content.
  const { said } = await run(
    `cat ${disk.at('Projects/own/notes')}; cat ${closed[0]} ${closed[4999]}; grep -r SECRET ${disk.at('Projects')}`,
  )
  expect(said).toMatch(/^notes[^]*Permission denied[^]*holds 5,000 closed places/)
  expect(said).not.toContain('SECRET')
}, 60_000)

test('a chat’s own temporary folder is /tmp for its programs, with its kept files and nothing else', async () => {
  const { disk, run } = openStarts()
  const computers = inComputersTemp()
  // Each file holds its own relative name without a line break. Printing two in a row gives
  // `given/fileread.txt`, which the pattern below expects.
  for (const name of ['given/file', 'given/closed/file', 'read.txt', 'other']) disk.write(path.join(computers, name), name)
  disk.set({ ...chat({ grants: [grant(`${computers}/given`)] }), folders: [rule(`${computers}/given/closed`, 'never')] })
  const folder = disk.at('own-temp')
  mkdirSync(folder)
  // `given` is granted and kept, so it can be changed; `read.txt` is only kept, so it can only be
  // read; `other` is neither, so it doesn't exist for the program.
  const temp = { folder, kept: [`${computers}/given`, `${computers}/read.txt`] }
  const { said } = await run(
    `cd ${computers}; echo own > /tmp/own; cat /var/tmp/own given/file read.txt; echo changed > given/file; echo changed > read.txt; cat given/closed/file other`,
    { temp },
  )
  expect(said).toMatch(/^own\ngiven\/fileread\.txt[^]*read.txt: Read-only[^]*closed\/file: Permission denied[^]*other: No such file/)
  // What the program wrote to /tmp lies in the chat's folder, and it read the same file back
  // through /var/tmp.
  expect(readFileSync(`${folder}/own`, 'utf8')).toBe('own\n')
  expect(readFileSync(`${computers}/given/file`, 'utf8')).toBe('changed\n')
})

test.runIf(process.platform === 'linux')('when memory runs out, agents’ programs end before the person’s pages', async () => {
  const { run } = openStarts()
  // Starts 20 at the same time and checks each one. An error text in place of the number becomes
  // NaN, which fails the comparison as well.
  const starts = await Promise.all(Array.from({ length: 20 }, () => run('/bin/cat /proc/self/oom_score_adj')))
  // The browser gives 300 to pages.
  for (const { said } of starts) expect(Number(said)).toBeGreaterThan(300)
})
