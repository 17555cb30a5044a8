/*
 * Checks where files end up when commands in the `bash` tool remove or replace them. `openFolder`
 * gives each test its own disk and a trash folder, and puts functions of the test in place of the
 * services that keep originals and fill the trash. Commands then run through `callTool` with a
 * real worker, and the tests compare what is left in the folder, what is in the trash and which
 * paths the trash was asked to take.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, symlinkSync, utimesSync } from 'node:fs'
import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { createChatDisk, rule } from '../../shell/file-system/chat-disk.fixture.ts'
import type { Removal } from '../../shell/launch/removals.ts'
import { setBashWorkerFactory } from '../../shell/worker/remote-bash.ts'
import { startBashWorker } from '../../shell/worker/start-worker.ts'
import { callTool } from '../model-tools/call-tool.fixture.ts'
import { keepOriginal, trashRemoved } from './bash-services.ts'
import { BashTool } from './bash-tool.ts'

// Has to be set before the first command runs, so it is done once as the module loads.
setBashWorkerFactory(startBashWorker)

/**
 * Call it inside a running test, since it registers its clean-up with `onTestFinished`. `asked`
 * grows with every request for the trash, including those that are turned down.
 */
function openFolder() {
  const disk = createChatDisk()
  const savePart = vi.spyOn(ChatWrites, 'savePart').mockImplementation(async (part) => ok(part))
  onTestFinished(() => savePart.mockRestore())
  const folder = disk.at('Tesselwick/Files')
  const trash = path.join(disk.root, 'trash')
  mkdirSync(trash)
  const asked: string[] = []
  // Decides by path alone: outside the folder is 'left', a name ending in "kept" is 'kept', and
  // everything else moves. The trash is flat, so a second file of the same name takes the place of
  // the first there.
  const remove = async (place: string): Promise<Removal> => {
    asked.push(place)
    if (!place.startsWith(folder)) return 'left'
    if (place.endsWith('kept')) return 'kept'
    renameSync(place, path.join(trash, path.basename(place)))
    return 'trashed'
  }
  onTestFinished(keepOriginal.from(() => async () => true).give())
  onTestFinished(trashRemoved.from(() => (places) => Promise.all(places.map(remove))).give())
  // The `&&` ties only the first command to the `cd`; what follows a `;` runs either way.
  const run = async (command: string) =>
    (await callTool(BashTool, { command: `cd '${folder}' && ${command}`, explanation: 'Tidies up' })).output
  return { asked, disk, folder, run, trashed: () => readdirSync(trash).toSorted() }
}

// The file name has spaces, quotes and `%41`, so it arrives whole only if nothing on the way
// splits it, unquotes it or decodes it to "A".
test.each([
  ['rm', 'rm -r Photos "a \\"b\\" %41.txt"'],
  ['a script of bash', `bash -c 'for each in Photos a*; do rm -rf -- "$each"; done'`],
  ['xargs', `printf '%s\\0' Photos a* | xargs -0 rm -r`],
  ['find', `find . -mindepth 1 -maxdepth 1 -exec rm -r {} +`],
  ['Python', `python3 -c "import glob, subprocess; subprocess.run(['rm', '-r', 'Photos', *glob.glob('a*')])"`],
])('each thing that %s removes in the person’s folders becomes one thing in the trash', async (_, command) => {
  const { disk, folder, run, trashed } = openFolder()
  for (const name of ['Photos/one.jpg', 'Photos/more/two.jpg', 'a "b" %41.txt']) disk.write(path.join(folder, name), name)
  expect(await run(command)).toMatchObject({ exitCode: 0, output: '' })
  // `Photos` holds files at two levels, yet must arrive as a single entry, not as `one.jpg` and
  // `two.jpg`.
  expect([readdirSync(folder), trashed()]).toEqual([[], ['Photos', 'a "b" %41.txt']])
})

test('rm goes on deleting what is the chat’s own, and on refusing what it can’t remove', async () => {
  const { disk, folder, run, trashed } = openFolder()
  for (const name of ['Photos/one.jpg', 'kept', 'node_modules/x/y.js', 'z.txt']) disk.write(path.join(folder, name), name)
  disk.write(path.join(disk.work, 'own/a.txt'), 'own')
  // `rm -r` must take away this link and not the folder behind it, which is why `Photos/one.jpg`
  // is expected to exist afterwards.
  symlinkSync(path.join(folder, 'Photos'), path.join(disk.work, 'link'))
  const answer = await run(
    `exec 2>&1; rm -r "$TESSELWICK_WORK"/{own,link} node_modules; rm Photos; rm nothing; rm -f nothing; rm -rf . ; rm -rfv kept z.txt; echo $?`,
  )
  // `[^]*` also spans line breaks, so the messages must come in the order of the commands. The
  // final 1 is the status of the last `rm`, which fails on `kept` but still removes `z.txt`.
  expect(answer?.['output']).toMatch(
    /Photos'?: Is a directory[^]*nothing'?: No such[^]*refusing to remove '\.'[^]*cannot remove 'kept'[^]*removed 'z.txt'\n1\n/,
  )
  // Only `z.txt` reaches the trash: `own` and `node_modules` are deleted outright.
  expect([readdirSync(disk.work).includes('own'), existsSync(path.join(folder, 'Photos/one.jpg')), trashed()]).toEqual([
    false,
    true,
    ['z.txt'],
  ])
  expect(readdirSync(folder).toSorted()).toEqual(['Photos', 'kept'])
})

// `link` leads to `inner/real`, so `link/..` is `inner`. Shortening `link/../a.txt` as text would
// give the outer `a.txt`, the wrong file.
test.each(['cd link && rm ../a.txt', 'rm link/../a.txt', 'rm -r link/../more/'])(
  '“%s” removes what the system finds there',
  async (command) => {
    const { disk, folder, run, trashed } = openFolder()
    const name = command.endsWith('txt') ? 'a.txt' : 'more'
    for (const place of ['', 'inner']) disk.write(path.join(folder, place, name === 'more' ? 'more/a.txt' : name), place)
    mkdirSync(path.join(folder, 'inner/real'))
    symlinkSync(path.join(folder, 'inner/real'), path.join(folder, 'link'))
    expect(await run(`bash -c '${command}'`)).toMatchObject({ exitCode: 0, output: '' })
    // The outer file or folder must still be there, while its namesake in `inner` has gone to the
    // trash.
    expect([readdirSync(folder).toSorted(), readdirSync(path.join(folder, 'inner')), trashed()]).toEqual([
      [name, 'inner', 'link'].toSorted(),
      ['real'],
      [name],
    ])
  },
)

test('in a folder that is gone, rm finds nothing of the folder in which the app runs', async () => {
  const { asked, run } = openFolder()
  await run(`mkdir gone && cd gone && bash -c 'rmdir ../gone; rm -f package.json'`)
  // With its own folder gone, a relative `package.json` could be looked up from the folder of the
  // test process. The file there must survive, and the trash must not be asked at all.
  expect([asked, existsSync('package.json')]).toEqual([[], true])
})

test('without a sandbox, too, rm and mv put files into the trash', async () => {
  const { disk, folder, run, trashed } = openFolder()
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { nativeSandbox: false }))
  // The padding makes the files large enough for `mv` to save what it replaces; the next test
  // shows that a few bytes aren't.
  for (const name of ['a', 'b', 'c', 'out/c']) disk.write(path.join(folder, name), name.padEnd(70_000))
  // Makes `same/b` another path to `b` itself, so moving one onto the other must not put the file
  // into the trash.
  symlinkSync('.', path.join(folder, 'same'))
  // The first two moves fail and must trash nothing. Then `mv a b` sends the old `b` there, `mv c
  // out` the old `out/c`, and `rm` the new one, which leaves `b` and `c` in the flat trash.
  expect(await run('mv b same/b; mv missing out/c; mv a b && mv c out && rm out/c')).toMatchObject({ exitCode: 0 })
  expect([readdirSync(folder).toSorted(), trashed()]).toEqual([
    ['b', 'out', 'same'],
    ['b', 'c'],
  ])

  disk.write(disk.at('Lent/b'), 'lent'.padEnd(70_000))
  disk.set({ folders: [rule(disk.at('Lent'), 'readOnly')] })
  expect(await run(`mv ${disk.at('Lent/b')} b; mv out b`)).toMatchObject({ exitCode: 1 })
  // `b` has held the text of `a` since the moves above, and neither a read-only source nor a
  // folder moved onto it may cost it that text.
  expect(readFileSync(path.join(folder, 'b'), 'utf8')).toMatch(/^a/)
})

test('mv does what the computer’s own does, and first puts large files that it replaces into the trash', async () => {
  const { asked, disk, folder, run } = openFolder()
  // The second item is the file that must be offered to the trash, relative to the case's folder.
  // Without one, nothing may be asked: the move fails, is skipped, makes a backup, or replaces
  // nothing large.
  const cases: [string, string?][] = [
    ['mv a b', 'b'],
    ['mv ./a out', 'out/a'],
    ['mv -t out a b', 'out/a'],
    ['mv -v a b out/', 'out/a'],
    ['mv -- a -b', '-b'],
    [`mv a 'c "d"'`, 'c "d"'],
    ['cd out && mv ../b a', 'out/a'],
    ['mv -u b old', 'old'],
    ...[
      'mv -u old b',
      'mv -n a b',
      'mv -b a b',
      'mv a a',
      'mv a link',
      'mv missing b',
      'mv out a',
      'mv -T a out',
      'mv a small',
      'mv a new',
      'mv a',
    ].map((command): [string] => [command]),
  ]
  // Gives entries like "a,out/a": the name, then the text. Folders and links show "false" in place
  // of a text.
  const allIn = (place: string) =>
    readdirSync(place, { recursive: true, withFileTypes: true })
      .map((entry) => [entry.name, entry.isFile() && readFileSync(path.join(entry.parentPath, entry.name), 'utf8').trim()].join())
      .toSorted()
  // Each file's text is its own first path, so after a move the text tells where it came from.
  // `old` is dated to 1970 for the two `-u` cases.
  const prepared = (place: string) => {
    for (const name of ['a', 'b', 'old', '-b', 'c "d"', 'out/a']) disk.write(path.join(place, name), name.padEnd(70_000))
    disk.write(path.join(place, 'small'), 'small')
    utimesSync(path.join(place, 'old'), 1, 1)
    symlinkSync('b', path.join(place, 'link'))
  }
  const results = async (program: string) => {
    for (const at of cases.keys()) prepared(path.join(folder, program, String(at)))
    // Each case has its own folder and a subshell, so neither its files nor its `cd` reach the
    // next one.
    const lines = cases.map(([command], at) => `(cd ./${program}/${at} && ${command.replace('mv', program)}); echo $?`)
    const answer = await run(`exec 2>&1; ${lines.join('\n')}`)
    return [String(answer?.['output']).replaceAll('/bin/mv', 'mv'), cases.map((_, at) => allIn(path.join(folder, program, String(at))))]
  }
  const done = await results('mv')
  // Compared before `/bin/mv` runs, so that the list holds only the requests of the first run.
  expect(asked).toEqual(cases.flatMap(([, replaced], at) => (replaced ? path.join(folder, 'mv', String(at), replaced) : [])))
  expect(done).toEqual(await results('/bin/mv'))

  // If one file can't be replaced, the others are moved all the same: what they replace is in the trash.
  for (const name of ['p', 'kept', '-q', 'to/p', 'to/kept', 'to/-q']) disk.write(path.join(folder, name), name.padEnd(70_000))
  // `to/kept` ends in "kept", so the trash turns it down and that one move is given up with status
  // 1. After `--`, `-q` is a file name.
  expect(await run('exec 2>&1; mv -v p kept -- -q to; echo $?')).toMatchObject({
    output: expect.stringMatching(/^mv: 'kept' was not moved, since 'to\/kept' [^\n]*\n(?:renamed 'p'[^\n]*\n)?renamed '-q'[^\n]*\n1\n$/),
  })
  expect(allIn(path.join(folder, 'to'))).toEqual(['-q,-q', 'kept,to/kept', 'p,p'])
  expect(existsSync(path.join(folder, 'kept'))).toBe(true)

  // What would be replaced must not be gone if the move then fails.
  disk.write(path.join(folder, 'plan'), 'plan'.padEnd(70_000))
  expect(await run('bash -c "mv /etc/passwd plan"')).toMatchObject({ exitCode: 1 })
  expect(readFileSync(path.join(folder, 'plan'), 'utf8')).toMatch(/^plan/)
})
