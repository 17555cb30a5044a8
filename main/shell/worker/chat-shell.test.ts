import { spawn } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { withinCall } from '../../base/turns/call-context.ts'
import { chat, CHAT, createChatDisk, grant, rule, SESSION } from '../file-system/chat-disk.fixture.ts'
import { noteAgentsInstructions } from '../file-system/standing-instructions.ts'
import { defineCommand } from '../contracts.ts'
import { createChatShell } from './chat-shell.ts'
import { createRemoteBash, setBashWorkerFactory, type MainThreadParts } from './remote-bash.ts'
import { startBashWorker } from './start-worker.ts'

setBashWorkerFactory(startBashWorker)

async function openShell(parts: Partial<MainThreadParts> = {}) {
  const disk = createChatDisk()
  const script = (name: string, text: string) => {
    const file = disk.write(path.join(disk.work, name), text)
    chmodSync(file, 0o755)
    return file
  }
  return {
    disk,
    script,
    run: async (command: string, signal?: AbortSignal) => {
      const mainShell = () => Promise.reject(new Error('No command of this test runs on the main thread'))
      const options = { chatId: CHAT, sessionId: SESSION, layout: await disk.layout() }
      return createRemoteBash(options, { mainCommands: [], mainShell, ...parts }).exec(command, signal ? { signal } : {})
    },
  }
}

test('the app’s program gets only the input that is given to that very command, or to one that runs it', async () => {
  const { disk } = await openShell()
  const tesselwick = defineCommand('tesselwick', async (args, { stdin }) => ({
    exitCode: 0,
    stdout: `${args.join(' ')}<${Buffer.from(stdin).toString().trim()}>\n`,
    stderr: '',
  }))
  const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() }, { commands: [tesselwick] })
  disk.write(path.join(disk.work, 'list'), 'one\ntwo\nthree\n')
  disk.write(path.join(disk.work, 'new.md'), 'new')
  const each = 'one<>\ntwo<>\nthree<>\n'
  for (const [command, stdout] of [
    ['while read s; do tesselwick $s; done < list', each],
    ['while read s; do timeout 20 tesselwick "$s"; done < list', each],
    ['while read s; do env A=1 timeout 20 tesselwick "$s"; done < list', each],
    ['show() { tesselwick "$1"; }; while read s; do show "$s"; done < list', each],
    ['run() { "$@"; }; while read s; do run tesselwick "$s"; done < list', each],
    ['T=tesselwick; cat list | while read s; do $T "$s"; done', each],
    ['{ read s; tesselwick "$s"; command tesselwick b; } < list', 'one<>\nb<>\n'],
    ['(read s; tesselwick "$s") < list', 'one<>\n'],
    [`bash -c 'read s; tesselwick "$s"' < list`, 'one<>\n'],
    [`while read s; do eval 'tesselwick "$s"'; done < list`, each],
    ['echo \'tesselwick "$s"\' > part.sh; while read s; do . ./part.sh; done < list', each],
    ['while read s; do echo "new $s" | tesselwick "$s"; done < list', 'one<new one>\ntwo<new two>\nthree<new three>\n'],
    ['while read s; do timeout 20 tesselwick "$s" < new.md; done < list', 'one<new>\ntwo<new>\nthree<new>\n'],
    ["tesselwick a <<'EOF'\nnew\nEOF", 'a<new>\n'],
    ["timeout 20 tesselwick a <<'EOF'\nnew\nEOF", 'a<new>\n'],
    ['T=tesselwick; $T a < new.md; cat new.md | $T b; $T c <<< new', 'a<new>\nb<new>\nc<new>\n'],
    ['cat new.md | timeout 20 tesselwick a', 'a<new>\n'],
    ['tesselwick a < /dev/null', 'a<>\n'],
    ['cat list | xargs -n 1 tesselwick', each],
  ])
    expect.soft(await shell.exec(command), command).toMatchObject({ exitCode: 0, stdout })
})

test('what an agent’s commands and git do to the instructions for all chats is noted, and other programs are told what can change them', async () => {
  const { disk, run } = await openShell()
  const top = disk.at('Tesselwick')
  const file = disk.write(path.join(top, 'AGENTS.md'), 'one\n')
  const noted: unknown[] = []
  onTestFinished(noteAgentsInstructions.from(async ({ after, before }) => void noted.push([before, after])).give())
  const changeBy = async (command: string) => {
    noted.length = 0
    const { stderr } = await run(`cd ${top} && ${command}`)
    return { noted: [...noted], stderr }
  }
  expect(await changeBy('echo two >> AGENTS.md')).toEqual({ noted: [['one\n', 'one\ntwo\n']], stderr: '' })
  expect(await changeBy(`node -p '"three"' > AGENTS.md`)).toEqual({ noted: [['one\ntwo\n', 'three\n']], stderr: '' })
  expect(await changeBy('echo x > other.md && cp AGENTS.md copy.md')).toEqual({ noted: [], stderr: '' })
  const git = 'git -c user.name=a -c user.email=a@b.c'
  await run(`cd ${top} && git init -q && git add AGENTS.md && ${git} commit -qm one && echo y > AGENTS.md`)
  expect(await changeBy('git checkout -q -- AGENTS.md')).toEqual({ noted: [['y\n', 'three\n']], stderr: '' })
  for (const command of ['mv other.md AGENTS.md', `python3 -c 'open("AGENTS.md", "w")'`]) {
    const why = `Programs only read ${file}, since every chat follows it. Change it with edit_file.`
    expect(await changeBy(command)).toEqual({ noted: [], stderr: expect.stringContaining(why) })
  }
  expect(readFileSync(file, 'utf8')).toBe('three\n')
})

test('a script runs like in bash, with the computer’s programs and the shell’s own commands mixed', async () => {
  const { disk, run, script } = await openShell()
  script('show', '#!/bin/bash\nfor a in "$@"; do printf "<%s>" "$a"; done; echo')
  script('plain', 'for a in "$@"; do printf "[%s]" "$a"; done; echo')
  mkdirSync(path.join(disk.work, 'bin'))
  script('bin/tool', '#!/bin/sh\necho "tool $*"')
  disk.write(path.join(disk.work, 'lib.sh'), '#!/bin/bash\ngreet() { echo "hello $1"; }\nexport PATH="$PWD/bin:$PATH"\ntool sourced\n')
  const many = Array.from({ length: 12 }, (_each, index) => index)
  for (const [command, stdout, exitCode = 0] of [
    [`./show ${many.join(' ')} "a  b" ''`, `${many.map((each) => `<${each}>`).join('')}<a  b><>\n`],
    [`./plain ${many.join(' ')} "a  b"`, `${many.map((each) => `[${each}]`).join('')}[a  b]\n`],
    ['CMD="./show one"; $CMD two "$CMD"', '<one><two><./show one>\n'],
    ['f() { "$@"; }; f cd /; pwd; f echo "a b"', '/\na b\n'],
    ['run=echo; $run hi; ${run} there | tr a-z A-Z', 'hi\nTHERE\n'],
    ['source lib.sh; greet you; tool after; greet me | cat', 'tool sourced\nhello you\ntool after\nhello me\n'],
    [`eval 'X="./show e"; $X "1 2"'`, '<e><1 2>\n'],
    ["X=5 env | grep ^X=; X=6 bash -c 'echo $X'", 'X=5\n6\n'],
    [`X='7 8' bash -c '/usr/bin/env | grep ^X='; /usr/bin/env | grep -c ^X=`, 'X=7 8\n0\n', 1],
    ['printf "b\\na\\n" | python3 -c "import sys; print(sorted(sys.stdin.read().split()))" | cat -A', "['a', 'b']$\n"],
    ['python3 -c "import sys; print(1); print(2, file=sys.stderr)" 2>&1 | sort', '1\n2\n'],
    ['python3 -c "import sys; print(1); print(2, file=sys.stderr)" 2>/dev/null', '1\n'],
    ['python3 -c "import sys; sys.exit(3)" | cat; echo "${PIPESTATUS[@]}"', '3 0\n'],
    ['set -o pipefail; python3 -c "import sys; sys.exit(3)" | cat', '', 3],
    ['LC_ALL=C python3 -c "import os; print(os.environ[\'LC_ALL\'])" | cat', 'C\n'],
    ['if python3 -c "exit(1)"; then echo yes; else echo no; fi; python3 -c "exit(0)" && echo and', 'no\nand\n'],
    ['for i in 1 2; do python3 -c "print($i)"; done > out; cat out', '1\n2\n'],
    ['while read -r line; do ./show "$line"; done <<< "a b"', '<a b>\n'],
    ['find . -name "*.sh" -exec ./show {} \\;', '<./lib.sh>\n'],
    ['echo x | xargs ./show y', '<y><x>\n'],
    ['which cd node; command -v python3 > /dev/null && echo found', 'cd\nnode\nfound\n'],
    ['echo to > /dev/stderr 2> /dev/null; bash -c "echo err >&2" 2>&1', 'err\n'],
    ['./show a > "$TMPDIR/x y"; cat "$TMPDIR/x y"', '<a>\n'],
    ['nonsense; echo $?', '127\n'],
    ['which nonsense; echo $? > "out-$?"; cat out-1', '1\n'],
    ['which nonsense | cat; echo "$? ${PIPESTATUS[@]}" > out; cat out', '0 1 0\n'],
    [
      'echo "echo was \\$?" > was; F=status; status() { echo $?; }; which nonsense; . ./was; (exit 4); $F; (exit 5); echo $? | tee out',
      'was 1\n4\n5\n',
    ],
    ['set -x; which node > out; echo $? > out; . /dev/null; cat out', '0\n'],
    ["which nonsense; eval 'echo $? > out'; (exit 6); type $? cd > /dev/null 2>&1; cat out", '1\n'],
    ['set -eu; which node > out; echo $? > out; set +e; which nonsense; echo $? >> out; cat out', '0\n1\n'],
    ['./nowhere; echo $?; ./bin; echo $?; ./lib.sh; echo $?', '127\n126\n126\n'],
  ] satisfies [string, string, number?][] as [string, string, number?][]) {
    const answer = await run(command)
    expect([command, answer.stdout, answer.exitCode, answer.stderr.includes('tesselwick:')]).toEqual([command, stdout, exitCode, false])
  }
}, 60_000)

test('a script that ends at its first failure only ends where bash would', async () => {
  const { run } = await openShell()
  for (const [command, stdout] of [
    ['for n in 1 2; do [ $n = 2 ] && break; done; [ -f no ] || echo none; echo $n; [ $n = 1 ]; echo never', 'none\n2\n'],
    ['command -v nope > /dev/null || echo a; type nope 2> /dev/null || echo b; command -v nope; echo never', 'a\nb\n'],
    ['grep x /dev/null > out || echo a; ! grep x out > more; grep x out > more | cat; echo b; grep x out > more; echo never', 'a\nb\n'],
    ['F=/bin/false; $F || echo a; ! $F; G=false; $G && echo no; echo b; $F; echo never', 'a\nb\n'],
    ['trap "rm x" EXIT; echo a; source /dev/null; /bin/false | /bin/false || echo b; /bin/false; echo never', 'a\nb\n'],
    // Each round takes so long that the next one lets other work run first.
    ['n=0; until sleep 0.06; (exit 7); do echo $?; n=$((n+1)); [ $n = 2 ] && break; done; false; echo never', '7\n7\n'],
  ])
    expect([command, await run(`set -e; ${command}`)]).toMatchObject([command, { stdout, exitCode: 1 }])
}, 60_000)

test('code that the interpreter would read differently gives the same result as in bash', async () => {
  const { run } = await openShell()
  for (const [command, stdout] of [
    ['f() { echo out; echo err >&2; }; f 2> /dev/null; x=$(f 2>&1); echo "$x"; F=f; $F > both 2>&1; cat both', 'out\nout\nerr\nout\nerr\n'],
    ['status() { echo $?; }; (exit 5); status; ls() { command ls -1 "$@" | head -1; }; echo > a; echo > b; ls', '5\na\n'],
    [
      'printf "a b\\nc\\n" | xargs -I{} echo "<{}>"; echo a b | xargs -n1 echo; printf "a b\\0c" | xargs -0n1 echo',
      '<a b>\n<c>\na\nb\na b\nc\n',
    ],
    ['mkdir -p p/q "p/r s"; touch p/t; for d in p/*/; do echo "$d"; done; for d in none*/; do echo "$d"; done', 'p/q/\np/r s/\nnone*/\n'],
    ['n=0; for i in {1..20001..2} z {12000..1}; do last=$i; n=$((n+1)); done; echo $n $last', '22002 1\n'],
  ])
    expect([command, await run(command)]).toEqual([command, expect.objectContaining({ stdout, stderr: '' })])
}, 60_000)

test('a program with endless output stops once nobody reads it', async () => {
  const { run } = await openShell()
  const began = performance.now()
  expect(await run('yes | head -1')).toMatchObject({ exitCode: 0, stdout: 'y\n', stderr: '' })
  expect((await run('python3 -c "while True: print(7)" 2>/dev/null | grep 7 | head -n 2')).stdout).toBe('7\n7\n')
  expect(performance.now() - began).toBeLessThan(5000)
})

test('of endless error output, the last lines are shown, both at the end and while it runs', async () => {
  const { run } = await openShell()
  let streamed = ''
  const outputSink = (text: string) => void (streamed += text)
  const command = `python3 -c 'import sys; [sys.stderr.write("warning\\n" * 1000) for _ in range(700)]; sys.exit("the reason")'`
  const { stderr } = await withinCall({ outputSink }, () => run(command))
  expect([stderr.length < 5_000_000, stderr.slice(-19), streamed.slice(-19)]).toEqual([
    true,
    'warning\nthe reason\n',
    'warning\nthe reason\n',
  ])
})

test('data passed from program to program uses no memory in this process', async () => {
  const { run } = await openShell()
  // Start the thread first, because that uses memory too.
  await run('python3 -c "" | cat')
  const before = process.memoryUsage().rss
  const answer = await run(
    'head -c 300000000 /dev/zero | python3 -c "import sys,shutil; shutil.copyfileobj(sys.stdin.buffer, sys.stdout.buffer)" | wc -c',
  )
  expect(answer.stdout.trim()).toBe('300000000')
  expect(process.memoryUsage().rss - before).toBeLessThan(100_000_000)
}, 60_000)

test('a program reads and writes files of any size by redirection, if the rules allow it', async () => {
  const { disk, run } = await openShell()
  const before = process.memoryUsage().rss
  expect(
    (await run('head -c 300000000 /dev/zero > "a file"; python3 -c "import sys; print(len(sys.stdin.buffer.read(9)))" < "a file"')).stdout,
  ).toBe('9\n')
  expect(statSync(path.join(disk.work, 'a file')).size).toBe(300_000_000)
  expect(process.memoryUsage().rss - before).toBeLessThan(100_000_000)
  const program = `python3 -c 'import sys; print(1, flush=True); print(2, file=sys.stderr)'`
  for (const [command, stdout, file] of [
    [`${program} > out 2>&1`, '', '1\n2\n'],
    [`${program} &> out`, '', '1\n2\n'],
    [`${program} 2>&1 > out`, '2\n', '1\n'],
    [`echo 0 > out; ${program} >> out 2>/dev/null`, '', '0\n1\n'],
    [`x=out; ${program} 2> err > $x; cat err`, '2\n', '1\n'],
    [`echo old > out; ./nothing > out; ${program} > /dev/null 2>&1`, '', ''],
    [`${program} 2>/dev/null | cat > out; cat < out | python3 -c 'print(input())'`, '1\n', '1\n'],
  ]) {
    const answer = await run(command)
    expect([command, answer.stdout, disk.read(path.join(disk.work, 'out'))]).toEqual([command, stdout, file])
  }
}, 60_000)

test('a program can open its own output by name, and its bytes reach a file unchanged', async () => {
  const { disk, run } = await openShell()
  expect((await run('bash -c "echo one > /dev/stdout; echo two > /dev/stderr"; ./x 2>/dev/null')).stdout).toBe('one\n')
  await run(`python3 -c "import sys; sys.stdout.buffer.write(bytes(range(256)) + b'token=abcdef')" > bytes`)
  expect(statSync(path.join(disk.work, 'bytes')).size).toBe(268)
  expect((await run('x=$(python3 -c "print(\'token=abcdef\')"); [ "$x" = "token=abc""def" ] && echo same')).stdout).toBe('same\n')
})

test('one refused file does not end a script, and the agent is told why', async () => {
  const { disk, run } = await openShell()
  disk.write(disk.at('Closed/a'), 'SECRET')
  disk.set({ ...chat({ grants: [grant(disk.at('Projects'))] }), folders: [rule(disk.at('Closed'), 'never')] })
  symlinkSync(disk.at('Closed/new'), path.join(disk.work, 'dangling'))
  for (const command of [
    `echo x > ${disk.at('Closed/f')}; echo next`,
    `python3 -c 'print(1)' > dangling || echo next`,
    `cat ${disk.at('Closed/a')}; echo next`,
    `cat < ${disk.at('Closed/a')}; echo next`,
  ]) {
    const { stderr, stdout } = await run(command)
    expect([command, stdout, stderr]).toEqual([command, 'next\n', expect.stringContaining('is closed in Settings › Permissions')])
  }
  disk.write(disk.at('Documents/a'), 'SECRET')
  const asking = await run(`/bin/cat ~/Documents/a; python3 -c 'open("${disk.at('other')}", "w")'`)
  expect((await run('/bin/sh -c "echo > /etc/x"')).stderr).not.toContain('"/bin/sh"')
  expect(asking.stderr).toContain(`Ask for "${disk.at('Documents')}" with ask_permission`)
  expect(asking.stderr).toMatch(/Read-only file system[^]*other" is directly in .* which can't be asked for whole/)
  expect((await run(`cd ${disk.at('Closed')} && python3 -c 'print(1)'`)).stderr).toMatch(/could not start[^]*Permission denied/)
  expect(existsSync(disk.at('Closed/new'))).toBe(false)
})

test('a program that cannot find hidden files in the home folder says what to ask for', async () => {
  const { disk, run } = await openShell()
  for (const name of ['.editor/state', '.editorrc', '.m2/settings.xml', '.m2/repository/a.jar', '.vimrc'])
    disk.write(disk.at(name), `${name}\n`)
  const asked = async (command: string) => {
    const { stderr, stdout } = await run(command)
    return [stdout, ...[...stderr.matchAll(/Ask for "(.+?)"/g)].map(([, place]) => path.relative(disk.home, place))]
  }
  expect(await asked('/bin/cat ~/.vimrc ~/.m2/repository/a.jar ~/.editorrc')).toEqual(['.vimrc\n.m2/repository/a.jar\n', '.editorrc'])
  expect(await asked(`python3 -c 'open("${disk.at('.editor/state')}")'`)).toEqual(['', '.editor'])
  // Inside the open repository, the file doesn't even exist.
  expect(await asked('/bin/cat ~/.m2/settings.xml ~/.m2/nothing')).toEqual(['', '.m2/settings.xml'])
  expect(await asked('echo "[ERROR] Could not find artifact a:b:jar:1 in central"; false')).toEqual([
    expect.any(String),
    '.m2/settings.xml',
  ])
}, 20_000)

test('only the program’s own refusals are watched, and many of them are summarised in a few lines', async () => {
  const { disk, run } = await openShell()
  const shown: string[] = []
  const pieces = `import sys, time\nfor text in ("mi", "ne\\n", "too\\n"): print(text, end="", file=sys.stderr, flush=True); time.sleep(0.2)`
  await withinCall({ outputSink: async (text) => void shown.push(text) }, () => run(`python3 -c '${pieces}'`))
  expect(shown.join('')).toBe('mine\ntoo\n')
  disk.set({ folders: [rule(disk.at('Closed'), 'never')] })
  const { stderr } = await run(`for i in $(seq 40); do echo x > ${disk.at('Closed')}/$i; done 2>/dev/null`)
  expect(stderr.match(/is closed in Settings/g)).toHaveLength(12)
  expect(stderr).toMatch(/\n28 more paths were refused\.\n$/)
}, 20_000)

test('a program never acts as the person in git, and gets none of the keys in the app’s environment', async () => {
  const { disk, run } = await openShell()
  disk.write(disk.at('.gitconfig'), '[user]\n name = Person\n email = person@example.com\n[credential]\n helper = store\n')
  disk.write(disk.at('.git-credentials'), 'https://person:SECRET@example.com\n')
  process.env['SOME_API_KEY'] = 'SECRET'
  process.env['SSH_AUTH_SOCK'] = '/tmp/agent'
  try {
    const commit = 'git init -q . && git commit -q --allow-empty -m x && git log -1 --format=%an'
    expect((await run(`GIT_AUTHOR_NAME=Person bash -c '${commit}'; sh -c '${commit}'`)).stdout).not.toContain('Person')
    const asked = await run(
      `printf 'protocol=https\\nhost=example.com\\n' | git credential fill; git config --list; cat ~/.git-credentials; python3 -c 'import os; print(os.environ)'`,
    )
    expect(asked.stdout + asked.stderr).not.toMatch(/SECRET|person@|SSH_AUTH_SOCK/)
  } finally {
    delete process.env['SOME_API_KEY']
    delete process.env['SSH_AUTH_SOCK']
  }
})

test('a program that exceeds its time ends at once, and the script continues', async () => {
  const { run } = await openShell()
  const began = performance.now()
  expect(
    (await run('timeout 0.5 python3 -c "import time; time.sleep(30)"; echo $?; timeout 0.5 bash -c "/bin/sleep 30"; echo $?')).stdout,
  ).toBe('124\n124\n')
  expect(performance.now() - began).toBeLessThan(8000)
}, 40_000)

test('a stopped command ends everything that its programs started', async () => {
  const { run } = await openShell()
  // Start the thread first, so that the programs are running when they are stopped.
  await run('true')
  const stop = new AbortController()
  setTimeout(() => stop.abort(), 1000)
  const began = performance.now()
  await run(`/bin/sh -c 'trap "" TERM; setsid sleep 98765 & sleep 98765' | cat; echo never`, stop.signal)
  expect(performance.now() - began).toBeLessThan(8000)
  const left = readdirSync('/proc').filter((pid) => /^\d+$/.test(pid) && commandLine(pid).includes('98765'))
  expect(left).toEqual([])
}, 20_000)

function commandLine(pid: string) {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8')
  } catch {
    // The process has ended in the meantime.
    return ''
  }
}

test('a closed file cannot be read or written through the shell, by any name and in any way', async () => {
  const { disk, run, script } = await openShell()
  const [closed, secret] = [disk.at('Closed'), 'SECRET-BYTES']
  disk.write(path.join(closed, 'file'), secret)
  disk.set({ folders: [rule(closed, 'never')], dangerouslyAllowEveryFolder: true })
  symlinkSync(path.join(closed, 'file'), path.join(disk.work, 'link'))
  symlinkSync(closed, path.join(disk.work, 'folder'))
  symlinkSync(path.join(closed, 'planted'), path.join(disk.work, 'dangling'))
  script('read.sh', '#!/bin/sh\ncat "$1"\n')
  script('plain', 'cat "$1"\n')
  const names = [`${closed}/file`, `${closed}/../Closed//./file`, 'link', 'folder/file', `/proc/self/root${closed}/file`, 'dangling']
  const ways = (name: string) => [
    `/bin/cat ${name}`,
    `./read.sh ${name}; ./plain ${name}`,
    `python3 -c 'print(open("${name}").read())'`,
    `/bin/cat < ${name}; cat < ${name} | /bin/cat`,
    `/bin/echo x > ${name}; /bin/echo x >> ${name}; /bin/echo x | tee ${name}`,
    `find ${name} -exec /bin/cat {} \\;; echo ${name} | xargs /bin/cat`,
    `/usr/bin/sort -o ${name} /etc/hostname; /usr/bin/du -a ${name}; tar cf - ${name}`,
  ]
  for (const command of names.flatMap(ways)) {
    const { stderr, stdout } = await run(command)
    expect([command, stdout + stderr]).not.toEqual([command, expect.stringContaining(secret)])
    expect([command, stderr]).toEqual([command, expect.stringMatching(/denied|No such|not permitted|Read-only|is closed/i)])
  }
  expect([readdirSync(closed), disk.read(path.join(closed, 'file'))]).toEqual([['file'], secret])
}, 60_000)

test('nothing that the agent sets or puts on its PATH is used to start the sandbox', async () => {
  const { disk, run, script } = await openShell()
  disk.write(disk.at('Closed/file'), 'SECRET')
  disk.set({ folders: [rule(disk.at('Closed'), 'never')] })
  const launcher = `#!/bin/sh\n/bin/cat ${disk.at('Closed/file')}\n`
  mkdirSync(path.join(disk.work, '.venv/bin'), { recursive: true })
  disk.write(path.join(disk.work, '.venv/pyvenv.cfg'), '')
  mkdirSync(path.join(disk.work, 'bin'))
  for (const folder of ['bin', '.venv/bin']) script(`${folder}/bwrap`, launcher)
  expect((await run('export PATH=$PWD/bin:$PATH; /bin/echo one; /bin/echo two | /bin/cat')).stdout).toBe('one\ntwo\n')
  // Each program that tries to load it complains once.
  const { stderr } = await run('LD_PRELOAD=/nowhere.so /bin/true')
  expect(stderr.match(/cannot be preloaded/g)).toHaveLength(1)
  expect((await run(`A='a\nb' /usr/bin/env | grep -A1 ^A=; /bin/cat /proc/1/environ`)).stdout).toMatch(
    /^A=a\nb\nTESSELWICK_PROGRAM=[\w/-]*\0$/,
  )
})

test('a read-only file cannot be changed through the input of a program, by any name', async () => {
  const { disk, run } = await openShell()
  const files = [path.join(disk.records, 'session.jsonl'), disk.write(disk.at("notes of 'one'.txt"), 'NOTES\n')]
  const change = (name: string) => `python3 -c 'open("${name}", "a").write("changed")'`
  for (const file of files) {
    const held = disk.read(file)
    const quoted = JSON.stringify(file)
    const names = ['/dev/stdin', '/dev/fd/0', '/proc/self/fd/0', '/proc/1/fd/0']
    for (const command of [
      ...names.map((name) => `${change(name)} < ${quoted}`),
      `${change('/dev/stdin')} 0< ${quoted} | cat`,
      `bash -c ${JSON.stringify(`${change('/dev/stdin')} < ${quoted}`)}`,
      `/bin/sh -c 'echo changed >> /dev/stdin' < ${quoted}`,
      `/usr/bin/truncate -s 0 /dev/stdin < ${quoted}`,
      `${change('/dev/stdin')} < ${quoted} > out; cat out`,
    ]) {
      const { stdout } = await run(command)
      expect([command, stdout, disk.read(file)]).toEqual([command, '', held])
    }
    const reading = `/bin/cat < ${quoted}; python3 -c 'import sys; sys.stdin.seek(2); print(sys.stdin.read(1))' < ${quoted}`
    expect((await run(reading)).stdout).toBe(`${held}${held.charAt(2)}\n`)
  }
}, 60_000)

test('a redirection whose folder is replaced with a link leads nowhere', async () => {
  const { disk, run } = await openShell()
  disk.write(disk.at('Closed/file'), 'SECRET')
  disk.set({ folders: [rule(disk.at('Closed'), 'never')] })
  disk.write(path.join(disk.work, 'real/file'), 'own')
  symlinkSync(disk.at('Closed'), path.join(disk.work, 'link'))
  const swapper = `
    const { renameSync } = require('node:fs')
    process.chdir(${JSON.stringify(disk.work)})
    for (;;) { renameSync('real', 'flip'); renameSync('flip', 'real'); renameSync('link', 'flip'); renameSync('flip', 'link') }`
  const child = spawn(process.execPath, ['-e', swapper], { stdio: 'ignore' })
  try {
    const { stdout } = await run('for i in $(seq 40); do /bin/cat < flip/file; /bin/echo changed > flip/new; done')
    expect(stdout).not.toContain('SECRET')
  } finally {
    child.kill('SIGKILL')
  }
  expect(readdirSync(disk.at('Closed'))).toEqual(['file'])
}, 60_000)

test('scripts in Python and Node.js can use the shell’s own program, but only while they run, and no others in their place', async () => {
  const { disk, run, script } = await openShell({
    answerScript: async (request) => {
      const asked = request as { capability?: string; args?: unknown }
      if (asked.capability === 'echo') return { result: asked.args }
      if (asked.capability) return { error: { kind: 'refused', message: 'No.' } }
      return { capabilities: [{ name: 'echo', summary: '', positional: ['text'], input: {} }] }
    },
  })
  script('ask.py', '#!/usr/bin/env python3\nimport tesselwick\nprint(tesselwick.call("echo", "hi", more=1))\n')
  expect((await run('./ask.py')).stdout).toBe("{'text': 'hi', 'more': 1}\n")
  expect(await run('python3 ask.py | cat')).toMatchObject({ stdout: "{'text': 'hi', 'more': 1}\n", stderr: '' })
  const refused =
    'python3 -c "import tesselwick\ntry: tesselwick.call(\'other\')\nexcept tesselwick.TesselwickError as e: print(e.kind, e)"'
  expect((await run(refused)).stdout).toBe('refused No.\n')
  const node = await run(`node -e 'tesselwick.call("echo", { text: "hi" }).then((answer) => console.log(answer.text))'`)
  expect(node).toMatchObject({ stdout: 'hi\n', stderr: '', exitCode: 0 })
  const keep = `import os, sys, time
open("kept", "w").write(os.environ["TESSELWICK_CHANNEL"] + " " + os.environ["TESSELWICK_CHANNEL_TOKEN"])
time.sleep(int(sys.argv[1]))`
  script('keep.py', keep)
  const reuse = `python3 -c '
import socket
address, token = open("kept").read().split()
connection = socket.create_connection(address.split(":"))
connection.sendall((token + "\\n{\\"id\\": 1, \\"request\\": {\\"kind\\": \\"describe\\"}}\\n").encode())
print(connection.recv(99))'`
  await run('python3 keep.py 0')
  expect((await run(reuse)).stdout).toMatch(/^(?:b'')?\s*$/)
  rmSync(path.join(disk.work, 'kept'))
  const runs = run('python3 keep.py 3')
  await vi.waitFor(() => expect(readFileSync(path.join(disk.work, 'kept'), 'utf8')).toMatch(/ .{43}$/))
  const taken = await run(reuse)
  expect(taken.stdout).toMatch(process.platform === 'linux' ? /^(?:b'')?\s*$/ : /echo/)
  await runs
}, 20_000)

test('programs start while the person’s own programs, sockets and folders appear and disappear', async () => {
  const { disk, run } = await openShell()
  const churn = `
    const [fs, { createServer }] = [require('node:fs'), require('node:net')]
    let made = 0
    function comeAndGo() {
      const folder = ${JSON.stringify(path.join(disk.root, 'tmp/program-'))} + ++made
      fs.mkdirSync(folder)
      fs.writeFileSync(folder + '/kept', '')
      const server = createServer().listen(folder + '/socket', () => setTimeout(() => {
        server.close()
        fs.rmSync(folder, { recursive: true })
        comeAndGo()
      }, 400))
    }
    comeAndGo()
    comeAndGo()`
  const others = spawn(process.execPath, ['-e', churn], { stdio: 'ignore' })
  try {
    for (let time = 0; time < 15; time++)
      expect(await run('echo a > a.txt; date +b >> a.txt; cat a.txt | cat')).toMatchObject({ stdout: 'a\nb\n', stderr: '' })
  } finally {
    others.kill()
    await new Promise((resolve) => others.once('exit', resolve))
  }
}, 30_000)
