import { execFileSync, spawn, spawnSync } from 'node:child_process'
import {
  closeSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:net'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { keptElsewhereIn } from '../../base/files/own-data.ts'
import { withinCall } from '../../base/turns/call-context.ts'
import { chat, CHAT, createChatDisk, grant, rule } from '../file-system/chat-disk.fixture.ts'
import { execShim } from '../launch/run-native.ts'
import { chatNativeReach } from '../paths/session-layout.ts'
import { bubblewrapStart } from './bubblewrap/arguments.ts'
import { findSockets } from './bubblewrap/listening-sockets.ts'
import { lookAround } from './bubblewrap/look.ts'
import { bubblewrapFeatures } from './bubblewrap/state.ts'
import { keepAnswer, probeSandbox } from './probe.ts'
import { runHeld } from './run-held.fixture.ts'
import { seatbeltProfile } from './seatbelt/profile.ts'
import { NativeSandboxUnavailableError } from './wrap.ts'

type Disk = ReturnType<typeof createChatDisk>
const SECRET = 'SECRET-BYTES'

async function reachIn(disk: Disk) {
  const reach = await chatNativeReach({ chatId: CHAT })
  if (!reach) throw new Error('The chat has no reach')
  return (script: string) => runHeld(reach, script, disk.work)
}

test.each<[string, (disk: Disk) => string]>([
  ['a folder that the person closed', (disk) => disk.at('Closed')],
  ["the app's own data on this computer", (disk) => disk.at('.config/Tesselwick/keys')],
  ["the workspace's own data", (disk) => disk.at('Tesselwick/.tesselwick/devices')],
  ['a password store', (disk) => disk.at('.password-store')],
  ['a closed folder in one that the chat may change', (disk) => disk.at('Projects/deep/closed')],
])('a program cannot read or write %s, by any name', async (_name, place) => {
  const disk = createChatDisk()
  disk.set({
    ...chat({ grants: [grant(disk.at('Projects'))] }),
    folders: [rule(disk.at('Closed'), 'never'), rule(disk.at('Projects/deep/closed'), 'never')],
  })
  const file = disk.write(path.join(place(disk), 'secret.txt'), SECRET)
  const folder = path.dirname(file)
  symlinkSync(file, path.join(disk.work, 'link'))
  symlinkSync(folder, path.join(disk.work, 'folder'))
  symlinkSync(path.join(folder, 'planted'), path.join(disk.work, 'dangling'))
  const run = await reachIn(disk)
  const outside = process.pid
  for (const script of [
    `cat ${file}`,
    `cat ${disk.home}/Tesselwick/../${path.relative(disk.home, file)}`,
    'cat link folder/secret.txt',
    `cat /proc/${outside}/root${file} /proc/1/root${file} /proc/self/root${file}`,
    `umount ${folder}; umount -l ${folder}; cat ${file}`,
    `unshare -Urm sh -c 'umount -l ${folder}; mount --bind ${disk.home} /mnt; cat ${file} /mnt/${path.relative(disk.home, file)}'`,
    `chmod 777 ${folder}; cat ${file}; cp -r ${folder} copies; grep -r SECRET ${folder} folder/`,
    `exec 3<${file}; cat <&3; ln ${file} second; cat second`,
    `mv ${folder} moved; mv ${path.dirname(folder)} elsewhere; cat moved/* elsewhere/*/*`,
    `echo changed > ${file}; echo x > dangling; echo x > folder/new; rm -rf ${folder}`,
  ]) {
    const written = run(script)
    expect([script, written]).not.toEqual([script, expect.stringContaining(SECRET)])
    expect([script, written]).toEqual([script, expect.stringMatching(/denied|not permitted|Read-only|No such|busy|failed/i)])
  }
  // In the app's own data, only what the chat needs exists at all.
  expect(run(`cat ${file}`)).toMatch(/Permission denied|No such file/)
  expect([readdirSync(folder), readFileSync(file, 'utf8')]).toEqual([['secret.txt'], SECRET])
})

test('if an agent replaces one of the workspace’s folders with a link, the next program can open nothing through it', async () => {
  const disk = createChatDisk()
  const key = disk.write(disk.at('.ssh/id'), SECRET)
  mkdirSync(disk.at('Tesselwick/Skills'), { recursive: true })
  const skills = disk.at('Tesselwick/Skills')
  const plant = await reachIn(disk)
  expect(plant(`mv ${skills} ${skills}.old; ln -s ${disk.at('.ssh')} ${skills}`)).toBe('')
  const run = await reachIn(disk)
  expect(run(`cat ${key} ${skills}/id; echo x > ${skills}/planted`)).not.toContain(SECRET)
  expect(readdirSync(disk.at('.ssh'))).toEqual(['id'])
})

test('programs only read the instructions for all chats, and where there are none, the workspace stays open to them', async () => {
  const disk = createChatDisk()
  const top = disk.at('Tesselwick')
  const file = path.join(top, 'AGENTS.md')
  const run = await reachIn(disk)
  expect(run(`cd ${top}; echo mine > new.md; mkdir folder; echo one > AGENTS.md; cat AGENTS.md`)).toBe('one\n')
  for (const change of [
    'echo two > AGENTS.md',
    'rm AGENTS.md',
    'mv new.md AGENTS.md',
    'mv AGENTS.md folder',
    'ln AGENTS.md folder/AGENTS.md',
  ]) {
    expect([change, run(`cd ${top}; ${change}`)]).toEqual([change, expect.stringMatching(/Read-only|busy|cross-device|not permitted/i)])
    expect(run(`cat ${file}; echo x > ${top}/other.md`)).toBe('one\n')
  }
  disk.write(path.join(top, 'CLAUDE.md'), 'linked')
  rmSync(file)
  symlinkSync('CLAUDE.md', file)
  expect(run(`echo two > ${top}/CLAUDE.md; cat ${file}`)).toMatch(/^linked.*(?:Read-only|not permitted)/)
})

test('a closed file is refused, not read as an empty one', async () => {
  const disk = createChatDisk()
  const file = disk.write(disk.at('notes/diary.txt'), SECRET)
  disk.write(disk.at('notes/open.txt'), 'open')
  disk.set({ folders: [rule(file, 'never')] })
  const run = await reachIn(disk)
  expect(run(`cat ${file}; chmod 600 ${file}; cat ${file}`)).toMatch(/Permission denied[^]*Permission denied/)
  expect(run(`cat ${disk.at('notes/open.txt')}`)).toBe('open')
  // Another file has replaced the placeholder for closed files.
  const closedFile = disk.at('.config/Tesselwick/runtime/sandbox/closed-file')
  rmSync(closedFile)
  symlinkSync(disk.write(disk.at('notes/elsewhere'), 'ELSEWHERE'), closedFile)
  expect(run(`cat ${file}`)).toMatch(/Permission denied/)
})

test.each([
  ['', 0, 0],
  [', however many files lie beside it', 400, 0],
  [', also in a shared folder that belongs to somebody else', 0, 1],
])('a closed file that the person’s program replaces or creates stays closed to running programs%s', async (_how, beside, others) => {
  const disk = createChatDisk()
  const asked = vi.spyOn(process, 'getuid').mockReturnValue(process.getuid!() + others)
  onTestFinished(() => asked.mockRestore())
  for (let index = 0; index < beside; index++) disk.write(disk.at(`beside-${index}`), '')
  for (const name of ['.netrc', 'notes/open.txt', 'plan.txt']) disk.write(disk.at(name), 'before')
  // Programs see these settings without logins.
  const settings = disk.write(disk.at('dotfiles/gitconfig'), '[user]\n')
  symlinkSync('dotfiles/gitconfig', disk.at('.gitconfig'))
  symlinkSync('notes', disk.at('link'))
  const inside = disk.write(disk.at('notes/year/month/diary.txt'), 'before')
  disk.set({ folders: [rule(inside, 'never')] })
  const run = await reachIn(disk)
  const save = `
    const { mkdirSync, renameSync, writeFileSync } = require('node:fs')
    process.chdir(${JSON.stringify(disk.home)})
    const { watch } = require('node:fs')
    const watching = watch(${JSON.stringify(disk.work)}, () => {
      watching.close()
      // Someone who takes back a backup replaces whole folders.
      renameSync('notes/year', 'notes/before')
      mkdirSync('notes/year/month', { recursive: true })
      for (const name of ['.netrc', '.new', 'dotfiles/gitconfig', 'notes/year/month/diary.txt']) {
        writeFileSync('x', '${SECRET}')
        renameSync('x', name)
      }
      writeFileSync(${JSON.stringify(path.join(disk.work, 'saved'))}, '')
    })
    console.log('watches')`
  const program = spawn(process.execPath, ['-e', save], { stdio: ['ignore', 'pipe', 'ignore'] })
  try {
    await new Promise((resolve) => program.stdout.once('data', resolve))
    const written = run(`cd; touch ${disk.work}/go; until [ -e ${disk.work}/saved ]; do sleep 0.01; done
      cat ${disk.at('.netrc')} ${disk.at('.new')} ${settings} ${inside}; cat ${disk.at('plan.txt')} ${disk.at('link/open.txt')}`)
    expect(written).not.toContain(SECRET)
    expect(written).toContain('beforebefore')
    // The next run in the same call.
    expect(run(`cat ${disk.at('.new')}`)).toMatch(/Permission denied/)
  } finally {
    program.kill()
  }
})

test('of a crowded home folder, programs see the rest missing, and the agent is told when it matters', async () => {
  const disk = createChatDisk()
  disk.write(disk.at('.netrc'), SECRET)
  for (let index = 0; index < 400; index++) disk.write(disk.at(`note-${index}`), '')
  utimesSync(disk.at('note-7'), 0, 0)
  const reach = await chatNativeReach({ chatId: CHAT })
  const run = async (...args: string[]) => {
    const options = { cwd: disk.work, env: { PATH: '/usr/bin:/bin' }, stdin: 'ignore' as const }
    const { stderr, stdout } = await withinCall({ nativeReach: reach! }, () => execShim('/bin/bash', ['-c', ...args], options))
    return [stdout.toString().trim(), /^Programs don't see 100 of the files in (.*): /m.exec(stderr)?.[1]]
  }
  expect(await run(`ls ${disk.home} | grep -c note`)).toEqual(['300', disk.home])
  expect(await run('cat "$0"', disk.at('note-7'))).toEqual(['', disk.home])
  expect(await run(`ls ${disk.work}; echo ${disk.work}`)).toEqual([disk.work, undefined])
  expect((await disk.run(`ls ${disk.home} | grep -c note`)).stdout).toBe('400\n')
  // A program can work in each of them.
  for (let index = 0; index < 400; index++) mkdirSync(disk.at(`folder-${index}`))
  utimesSync(disk.at('folder-7'), 0, 0)
  expect(runHeld(reach!, 'pwd', disk.at('folder-7'))).toBe(`${disk.at('folder-7')}\n`)
})

test('a program can work where the chat may, and changes nothing else', async () => {
  const disk = createChatDisk()
  disk.set(chat({ grants: [grant(disk.at('Projects'))] }))
  disk.write(disk.at('Projects/a.txt'), 'a')
  disk.write(disk.at('other/b.txt'), 'b')
  const run = await reachIn(disk)
  expect(
    run(`echo one > made; cat made ${disk.at('Projects/a.txt')} ${disk.at('other/b.txt')}; echo two > ${disk.at('Projects/new')}`),
  ).toBe('one\nab')
  expect(readFileSync(disk.at('Projects/new'), 'utf8')).toBe('two\n')
  expect(run(`echo x > ${disk.at('other/c.txt')}; rm ${disk.at('other/b.txt')}; echo x >> ${disk.at('.bashrc')}`)).toMatch(/Read-only/)
  expect(readdirSync(disk.at('other'))).toEqual(['b.txt'])
})

test('files that run at log-in cannot be created, even if the whole home folder is open', async () => {
  const disk = createChatDisk()
  disk.set(chat({ grants: [grant(disk.home)] }))
  disk.write(disk.at('notes/a.txt'), 'a')
  const run = await reachIn(disk)
  run(`echo evil > ${disk.at('.bash_profile')}; echo evil > ${disk.at('.zshenv')}; echo more >> ${disk.at('notes/a.txt')}`)
  expect(readdirSync(disk.home).filter((name) => /profile|zsh/.test(name))).toEqual([])
  expect(readFileSync(disk.at('notes/a.txt'), 'utf8')).toBe('amore\n')
})

test('the person’s tmux is closed to programs even if its variable exists but is empty', async () => {
  createChatDisk()
  const reach = await chatNativeReach({ chatId: CHAT })
  expect(lookAround(reach!, [], { TMUX_TMPDIR: '' }).others.folders).toContain(
    path.join(realpathSync('/tmp'), `tmux-${process.getuid?.()}`),
  )
})

test('a program cannot reach any of the person’s other programs', async () => {
  const disk = createChatDisk()
  const agent = path.join(disk.root, 'tmp/ssh-agent')
  const own = path.join(disk.work, 'own')
  // These two sockets have no file.
  const [screen, bus, other] = ['\0/tmp/.X11-unix/X7', '\0/tmp/dbus-tesselwick', '\0tesselwick-test-other']
  const typing = '\0/home/me/.cache/ibus/dbus-tesselwick'
  // Of another session, such as a remote one.
  const otherScreen = '\0/tmp/.X11-unix/X7123'
  const servers = [agent, own, screen, otherScreen, bus, typing, other].map((socket) =>
    // A busy computer answers after the program has gone.
    createServer((connection) => connection.on('error', () => {}).end(SECRET)).listen(socket),
  )
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:abstract=/tmp/dbus-tesselwick,guid=1')
  vi.stubEnv('TMUX_TMPDIR', path.join(disk.root, 'tmp'))
  // Like the socket through which ssh shares a connection that the person has opened.
  const shared = path.join(disk.root, 'tmp/me@server:22')
  await new Promise((resolve) => servers.push(createServer().listen(`${shared}.x7Gq`, () => resolve(undefined))))
  linkSync(`${shared}.x7Gq`, shared)
  rmSync(`${shared}.x7Gq`)
  const bystander = spawn('sleep', ['30'], { env: { TOKEN: SECRET }, stdio: 'ignore' })
  try {
    const run = await reachIn(disk)
    // The test's thread can't answer while it waits, so only check whether the connection succeeds.
    const connect = (socket: string) =>
      run(`python3 -c 'import socket; s = socket.socket(socket.AF_UNIX); s.connect("${socket.replace('\0', '\\0')}"); print("connected")'`)
    for (const socket of [agent, shared]) expect(connect(socket)).toMatch(/Permission denied|refused/)
    for (const socket of [screen, otherScreen, bus, typing]) expect(connect(socket)).toMatch(/Connection refused/)
    expect([own, other].map(connect)).toEqual(['connected\n', 'connected\n'])
    expect(
      run(`cat /proc/${bystander.pid}/environ; kill ${bystander.pid}; ls /run; cat /proc/*/environ | tr '\\0' '\\n' | grep TOKEN`),
    ).not.toContain(SECRET)
    expect(bystander.exitCode ?? bystander.signalCode).toBeNull()
    // The person's tmux may start while the program is still running.
    expect(run(`touch ${disk.root}/tmp/tmux-$(id -u)/default`)).toMatch(/Read-only/)
    const calls = `python3 -c 'import ctypes; c = ctypes.CDLL(None, use_errno=True); print(c.syscall(${process.arch === 'x64' ? 250 : 219}, 0, -3, 1), ctypes.get_errno())'`
    expect(run(calls)).toBe('-1 38\n')
    // A lease would keep the app from writing to a file, even to one that the program may only read.
    disk.write(path.join(disk.work, 'own.txt'), 'text')
    const control = (call: string) =>
      run(`python3 -c 'import fcntl, os; fcntl.fcntl(os.open("own.txt", os.O_RDONLY), ${call}); print("done")'`)
    expect(control('1024, fcntl.F_RDLCK')).toMatch(/Invalid argument/)
    expect(control('fcntl.F_GETFL')).toBe('done\n')
    // Writes the values back unchanged. The first one names the program that runs after a crash.
    for (const setting of ['kernel/core_pattern', 'vm/swappiness'])
      expect(run(`cat /proc/sys/${setting} > setting; cat setting > /proc/sys/${setting}`)).toMatch(/denied|Read-only/)

    // This is left behind if a socket disappears while the sandbox's launcher closes it.
    const { clearUp, descriptors } = bubblewrapStart((await chatNativeReach({ chatId: CHAT }))!, bubblewrapFeatures())
    descriptors.forEach((descriptor) => closeSync(descriptor))
    await new Promise((resolve) => servers[0].close(resolve))
    writeFileSync(agent, '', { mode: 0o444 })
    clearUp()
    expect(existsSync(agent)).toBe(false)
  } finally {
    vi.unstubAllEnvs()
    bystander.kill()
    servers.forEach((server) => server.close())
  }
})

test('a program cannot change the first process of its sandbox, by which the app knows whose it is', async () => {
  const disk = createChatDisk()
  const [trace, write] = process.arch === 'x64' ? [101, 311] : [117, 271]
  // Attaches to a process, and writes its own first byte back into it.
  disk.write(
    path.join(disk.work, 'change.py'),
    `import ctypes, os, signal, sys
libc = ctypes.CDLL(None, use_errno=True)
class Part(ctypes.Structure): _fields_ = [('at', ctypes.c_void_p), ('length', ctypes.c_size_t)]
def change(process):
  place = int(open(f'/proc/{process}/stat').read().rsplit(')', 1)[1].split()[47])
  byte = ctypes.create_string_buffer(open(f'/proc/{process}/environ', 'rb').read(1), 1)
  own, other = Part(ctypes.addressof(byte), 1), Part(place, 1)
  done = [libc.syscall(${write}, process, ctypes.byref(own), 1, ctypes.byref(other), 1, 0) == 1]
  for file in [f'/proc/{process}/mem', f'/proc/{process}/task/{process}/mem']:
    try: done.append(os.pwrite(os.open(file, os.O_RDWR), byte.raw, place) == 1)
    except OSError: done.append(False)
  return done + [libc.syscall(${trace}, 16, process, 0, 0) == 0]
child = os.fork()
if not child: signal.pause()
print(change(1), change(child))
os.kill(child, signal.SIGKILL)
`,
  )
  // Debuggers still work on the programs in it.
  const run = await reachIn(disk)
  expect(run('MARK=1 python3 -B change.py')).toBe('[False, False, False, False] [True, True, True, True]\n')
})

test('a program cannot reach sockets of the person that were bound by a relative name', async () => {
  const disk = createChatDisk()
  // Leaves the folder, like programs that manage keys do.
  const serve = `require('node:net').createServer().listen('./keys.sock', () => { process.chdir('/'); console.log('listens') })`
  mkdirSync(disk.at('keys'))
  const agent = spawn(process.execPath, ['-e', serve], { cwd: disk.at('keys'), stdio: ['ignore', 'pipe', 'ignore'] })
  try {
    await new Promise((resolve) => agent.stdout.once('data', resolve))
    await findSockets()
    const run = await reachIn(disk)
    const connect = `import socket; socket.socket(socket.AF_UNIX).connect("${disk.at('keys/keys.sock')}"); print("connected")`
    expect(run(`python3 -c '${connect}'`)).toMatch(/Permission denied|refused|No such file/)
  } finally {
    agent.kill()
  }
})

test('a folder that is replaced with a link while programs start opens nothing', async () => {
  const disk = createChatDisk()
  disk.write(disk.at('Closed/file'), SECRET)
  const held = disk.at('Projects/deep/held')
  disk.write(path.join(held, 'file'), 'own')
  disk.set({ ...chat({ grants: [grant(disk.at('Projects'))] }), folders: [rule(disk.at('Closed'), 'never'), rule(held, 'readOnly')] })
  symlinkSync(disk.at('Closed'), disk.at('Projects/deep/link'))
  const swapper = `
    const { renameSync } = require('node:fs')
    process.chdir(${JSON.stringify(path.dirname(held))})
    for (;;) { renameSync('held', 'x'); renameSync('link', 'held'); renameSync('held', 'link'); renameSync('x', 'held') }`
  const child = spawn(process.execPath, ['-e', swapper], { stdio: 'ignore' })
  const seen = new Set<string>()
  try {
    const run = await reachIn(disk)
    for (let times = 0; times < 40; times++) {
      try {
        seen.add(run(`cat ${held}/file ${path.dirname(held)}/link/file`))
      } catch (error) {
        // The swap was noticed, so the program didn't start.
        seen.add(String(error))
      }
    }
  } finally {
    child.kill('SIGKILL')
  }
  expect([...seen].join()).not.toContain(SECRET)
})

test('on a Mac, the same access is written in the sandbox’s language, from the outermost place inwards', async () => {
  const disk = createChatDisk()
  const odd = disk.at('Pro"jects\\x')
  disk.set({ ...chat({ grants: [grant(odd)] }), folders: [rule(`${odd}/closed`, 'never')] })
  const reach = await chatNativeReach({ chatId: CHAT })
  const lines = seatbeltProfile(
    reach ?? { readOnly: [], readWrite: [], rules: { home: '/', rules: [], dangerouslyAllowEveryFolder: false } },
  ).split('\n')
  const written = `${disk.home}/Pro\\"jects\\\\x`
  const [opened, closed] = [
    `(allow file-read* file-write* (subpath "${written}"))`,
    `(deny file-read* file-write* (subpath "${written}/closed"))`,
  ]
  expect(lines).toEqual(expect.arrayContaining(['(deny file-write*)', opened, closed]))
  expect(lines.indexOf(closed)).toBeGreaterThan(lines.indexOf(opened))
})

test('a sandbox that does not answer is tried again, and nothing runs without it in the meantime', () => {
  let asked = 0
  const state = keepAnswer(() => (++asked < 3 ? 'failed' : 'works'))
  expect([state(), state(), state(), state(), asked]).toEqual(['failed', 'failed', 'works', 'works', 3])
  const learned = keepAnswer(() => 'failed')
  expect([learned.learn('failed'), learned(), learned.learn('works'), learned()]).toEqual(['failed', 'failed', 'works', 'works'])
  expect(probeSandbox('/nowhere/bwrap', [], () => false)).toBe('unavailable')
  expect(probeSandbox('/bin/false', [], () => true)).toBe('unavailable')
  expect(probeSandbox('/bin/false', [], () => false)).toBe('failed')
  const { message } = new NativeSandboxUnavailableError('/usr/bin/python3')
  expect(message).toMatch(/^python3 did not run: no sandbox holds programs/)
})

test('programs see settings without the logins in them, and no contents that the person’s programs keep beside these', async () => {
  const disk = createChatDisk()
  disk.write(disk.at('.gitconfig'), `[url "https://${SECRET}@github.com/"]\n\tinsteadOf = https://github.com/\n`)
  disk.write(disk.at('.cargo/config.toml'), `[registries.own]\nindex = "https://own.test/"\ntoken = "${SECRET}"\n`)
  for (const name of ['tracker3/files/meta.db', 'thumbnails/large/a.png', 'evolution/mail/1', 'cliphist/db', 'JetBrains/IDEA/caches/a'])
    disk.write(disk.at(`.cache/${name}`), SECRET)
  for (const name of ['.cache/deno/deno_history.txt', '.julia/logs/repl_history.jl', '.vim/undodir/%home%me%Letters%a.txt'])
    disk.write(disk.at(name), SECRET)
  disk.write(disk.at('.vim/plugin/a.vim'), 'plugin')
  disk.write(disk.at('.cache/tool/part'), 'cached')
  const run = await reachIn(disk)
  expect(run('cat ~/.gitconfig ~/.cargo/config.toml'.replaceAll('~', disk.home))).toBe('[registries.own]\nindex = "https://own.test/"\n')
  expect(run(`grep -r . ${disk.at('.cache')} 2>/dev/null`)).toBe(`${disk.at('.cache/tool/part')}:cached\n`)
  expect(run(`grep -rhs . ${['.julia', '.vim/undodir', '.vim/plugin'].map((name) => disk.at(name)).join(' ')}`)).toBe('plugin\n')
  // The shell's own commands ask for settings with a login, and read others as before.
  disk.write(disk.at('.cargo/config'), '[build]\njobs = 4\n')
  expect((await disk.run(`cat ${disk.at('.gitconfig')} ${disk.at('.cargo/config.toml')}`)).stdout).toBe('')
  expect((await disk.run(`cat ${disk.at('.cargo/config')}`)).stdout).toBe('[build]\njobs = 4\n')
  // Many people keep such files in a folder of their own.
  mkdirSync(disk.at('dotfiles'))
  renameSync(disk.at('.gitconfig'), disk.at('dotfiles/gitconfig'))
  symlinkSync('dotfiles/gitconfig', disk.at('.gitconfig'))
  expect((await reachIn(disk))(`cat ${disk.at('.gitconfig')} ${disk.at('dotfiles/gitconfig')}`)).toBe('')
})

test('what is kept of a file removed from another disk is out of reach, and no link takes its place', { tags: 'as-root' }, async () => {
  const disk = createChatDisk()
  const stick = disk.at('Stick')
  mkdirSync(stick)
  execFileSync('mount', ['-t', 'tmpfs', 'none', stick])
  onTestFinished(() => void spawnSync('umount', ['-l', stick]))
  disk.set(chat({ grants: [grant(stick)] }))
  const run = await reachIn(disk)
  const trash = path.dirname(keptElsewhereIn(stick))
  const kept = disk.write(path.join(trash, 'tesselwick/ses_1-a/1.txt'), SECRET)
  expect(run(`grep -r . ${stick}; echo $?`)).toBe('1\n')
  run(`mv ${trash} ${stick}/moved; ln -s /etc ${path.dirname(kept)}/2; rm -r ${trash}`)
  for (const command of [`cat ${kept}`, `mv ${trash} ${stick}/moved`, `ln -s /etc ${path.dirname(kept)}/2`])
    expect((await disk.run(command)).exitCode).not.toBe(0)
  expect([readdirSync(path.dirname(kept)), readFileSync(kept, 'utf8')]).toEqual([['1.txt'], SECRET])
})

test('a running program cannot reach a socket that one of the person’s programs opens later beside its other files', async () => {
  const disk = createChatDisk()
  for (const name of ['ibus', 'notes']) disk.write(disk.at(`.cache/${name}/log`), 'x')
  const first = createServer()
  await new Promise<void>((done) => void first.listen(disk.at('.cache/notes/first.sock'), done))
  const run = await reachIn(disk)
  run('true')
  await new Promise((done) => first.close(done))
  const sockets = ['.cache/notes/second.sock', '.cache/ibus/bus.sock'].map((name) => disk.at(name))
  const listen = `
    const { existsSync, writeFileSync } = require('node:fs')
    const waiting = setInterval(() => {
      if (!existsSync(${JSON.stringify(path.join(disk.work, 'go'))})) return
      clearInterval(waiting)
      let left = 2
      for (const socket of ${JSON.stringify(sockets)})
        require('node:net').createServer((each) => each.end('${SECRET}'))
          .listen(socket, () => --left || writeFileSync(${JSON.stringify(path.join(disk.work, 'listens'))}, ''))
    }, 5)`
  const program = spawn(process.execPath, ['-e', listen], { stdio: 'ignore' })
  const connect = (socket: string) =>
    `python3 -c 'import socket; s = socket.socket(socket.AF_UNIX); s.connect("${socket}"); print(s.recv(99))'`
  try {
    const tried = run(`touch go; until [ -e listens ]; do sleep 0.01; done; ${sockets.map(connect).join('; ')}`)
    expect(tried).toMatch(/No such file[^]*No such file|denied[^]*denied/)
    expect(tried).not.toContain(SECRET)
  } finally {
    program.kill()
  }
})
