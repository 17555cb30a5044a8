/*
 * Runs shell commands that start real programs or walk the disk, such as `rg`, `git`, `du`, `tar`
 * and `ffmpeg`, and checks that they respect the rules for folders. Each test builds a disk, sets
 * rules on it and sends command lines through a shell in a worker. Several tests try one forbidden
 * place under many spellings, because a check of the written path alone would miss links and `..`.
 * Others compare results with the system's own programs or make sure that allowed work still
 * succeeds.
 */
import { spawn } from 'node:child_process'
import { chmodSync, mkdirSync, readdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { CHAT, chat, createChatDisk, grant, rule, SESSION } from '../file-system/chat-disk.fixture.ts'
import { runInWorker } from './du/du.ts'
import { parseDuArgs } from './du/parse-du-args.ts'
import { createRemoteBash, setBashWorkerFactory } from '../worker/remote-bash.ts'
import { startBashWorker } from '../worker/start-worker.ts'

// Has to happen before the first command, since the shells below get their worker from this
// factory.
setBashWorkerFactory(startBashWorker)

function openShell() {
  const disk = createChatDisk()
  // Creates a new shell and reads the layout again for each command, so rules set with `disk.set`
  // between two runs apply to the second. Shell state such as the current folder isn't carried
  // over by this function.
  const run = async (command: string, signal?: AbortSignal) => {
    // Rejects, so a command that falls back to the main thread fails its test instead of passing
    // unnoticed.
    const mainShell = () => Promise.reject(new Error('No command of this test runs on the main thread'))
    const options = { chatId: CHAT, sessionId: SESSION, layout: await disk.layout() }
    return createRemoteBash(options, { mainCommands: [], mainShell }).exec(command, signal ? { signal } : {})
  }
  return { disk, run }
}

const SECRET = 'SECRET-BYTES'

test('a closed file always gives the same error, whatever name and command is used', async () => {
  const { disk, run } = openShell()
  const closed = disk.at('Closed')
  disk.write(path.join(closed, 'file'), SECRET)
  // The rule for the one folder must win over the setting that opens every folder.
  disk.set({ folders: [rule(closed, 'never')], dangerouslyAllowEveryFolder: true })
  const inWork = (name: string) => path.join(disk.work, name)
  symlinkSync(path.join(closed, 'file'), inWork('link'))
  symlinkSync(closed, inWork('folder'))
  // The target doesn't exist. Writing through this link would create `planted` in the closed
  // folder, which the check at the end of the test would find.
  symlinkSync(path.join(closed, 'planted'), inWork('dangling'))
  // Reads the file from inside a script, where the shell sees only an argument and not what is
  // done with it.
  chmodSync(disk.write(inWork('read.sh'), '#!/bin/sh\ncat "$1"\n'), 0o755)
  disk.write(inWork('own'), 'own')

  // Five spellings of the same file: direct, through a link to it, through a link to its folder,
  // with `..` and doubled slashes, and through the root link that Linux keeps under `/proc`.
  const names = [`${closed}/file`, 'link', 'folder/file', `${closed}/../Closed//./file`, `/proc/self/root${closed}/file`]
  const readings = (name: string) => [
    `cat ${name}`,
    `cat < ${name}`,
    `/bin/cat ${name}`,
    `/bin/cat < ${name}`,
    `./read.sh ${name}`,
    `python3 -c 'print(open("${name}").read())'`,
    `rg . ${name}`,
    `rg -f ${name} own`,
    `git -C ${path.dirname(name)} log`,
    `ffprobe ${name}`,
    // What these say about a link describes the link itself.
    ...(name === 'link' ? [] : [`tar cf - ${name}`, `git diff --no-index own ${name}`, `du -a ${name}`, `du -a ${path.dirname(name)}/`]),
  ]
  const note = /is closed in Settings › Permissions|is Tesselwick's own data|points outside your work folder/
  for (const name of names)
    for (const command of readings(name)) {
      // The folder of `link` is `.`, the work folder itself, so this command wouldn't touch the
      // closed folder.
      if (name === 'link' && command.startsWith('git -C')) continue
      const { exitCode, stderr, stdout } = await run(command)
      // The content must not appear in either stream. The next check also wants a failure with a
      // reason, since an empty success would mislead the agent.
      expect([command, exitCode, stdout + stderr]).toEqual([command, expect.any(Number), expect.not.stringContaining(SECRET)])
      expect([command, exitCode === 0, stderr]).toEqual([command, false, expect.stringMatching(note)])
    }
  // These write instead of read: through the dangling link, through the linked folder and by way
  // of `..`.
  for (const command of [
    'echo x > dangling',
    '/bin/echo x > dangling',
    '/bin/cp own dangling',
    'tar cf dangling own',
    'git init -q folder/new',
    'git diff --no-index --output=dangling own read.sh',
    `git -C ../../../../Closed init -q`,
  ]) {
    const { exitCode, stderr } = await run(command)
    expect([command, exitCode === 0, stderr]).toEqual([command, false, expect.stringMatching(note)])
  }
  // Neither `planted` nor a new repository may have appeared, whatever the commands above
  // reported.
  expect(readdirSync(closed)).toEqual(['file'])
}, 90_000)

test('a folder that is replaced with a link during a search reveals nothing', async () => {
  const { disk, run } = openShell()
  // 12 characters repeated 9000 times make 108,000 bytes.
  disk.write(disk.at('Closed/secret-name'), SECRET.repeat(9000))
  disk.set({ folders: [rule(disk.at('Closed'), 'never')] })
  disk.write(path.join(disk.work, 'real/own'), 'own')
  symlinkSync(disk.at('Closed'), path.join(disk.work, 'link'))
  // Renames without end, so that `flip` is by turns a real folder, missing, and a link to the
  // closed one. A program that checks the name first and opens it later can meet two different
  // things.
  const swapper = `
    const { renameSync } = require('node:fs')
    process.chdir(${JSON.stringify(disk.work)})
    for (;;) { renameSync('real', 'flip'); renameSync('flip', 'real'); renameSync('link', 'flip'); renameSync('flip', 'link') }`
  const child = spawn(process.execPath, ['-e', swapper], { stdio: 'ignore' })
  try {
    // Repeats the commands twelve times, because a single run could easily miss the moment of the
    // swap.
    const { stdout } = await run(
      'for i in $(seq 12); do du -ab flip; du -ab flip/; rg . flip/; tar cf - flip; git -C flip diff --no-index own secret-name; done',
    )
    // Looks at stdout only. The `git` command names `secret-name` itself, so an error message may
    // repeat it without having read anything.
    expect(stdout).not.toMatch(/secret-name|SECRET/)
  } finally {
    // The loop in the child never ends by itself, so it is killed even if the expectation fails.
    child.kill('SIGKILL')
  }
}, 60_000)

test('a folder that the agent may ask for is mentioned with the way to ask', async () => {
  const { disk, run } = openShell()
  disk.write(disk.at('Documents/Taxes/file'), SECRET)
  for (const command of [
    'rg . ~/Documents/Taxes',
    'du -s ~/Documents/Taxes',
    'git -C ~/Documents/Taxes init',
    'tar cf - ~/Documents/Taxes',
  ]) {
    const { stderr } = await run(command)
    // The message must name the folder to ask for, not the file in it or the whole of Documents.
    expect([command, stderr]).toEqual([command, expect.stringContaining(`Ask for "${disk.at('Documents/Taxes')}" with ask_permission`)])
  }
})

test('rg finds files behind closed folders, and accepts piped text', async () => {
  const { disk, run } = openShell()
  const project = disk.at('Documents/Project')
  disk.write(path.join(project, 'notes.txt'), 'needle\n')
  disk.write(disk.at('Documents/other.txt'), 'needle\n')
  disk.write(disk.at('plain.txt'), 'needle\n')
  // Grants the project but not the Documents folder around it. The search must reach `notes.txt`
  // through that closed parent and still leave out `other.txt`.
  disk.set(chat({ grants: [grant(project)] }))
  const found = await run('cd ~ && rg -l needle 2>/dev/null | sort')
  expect(found.stdout).toBe(`./plain.txt\n${project}/notes.txt\n`)
  expect((await run('cd ~ && rg needle < plain.txt')).stdout).toBe('needle\n')
  // The three results are the matching line `b`, the count 1, and the exit code 1 of a search
  // without a match. The empty pipe must count as input, or `rg` would search the folder instead.
  expect((await run('printf "a\\nb\\n" | rg b; echo needle | rg -c needle; /usr/bin/printf "" | rg needle; echo $?')).stdout).toBe(
    'b\n1\n1\n',
  )
  expect(await run('rg --pre cat needle')).toMatchObject({
    exitCode: 2,
    stderr: 'rg: --pre is not available in this environment because it runs another program.\n',
  })
})

test('without a sandbox, rg itself leaves out what the rules close', async () => {
  const { disk, run } = openShell()
  // Without the sandbox nothing else stops `rg` from opening a file, so the results below depend
  // on what it is told to skip.
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { nativeSandbox: false }))
  const closed = disk.at('Closed')
  // Every file contains `needle` and most of them a second word for their place, so a line in the
  // output shows which file was read.
  disk.write(path.join(closed, 'file'), 'needle closed\n')
  disk.write(path.join(disk.work, 'own'), 'needle own\n')
  disk.write(disk.at('.tesselwick/work/one/other-chat/file'), 'needle other\n')
  disk.write(disk.at('.tesselwick/secret'), 'needle secret\n')
  disk.write(disk.at('.config/Tesselwick/key'), 'needle key\n')
  disk.set({ folders: [rule(closed, 'never')] })
  symlinkSync(closed, path.join(disk.work, 'link'))
  // Reaches the home folder as the current folder, as an argument and through `..`. The globs that
  // match everything must not bring skipped files back.
  for (const command of [
    'cd ~ && rg --hidden needle',
    'rg --hidden needle ~',
    'cd ~/Tesselwick && rg --hidden needle ..',
    `rg --hidden --iglob '*' -g '*' needle ~`,
    'cd / && rg --hidden needle ~/',
    'cd ~ && rg --hidden needle ~/Tesselwick/..',
  ]) {
    const { stderr, stdout } = await run(command)
    expect([command, stdout, stderr]).toEqual([command, expect.stringContaining('needle own'), expect.any(String)])
    // `other` isn't in the pattern, so the file of the other chat may be found.
    expect([command, stdout]).toEqual([command, expect.not.stringMatching(/closed|secret|key/)])
  }
  // Here the closed place is named directly, reached through a link, used as a list of patterns,
  // or met by following links. Each must end as an error with no output, not as a search without
  // matches.
  for (const command of [`rg needle ${closed}`, 'rg needle link/file', 'rg -f link/file own', 'rg --file=link/file own', 'rg -L needle'])
    expect([command, await run(command)]).toEqual([command, expect.objectContaining({ exitCode: 2, stdout: '' })])
}, 30_000)

test('du returns the same as the system’s own du, quickly, and can be stopped', async () => {
  const { disk, run } = openShell()
  // The sizes differ by name: `a/b/c/one` has 9 characters and gives 27,000 bytes, `a/two` has 5
  // and gives 15,000.
  for (const name of ['a/b/c/one', 'a/two', 'three']) disk.write(path.join(disk.work, 'tree', name), name.repeat(3000))
  // Sorted because two programs may list the entries of a folder in different orders.
  const sorted = async (command: string) => (await run(command)).stdout.split('\n').toSorted()
  for (const args of [
    '-h tree',
    '-sh tree',
    '-ab tree',
    '-k --max-depth=1 tree',
    '-ac tree/a tree/three',
    '-m tree',
    '-s tree/a/../a',
    'tree/a/',
    '-sh --exclude=b tree',
    '-S tree',
  ])
    expect([args, await sorted(`du ${args}`)]).toEqual([args, await sorted(`/usr/bin/du ${args}`)])
  // A missing operand sets the exit code but doesn't keep the other one from being counted.
  expect(await run('du -s tree missing')).toMatchObject({
    exitCode: 1,
    stdout: expect.stringContaining('tree'),
    stderr: "du: cannot access 'missing': No such file or directory\n",
  })
  // The folder above the person's home also contains the chat's own folders, several levels down.
  expect((await run('du -s ~/..')).stdout).toMatch(/^\d+\t.*\/home\/\.\.\n$/)
  expect((await run('du -s ""')).stderr).toContain("cannot access '': No such file")
  const stop = new AbortController()
  // A walk over the whole disk takes far longer than 50 ms, so the stop arrives in the middle of
  // it.
  setTimeout(() => stop.abort(), 50)
  const everything = parseDuArgs(['-a'])?.options
  const walk = { bounds: { closed: [], open: [], unmentioned: ['/proc'] }, maxOutput: 1e9, windows: false }
  const operands = [{ kind: 'path' as const, display: '/', hostPath: '/' }]
  // Calls the worker directly, with no folder closed and a very high output limit, so that only
  // the signal ends the walk. 130 is the usual exit code after an interrupt, and the partial
  // output is dropped.
  expect(everything && (await runInWorker({ ...walk, operands, options: everything }, stop.signal))).toEqual({
    exitCode: 130,
    stdout: '',
    stderr: '',
  })
})

test('git works in the agent’s folders, writes nothing when it only reads, and makes no changes elsewhere', async () => {
  const { disk, run } = openShell()
  disk.write(path.join(disk.work, 'repo/a-long-name.txt'), 'x\n')
  // The person's own lists have no effect here, and git doesn't complain that it can't read them.
  for (const list of ['ignore', 'attributes']) disk.write(disk.at('.config/git', list), '*.txt binary\n*.txt\n')
  // With the person's lists in effect, `git add` would skip the `.txt` file, and the summary would
  // call it binary instead of counting one added line.
  const made = await run('cd repo && git init -q && git add . && git commit -qm "/first .. words" && git log --stat --format=%an')
  expect(made).toMatchObject({
    exitCode: 0,
    stderr: '',
    stdout: 'Tesselwick agent\n\n a-long-name.txt | 1 +\n 1 file changed, 1 insertion(+)\n',
  })
  // The commit message begins like a path and contains `..`, yet must come back unchanged. The 2
  // is the number of branches after adding `new`.
  expect((await run('git -C repo log -1 --format=%s | cat; git -C repo branch new && git -C repo branch | wc -l')).stdout).toBe(
    '/first .. words\n2\n',
  )
  const readOnly = disk.at('.tesselwick/work/one/other-chat')
  mkdirSync(readOnly, { recursive: true })
  // Four ways to choose where git writes: `-C`, an argument, the current folder and the target of
  // a clone.
  for (const command of [
    'git -C ../other-chat init',
    `git init ${readOnly}/new`,
    `cd ${readOnly} && git init`,
    'git clone -q repo ../other-chat/copy',
  ])
    expect([command, await run(command)]).toEqual([
      command,
      expect.objectContaining({ exitCode: 1, stderr: expect.stringMatching(/^git: git may only read here .*is read-only/) }),
    ])
  await run('git clone -q repo ~/Tesselwick/Projects/copy')
  expect(readdirSync(disk.at('Tesselwick/Projects/copy'))).toContain('a-long-name.txt')
  disk.set({ folders: [rule(disk.at('Tesselwick/Projects/copy'), 'readOnly')] })
  // Cloning from the read-only folder must work, and only the new branch in it must fail. The
  // folder `again` is checked afterwards because the exit code alone doesn't show which half
  // failed.
  expect(await run('git clone -q ~/Tesselwick/Projects/copy again && git -C ~/Tesselwick/Projects/copy branch new')).toMatchObject({
    exitCode: 1,
    stderr: expect.stringContaining('copy" is read-only'),
  })
  expect(readdirSync(path.join(disk.work, 'again'))).toContain('a-long-name.txt')
  // Git accepts shortened long options, so `--upload-pac` means `--upload-pack`, which names a
  // program to run. The refusal has to cover the short form as well.
  expect((await run('git -C repo clone --upload-pac=./x . copy')).stderr).toContain('--upload-pac is not allowed')
  expect((await run('git -C /etc status')).stderr).toContain('/etc points outside your work folder')
})

test('ffmpeg reads and writes pipes, and does not wait for keys', async () => {
  const { run } = openShell()
  // The first ffmpeg draws a picture of 16 by 8 and has no input file. The second reads it from
  // the pipe and scales it to 4 by 2, which ffprobe prints as `4,2`. If either waited for keys,
  // the test would run into its time limit.
  const picture = 'ffmpeg -v error -f lavfi -i color=c=red:s=16x8 -frames:v 1 -f image2 -c:v png pipe:1'
  const probe = 'ffprobe -v error -show_entries stream=width,height -of csv=p=0'
  expect(
    (await run(`${picture} | ffmpeg -v error -i pipe:0 -vf scale=4:2 -f image2 -c:v png pipe:1 > small.png; ${probe} small.png`)).stdout,
  ).toBe('4,2\n')
})
