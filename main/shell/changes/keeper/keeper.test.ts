/*
 * Runs real programs in a watched chat and compares what the journal then holds, put into words,
 * with what the programs did. Several tests also read the kept originals, since a journal line is
 * of use only if its copy still has the old content. Others write to the same files as the person
 * would, kill keepers or the app midway, or exchange links during a command. Where something must
 * be noted before the next step makes sense, they poll the journal instead of trusting to time
 * alone.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { watchingPrograms } from '../../commands/git/made-repositories.ts'
import { rule } from '../../file-system/chat-disk.fixture.ts'
import { launchNative } from '../../launch/launch-native.ts'
import { nativeReachFor } from '../../sandbox/native-reach.ts'
import { createWatchedChat, inWords } from './watched.fixture.ts'

/**
 * The programs use bash, `/proc` and Linux system calls, so elsewhere these tests are skipped.
 */
const isLinux = process.platform === 'linux'

/**
 * The script stands in double quotes for the shell, so it may contain only single quotes, and a
 * `$` in it would be expanded.
 */
const python = (script: string) => `/usr/bin/python3 -c "${script}"`

// Each row begins with the same files. A write through a second name is told under the first:
// after `ln a other`, `echo x > other` gives `changed a: A`. The later `removed a: A` still shows
// A, because it refers to what the turn found, not to what the program wrote. `left` lines don't
// appear in these lists.
test.runIf(isLinux).for<[what: string, script: string, noted: string[]]>([
  ['appending', 'echo more >> a', ['changed a: A']],
  ['writing again and again', 'for i in 1 2 3; do echo $i > a; done', ['changed a: A']],
  ['a new file, also one that is removed again', 'echo > new; echo > gone; rm gone', ['made new', 'made gone']],
  ['removing', 'rm a link; rmdir empty', ['removed a: A', 'removed link: a', 'removed empty: folder']],
  ['a folder with all in it', 'rm -r full', ['removed full/c: C', 'removed full: folder']],
  ['moving over another file', 'mv a b', ['removed b: B', 'moved a to b']],
  ['through a link', 'echo x > link', ['changed a: A']],
  ['saving anew, as editors do', 'echo x > a.new && mv a.new a', ['made a.new', 'removed a: A', 'moved a.new to a']],
  ['one of two names', 'ln a other && echo x > other && rm a', ['made other', 'changed a: A', 'removed a: A']],
  [
    'both of two names',
    'ln a other && echo x > other && sleep 0.3 && rm other && rm a',
    ['made other', 'changed a: A', 'removed other: A', 'removed a: A'],
  ],
  [
    'through a further name that is removed again',
    'ln a other && echo x > other && rm other',
    ['made other', 'changed a: A', 'removed other: A'],
  ],
  ['a name without its file', 'ln a other && rm a && echo x > other', ['made other', 'removed a: A', 'changed other: A']],
  ['permissions', 'chmod 600 a', ['permissions a: 644']],
  [
    'two things that would take each other’s place',
    python(`import ctypes; ctypes.CDLL(None).renameat2(-100, b'a', -100, b'b', 2) and open('refused', 'w')`),
    ['made refused'],
  ],
  ['by way of an open folder', `cd full && exec 9< .. && echo x > /proc/self/fd/9/a`, ['changed a: A']],
  [
    'by the kernel’s own links, however they are spelled',
    'echo x > //proc/self/cwd/a; rm /proc/./thread-self/cwd/b',
    ['changed a: A', 'removed b: B'],
  ],
  ['by a link to such a link', 'ln -s /proc/self/cwd way && echo x > way/a', ['made way', 'changed a: A']],
  [
    'at a place where creating a file failed first',
    `ulimit -Sn 3; echo > new; ulimit -Sn 100; mv a new; echo x > new`,
    ['made new', 'moved a to new', 'changed new: A'],
  ],
  ['what can’t be done', `mv a empty/no/ ; mkdir full; rmdir full; rm empty; echo > full; echo > no/such`, []],
  ['reading', 'cat a b full/c; ls; [ -w a ]', []],
  ['the chat’s own temporary files', 'echo x > /tmp/x; rm /tmp/x; echo > /dev/null', []],
  ['a name that is no text', `echo > $'\\xff'`, ['missed a name that is no text']],
])('what a program changes is noted with its originals: %s', async ([, script, expected]) => {
  // A new chat for each row, so no row sees what another has changed.
  const { disk, noted, place, run } = await createWatchedChat()
  for (const [name, content] of [
    ['a', 'A'],
    ['b', 'B'],
    ['full/c', 'C'],
  ])
    disk.write(place(name), `${content}\n`)
  mkdirSync(place('empty'))
  symlinkSync('a', place('link'))
  // Sets the mode outright, so that the row with `chmod 600 a` can expect `permissions a: 644`
  // whatever the umask is.
  for (const name of ['a', 'b']) chmodSync(place(name), 0o644)
  await run(script)
  // Compares order and number too. An empty list therefore shows that reading, or trying what
  // can't be done, leaves nothing in the journal.
  expect(inWords(await noted(), disk.work)).toEqual(expected)
})

test.runIf(isLinux)('a program gets its input and a token, also when its changes are noted', async () => {
  const { disk, inCall, noted, place } = await createWatchedChat()
  const start = { program: '/bin/bash', cwd: disk.work, env: {}, stdout: 'read', stderr: 'read' } as const
  // The token comes on descriptor 3, apart from the input. The loop ends when the input does, and
  // each line starts a `tee` of its own.
  const args = ['-c', 'read token <&3; while read line; do echo "$token $line" | tee -a log; done']
  const { exited, stderr, stdin, stdout } = await inCall(
    () => launchNative({ ...start, args, stdin: 'write', tokenLine: 'secret' }),
    'ses_1-a',
  )
  stdin?.write('one\n')
  stdin?.end('two\n')
  expect([await text(stdout!), await text(stderr!), await exited]).toEqual(['secret one\nsecret two\n', '', { exitCode: 0 }])
  expect(readFileSync(place('log'), 'utf8')).toBe('secret one\nsecret two\n')
  // The second `tee` opens a log that the turn made itself, so there is no original to keep and no
  // `changed` follows.
  expect(inWords(await noted(), disk.work)).toEqual(['made log'])
})

test.runIf(isLinux)('nothing starts that reaches as much as an agent’s programs while nobody notes what it changes', async () => {
  const { disk, place } = await createWatchedChat()
  const layout = await disk.layout()
  const reach = nativeReachFor(layout.rules, layout)
  const start = {
    program: '/bin/sh',
    args: ['-c', 'echo a >a'],
    cwd: disk.work,
    env: {},
    reach,
    stdout: 'ignore',
    stderr: 'ignore',
  } as const
  await expect(launchNative(start)).rejects.toThrow('Nobody notes what /bin/sh changes')
  // The refusal has to come before the program starts, so the file it would have made must not
  // exist.
  expect(existsSync(place('a'))).toBe(false)
  // The very same start works here, which shows that only the missing watcher was the reason for
  // the refusal.
  const { exited } = await watchingPrograms(layout, () => launchNative(start))
  await exited
  expect(readFileSync(place('a'), 'utf8')).toBe('a\n')
})

test.runIf(isLinux)('what the person saves in place while a long command runs, or afterwards, is not the program’s', async () => {
  const { noted, place, run } = await createWatchedChat()
  writeFileSync(place('letter'), 'before')
  // The three seconds are for the person's save. The keeper looks for closed files once it has had
  // 30 ms without a report, so `left` is noted long before the second write.
  const running = run('echo program > letter; sleep 3; echo again > letter; sleep 0.2 & exit')
  // Only after `left` does a write count as somebody else's. Saving earlier could pass for the
  // program's own change.
  await expect.poll(async () => (await noted()).some((change) => 'left' in change)).toBe(true)
  writeFileSync(place('letter'), 'by the person')
  await running
  const changes = await noted()
  const originals = changes.flatMap((change) => ('changed' in change ? readFileSync(change.original.copy!, 'utf8') : []))
  // A file is noted once for each program until somebody else writes there. The person's save
  // makes the second write need an original of its own.
  expect(originals).toEqual(['before', 'by the person'])
  const left = changes.findLast((change) => 'left' in change)
  // `again` and its newline are 6 bytes, while `program` with its newline would be 8, so this is
  // how the last write left the file.
  expect(left).toMatchObject({ left: place('letter'), size: 6, written: statSync(place('letter')).mtimeMs })
})

test.runIf(isLinux)('what the person saves where a program couldn’t create a file is not the program’s', async () => {
  const { disk, noted, place, run } = await createWatchedChat()
  // With at most 3 descriptors, all taken by input, output and errors, the shell can't open `new`.
  // The attempt is noted all the same, because that happens before the system tries it.
  const running = run('(ulimit -n 3; echo > new); until [ -s new ]; do sleep 0.01; done; echo x > new')
  const words = async () => inWords(await noted(), disk.work)
  await expect.poll(words).toEqual(['made new'])
  // More than the 30 ms of quiet after which the keeper looks, so it can find out that nothing was
  // created.
  await new Promise((done) => setTimeout(done, 100))
  writeFileSync(place('new'), 'by the person')
  await running
  expect(await words()).toEqual(['made new', 'changed new: by the person'])
})

test.runIf(isLinux)('an original never changes, whatever other names its file has', async () => {
  const { noted, place, run } = await createWatchedChat()
  writeFileSync(place('one'), 'before')
  linkSync(place('one'), place('other'))
  await run('rm one')
  // Writes in place, into the same file that `one` was a name of. An original that was merely a
  // further name of it would now have the new content.
  writeFileSync(place('other'), 'changed by the person')
  const [removed] = await noted()
  expect('removed' in removed && readFileSync(removed.original.copy!, 'utf8')).toBe('before')
})

test.runIf(isLinux)('what was only opened for writing leaves no copy', async () => {
  const { noted, place, run } = await createWatchedChat()
  writeFileSync(place('lock'), 'lock')
  // `r+` opens for writing without emptying the file. The keeper can't know yet that nothing will
  // be written, so it notes a change first.
  await run(python(`open('lock', 'r+').close()`))
  const [opened, left] = await noted()
  // The journal still names the copy, but its folder is empty: the copy went once the file was
  // found as it had been.
  expect('changed' in opened && readdirSync(path.dirname(opened.original.copy!))).toEqual([])
  expect(left).toMatchObject({ left: place('lock'), written: 'changed' in opened && opened.original.written })
})

test.runIf(isLinux)('only the program that changes a large file waits for its copy', async () => {
  const { noted, place, run } = await createWatchedChat()
  // 400 MB take long enough to copy that both writers can arrive while the copy is being made.
  execFileSync('dd', ['if=/dev/urandom', `of=${place('large')}`, 'bs=1M', 'count=400', 'status=none'])
  const sum = (file: string) => execFileSync('md5sum', [file]).toString().split(' ')[0]
  const before = sum(place('large'))
  const ends: string[] = []
  await Promise.all([
    run('echo 1 > large & echo 2 > large & wait').then(() => ends.push('large')),
    run('for i in $(seq 20); do echo > small$i; done', 'ses_1-b').then(() => ends.push('small')),
  ])
  // Two programs empty the same file, yet one `changed` is expected. The equal checksum shows that
  // neither got to write before the copy was whole.
  const [changed, ...more] = (await noted()).filter((change) => !('left' in change))
  expect([more, 'changed' in changed && sum(changed.original.copy!)]).toEqual([[], before])
  expect(ends).toHaveLength(2)
})

test.runIf(isLinux)('nothing closed is kept, however fast a program exchanges links', async () => {
  const { disk, run } = await createWatchedChat()
  const secret = disk.write(disk.at('closed/key'), 'SECRET')
  // Closes the folder to the agent before the script runs. The file itself was written by the
  // test, outside the sandbox.
  disk.set({ folders: [rule(path.dirname(secret), 'never')] })
  disk.write(path.join(disk.work, 'real/key'), 'harmless')
  // One thread keeps pointing `l` at the open folder or the closed one, by a rename that swaps it
  // in one step. The other opens, links and removes through `l` meanwhile. A keeper that checked
  // the path and then followed it anew for the copy could end up in the closed folder.
  disk.write(
    path.join(disk.work, 'race.py'),
    `
import os, threading, time
os.symlink('real', 'l0'); os.symlink('${path.dirname(secret)}', 'l1'); os.symlink('l0', 'l'); end = time.time() + 2
def flip():
    i = 0
    while time.time() < end:
        i ^= 1; os.symlink(f'l{i}', 'n'); os.rename('n', 'l')
threading.Thread(target=flip).start()
while time.time() < end:
    try: os.close(os.open('l/key', os.O_RDWR))
    except OSError: pass
    try: os.link('real/key', 'real/other'); os.unlink('l/other')
    except OSError: pass
    try: os.unlink('real/other')
    except OSError: pass
`,
  )
  // The `cat` shows first that the file really is closed to this program. Without that, finding no
  // copy of it would prove little.
  expect((await run(`cat ${secret}; /usr/bin/python3 race.py`)).said).toContain('Permission denied')
  // `grep` fails when it finds nothing, which is the result hoped for here, so `|| true` keeps the
  // call from throwing.
  const found = execFileSync('/bin/sh', ['-c', `grep -rl SECRET ${disk.machineDir}/changes || true`]).toString()
  expect(found).toBe('')
})

/** The keepers of a chat's folder. */
const keepersOf = (machineDir: string) =>
  execFileSync('/bin/sh', ['-c', `pgrep -f '[k]eeper-process.*${machineDir}' || true`])
    .toString()
    .split('\n')
    .flatMap((pid) => (pid ? Number(pid) : []))

test.runIf(isLinux)('no change is lost while keepers are killed', async () => {
  const { disk, noted, run } = await createWatchedChat()
  const running = run('for i in $(seq 400); do echo > $i || exit 1; done')
  // Counts different changes. A keeper may be killed after noting one but before letting the
  // program go on, and the next keeper then takes up the same report and can note it again.
  const count = async () => new Set(inWords(await noted(), disk.work)).size
  for (const changes of [50, 150, 250]) {
    await expect.poll(count).toBeGreaterThan(changes)
    // SIGKILL can't be caught, so a keeper gets no chance to finish what it was doing.
    keepersOf(disk.machineDir).forEach((pid) => process.kill(pid, 'SIGKILL'))
  }
  // The loop exits with 1 at the first file it can't write, so 0 with no output means that no
  // write was refused or failed while keepers changed.
  expect([await running, await count()]).toEqual([{ exitCode: 0, said: '' }, 400])
})

/** Starts an app in which an agent runs this script. It has a file open that whoever started it has left open. */
async function startApp(script: string) {
  const command = [process.execPath, path.join(import.meta.dirname, 'app-with-command.fixture.ts'), script]
  // Bash opens descriptor 200 and then replaces itself with the app, which inherits it. The
  // process stays the same, so killing `app` hits the app and not a shell around it.
  const app = spawn('/bin/bash', ['-c', 'exec 200< /etc/hostname; exec "$@"', 'bash', ...command], { stdio: ['ignore', 'pipe', 'inherit'] })
  // The fixture prints its folders before it runs the script, so the first data is that line.
  const [said] = (await once(app.stdout, 'data')) as [Buffer]
  const { machineDir, root, work } = JSON.parse(said.toString()) as { machineDir: string; root: string; work: string }
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  return { app, machineDir, work }
}

test.runIf(isLinux)('a program gets no file that was open when the app started', async () => {
  const { app, work } = await startApp('ls /proc/self/fd > open')
  await once(app, 'exit')
  // `ls` lists its own descriptors here. 200 would be among them if the app had passed on what it
  // inherited.
  expect(readFileSync(path.join(work, 'open'), 'utf8').split('\n')).not.toContain('200')
})

test.runIf(isLinux)('a command goes on after the app was killed, and all that it changed is noted', async () => {
  const { app, machineDir, work } = await startApp('for i in $(seq 100); do echo > $i; sleep 0.05; done')
  // Makes sure that the script is well under way, and its changes are being noted, before the app
  // goes.
  await expect.poll(() => readdirSync(work).length).toBeGreaterThan(5)
  app.kill('SIGKILL')
  await expect.poll(() => readdirSync(work).length).toBe(100)
  // A keeper settles what is left after the last program has ended, and that adds `left` lines.
  // The journal is complete only once it is gone.
  await expect.poll(() => keepersOf(machineDir)).toEqual([])
  const journal = readFileSync(path.join(machineDir, 'changes/journals/ses_1-a.jsonl'), 'utf8')
  // Splitting gives one piece more than there are matches, so 101 stands for 100 files made and
  // 100 left.
  expect([journal.split('"made"').length, journal.split('"left"').length, journal.includes('"missed"')]).toEqual([101, 101, false])
})

test('what is removed from a stick is kept, and the stick can be ejected right after the command', { tags: 'as-root' }, async () => {
  const { disk, noted, place, run } = await createWatchedChat()
  mkdirSync(place('stick'))
  // A tmpfs is a disk of its own, so a removed file can't be kept by giving it another name on the
  // app's disk.
  execFileSync('mount', ['-t', 'tmpfs', 'none', place('stick')])
  // Cleans up if the test fails early. After the regular unmount this one fails, which `spawnSync`
  // doesn't throw.
  onTestFinished(() => void spawnSync('umount', ['-l', place('stick')], { stdio: 'ignore' }))
  writeFileSync(place('stick/film'), 'x'.repeat(3_000_000))
  writeFileSync(place('stick/note'), 'note')
  expect(await run('cd stick && rm film note && echo > new')).toEqual({ exitCode: 0, said: '' })
  // Read before the unmount, since the words include the content of originals, and these may lie
  // on the stick.
  const words = inWords(await noted(), disk.work)
  // Without `-l` this throws if anything still has a file open there, such as a keeper or its
  // copying thread.
  execFileSync('umount', [place('stick')])
  // Cut to 30 characters: `removed stick/film: ` takes 20, which leaves 10 of the three million.
  expect(words.map((each) => each.slice(0, 30))).toEqual([
    `removed stick/film: ${'x'.repeat(10)}`,
    'removed stick/note: note',
    'made stick/new',
  ])
})
