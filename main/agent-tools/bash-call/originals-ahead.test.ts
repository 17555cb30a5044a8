/*
 * Runs real commands through `BashTool` on a temporary disk and checks which old texts are handed
 * over to be kept. `openFolder` replaces the keeper by one that records the first content reported
 * for each path, so a test can compare the records with what was on the disk before. The later
 * tests depend on timing: commands that go on in the background, are stopped or outlive their turn
 * while somebody else writes to the same folder. The last one makes keeping fail and expects that
 * the command never starts.
 */
import { readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { CHAT, createChatDisk, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import type { KeepOriginal } from '../../shell/file-system/original-keeping-fs.ts'
import { setBashWorkerFactory } from '../../shell/worker/remote-bash.ts'
import { startBashWorker } from '../../shell/worker/start-worker.ts'
import { callTool } from '../model-tools/call-tool.fixture.ts'
import { keepOriginal } from './bash-services.ts'
import { BashTool } from './bash-tool.ts'
import { commandsOfTurns } from './originals-ahead.ts'

setBashWorkerFactory(startBashWorker)

/** Opens one of the person's folders with twelve texts, and records which originals are kept before they are overwritten. */
function openFolder() {
  const disk = createChatDisk()
  // Nothing is stored. Tests with a background command also wait for this call as the sign that
  // its end has been handled.
  const savePart = vi.spyOn(ChatWrites, 'savePart').mockImplementation(async (part) => ok(part))
  const kept = new Map<string, string | undefined>()
  const made: string[] = []
  const keep: KeepOriginal = async (content, hostPath, step) => {
    if (step?.was === 'nothing') made.push(hostPath)
    // The first report of a path wins, so a later one can't hide what the file held at first. A
    // file that the command made is recorded with undefined, which is why tests tell `has` from
    // `get`.
    if (!kept.has(hostPath)) kept.set(hostPath, content && String('file' in content ? readFileSync(content.file) : Buffer.from(content)))
    return true
  }
  onTestFinished(keepOriginal.from(() => keep).give())
  onTestFinished(() => savePart.mockRestore())
  const folder = disk.at('Tesselwick/Files/tour')
  const files = Array.from({ length: 12 }, (_, at) => disk.write(`${folder}/${at}.txt`, `old ${at}\n`))
  // The `cd` puts the folder into the command's text. Tests in which the folder must be found in
  // another way call the tool directly.
  const run = (command: string, more: { yieldMs?: number } = {}) =>
    callTool(BashTool, { command: `cd '${folder}' && ${command}`, explanation: 'Tries it', ...more })
  const texts = () => files.map((file) => kept.get(file))
  return { disk, files, folder, kept, made, run, savePart, texts }
}
const OLD = Array.from({ length: 12 }, (_, at) => `old ${at}\n`)

type Disk = ReturnType<typeof createChatDisk>
const WRITING = "import glob; [open(f,'w').write('new') for f in glob.glob('*.txt')]"

// No case spells out the name of a text, so the originals can only be found through the folder
// that the command enters.
test.each([
  ['a loop over a pattern', 'for f in *.txt; do sed -i s/old/new/ "$f"; done'],
  ['a variable', 'n=txt; for f in $(ls *.$n); do echo new > "$f"; done'],
  ['another program', `python3 -c "${WRITING}"`],
  ['find', String.raw`find . -name '*.txt' -exec sh -c 'echo new | tee "$1" >/dev/null' _ {} \;`],
  ['what the app’s shell runs itself', 'for f in *.txt; do tesselwick --help > $f; done'],
  ['a removal', 'rm *.txt'],
])('keeps the original of what %s overwrites', async (_, command) => {
  const { files, run, texts } = openFolder()
  expect(await run(command)).toMatchObject({ output: { exitCode: 0 } })
  expect(texts()).toEqual(OLD)
  // A removed file reads as undefined, so the same check serves for `rm`.
  expect(files.some((file) => readIfThere(file) === OLD[0])).toBe(false)
})

// The command says only `python3 fix.py`, so the folder has to be found in the script's text. For
// example, `expanduser(` brings in the home folder, and from there the open folders inside it.
test.each([
  ['the folder', (disk: Disk) => `'${disk.at('Tesselwick/Files/tour')}/*.txt'`],
  ['a closed folder around it', (disk: Disk) => `'${disk.home}' + '/Tesselwick/Files/tour/*.txt'`],
  ['a variable', () => `os.environ['TESSELWICK_FILES'] + '/tour/*.txt'`],
  ['the home folder by a call', () => `os.path.expanduser('~') + '/Tesselwick/Files/tour/*.txt'`],
])('keeps the original if a script in the chat’s folder names %s', async (_, pattern) => {
  const { disk, texts } = openFolder()
  disk.write(path.join(disk.work, 'fix.py'), `import glob, os\nfor f in glob.glob(${pattern(disk)}):\n    open(f, 'w').write('new')\n`)
  expect(await callTool(BashTool, { command: 'python3 fix.py', explanation: 'Mends them' })).toMatchObject({ output: { exitCode: 0 } })
  expect(texts()).toEqual(OLD)
})

test('keeps the originals even if only running the command shows which files it overwrites', async () => {
  const { texts } = openFolder()
  // `seq` supplies the numbers, so the text gives the folder but no complete file name.
  const command = 'for n in $(seq 0 11); do sed -i s/old/new/ "$HOME/Tesselwick/Files/tour/$n.txt"; done'
  expect(await callTool(BashTool, { command, explanation: 'Mends them' })).toMatchObject({ output: { exitCode: 0 } })
  expect(texts()).toEqual(OLD)
})

test('keeps nothing if a link leads to a file that the chat may not read', async () => {
  const { disk, folder, kept, run } = openFolder()
  disk.write(disk.at('.ssh/id'), 'KEY')
  // Before the command runs, `x/id` leads through the link to the key. Following it would record
  // the key as the old text of the file that the command then creates at that path.
  symlinkSync(disk.at('.ssh'), `${folder}/x`)
  expect(await run('rm x && mkdir x && echo new > x/id && echo new > 1.txt')).toMatchObject({ output: { exitCode: 0 } })
  // Shows that keeping worked at all, without which the next check would prove nothing.
  expect(kept.get(`${folder}/1.txt`)).toBe('old 1\n')
  expect([...kept.values()]).not.toContain('KEY')
})

test('reading files keeps nothing, and files made in the same turn are not the person’s', async () => {
  const { folder, kept, run } = openFolder()
  await run('ls; cat 1.txt 2>/dev/null | grep old; sed -n 1p 2.txt; find . -name x')
  expect(kept.size).toBe(0)
  await run("python3 -c \"open('made.txt','w').write('one')\"")
  await run('echo two | cat > made.txt')
  expect(kept.get(`${folder}/made.txt`)).toBeUndefined()
  // With the line above, this tells a file that was reported as new from one that was never
  // reported.
  expect(kept.has(`${folder}/made.txt`)).toBe(true)
  // Also if it created more files than a step lists.
  for (const word of ['one', 'two']) await run(`python3 -c "[open(f'new{n}.txt','w').write('${word}') for n in range(150)]"`)
  // The second round overwrites “one” with “two”. A file that wasn't marked as made in the first
  // round would show up here with “one” as its original.
  expect(Array.from(kept).filter(([, text]) => text === 'one')).toEqual([])
})

test('a file that the person saves while a command reads it does not count as made by the command', async () => {
  const { disk, kept, made } = openFolder()
  const file = disk.write(disk.at('Docs/plan.txt'), 'old')
  disk.set({ folders: [{ path: path.dirname(file), level: 'allow' }] })
  // The two marker files keep the order: the test saves only after `started` exists, and `cat`
  // runs only after `saved` does. Creating `started` also makes this a command that may write, so
  // originals are held.
  const command = `cd '${path.dirname(file)}'; touch started; while [ ! -e saved ]; do sleep 0.02; done; cat '${file}'`
  const ended = callTool(BashTool, { command, explanation: 'Reads it' })
  await vi.waitFor(() => expect(readIfThere(disk.at('Docs/started'))).toBe(''))
  // Saving replaces the file by a new one.
  renameSync(disk.write(disk.at('Docs/plan.tmp'), 'by the person'), file)
  disk.write(disk.at('Docs/saved'), '')
  expect(await ended).toMatchObject({ output: { output: 'by the person' } })
  // The command names this file, so its old text is kept even though somebody else replaced it.
  expect(kept.get(file)).toBe('old')
  expect(made).not.toContain(file)
})

test('for a long command, only the files that it names count', async () => {
  const { files, kept, savePart } = openFolder()
  // The program sleeps for two seconds and the call yields after one, so the write happens in the
  // background. Asking for the home folder makes the whole folder count at first, but no longer
  // once the command goes on.
  const command = `python3 -c "import os,time; home=os.path.expanduser('~'); time.sleep(2); open('${files[1]}','w').write('new')"; touch done`
  expect(await callTool(BashTool, { command, explanation: 'Takes its time', yieldMs: 1000 })).toMatchObject({
    output: { processId: expect.any(String) },
  })
  writeFileSync(files[0], 'by the person')
  await vi.waitFor(() => expect(savePart).toHaveBeenCalled())
  // Entries without a text are files reported as new, so only kept originals are compared.
  expect([...kept].filter(([, text]) => text)).toEqual([[files[1], OLD[1]]])
})

test('keeps what a stopped command overwrote before its program has ended', async () => {
  const { files, kept } = openFolder()
  // The program ignores signal 15 and then sleeps for a minute, so it is still there when the
  // original has to be handed over.
  const stubborn = `import signal, time; signal.signal(15, signal.SIG_IGN); open('${files[1]}','w').write('new'); time.sleep(60)`
  const stop = new AbortController()
  const call = callTool(BashTool, { command: `python3 -c "${stubborn}"`, explanation: 'Hangs' }, { signal: stop.signal })
  const ended = vi.fn<() => void>()
  void call.then(ended)
  await vi.waitFor(() => expect(readFileSync(files[1], 'utf8')).toBe('new'))
  stop.abort()
  await vi.waitFor(() => expect(kept.get(files[1])).toBe(OLD[1]))
  // The order matters here: the original must be kept while the call is still waiting for its
  // program.
  expect(ended).not.toHaveBeenCalled()
  await call
})

/** The file that the command creates shows that its end has been handled. */
const RUNNING = '{ sleep 2; touch "$TESSELWICK_WORK/done"; }'

test.each([
  ['a server is running', `${RUNNING} &`, () => Promise.resolve()],
  ['a command has outlived its turn', RUNNING, () => commandsOfTurns.ends?.({ chatId: CHAT, messages: [], sessionId: SESSION })],
])('the person’s changes while %s do not count as the agent’s', async (_, command, meanwhile) => {
  const { files, kept, run, savePart } = openFolder()
  expect(await run(command, { yieldMs: 1000 })).toMatchObject({ output: { processId: expect.any(String) } })
  // In the second case this ends the turn while the command still runs, so the write below comes
  // after it.
  await meanwhile()
  writeFileSync(files[0], 'by the person')
  await vi.waitFor(() => expect(savePart).toHaveBeenCalled())
  // The command writes nothing to the folder itself, so an entry could only come from the person's
  // write.
  expect(kept.size).toBe(0)
})

function readIfThere(file: string) {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
}

// Each command would change `1.txt` or, as with `cp new.txt sub`, a file of the same name inside
// the folder it is given.
test.each([
  'cp new.txt 1.txt',
  'cp new.txt sub',
  'mv new.txt 1.txt',
  'echo x >> 1.txt',
  'for n in 1; do sed -i s/old/new/ 1.txt; done',
  'sort -o 1.txt new.txt',
  'echo x | tee -a 1.txt',
])('%s does not run if the old text can’t be kept first', async (command) => {
  const { disk, folder, run } = openFolder()
  for (const name of ['new.txt', 'sub/new.txt']) disk.write(path.join(folder, name), name)
  // Only copies that must exist before the command starts fail, with the error code of a full
  // disk. Other reports succeed.
  const keep: KeepOriginal = async (_bytes, _hostPath, step) => {
    if (step?.mustKeep) throw Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' })
    return true
  }
  onTestFinished(keepOriginal.from(() => keep).give())
  expect(await run(command)).toEqual({ error: expect.stringMatching(/^Nothing ran: [^]*since the disk has too little room/) })
  expect([disk.read(`${folder}/1.txt`), disk.read(`${folder}/sub/new.txt`)]).toEqual(['old 1\n', 'sub/new.txt'])
  // `other.txt` doesn't exist yet, so there is nothing to keep and the command may run despite the
  // full disk.
  expect(await run('cat 1.txt > other.txt')).toMatchObject({ output: { exitCode: 0 } })
})
