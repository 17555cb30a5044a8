import { mkdirSync, readdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { unwrap, type Result } from '@tesselwick/shared/result.ts'
import { InMemoryFs } from 'just-bash'
import { expect, test } from 'vitest'
import { withinCall } from '../../base/turns/call-context.ts'
import { changesIn } from '../changes/journal.ts'
import { buildSkillMounts, classifyHostPath, resolveHostPath } from '../paths/layout.ts'
import { mountRoots } from '../paths/mount-roots.ts'
import { hostPathOf, shellPath } from '../paths/spelling.ts'
import { agentPathOfFileUrl, fileUrlOfHostPath } from '../paths/file-addresses.ts'
import { folderVariables } from '../paths/folder-variables.ts'
import { chat, createChatDisk, grant } from './chat-disk.fixture.ts'
import { ReadOnlyBaseFs } from './read-only-base-fs.ts'
import { shellFs } from './shell-fs.ts'
import { toolFs } from './tool-fs.ts'
import { createWalkBudget } from './shell-fs.ts'

const messageOf = (result: Result<unknown>) => (result.ok ? 'fine' : result.error.message)

test('a file tool and the shell read the same files and get the same errors', async () => {
  const disk = createChatDisk()
  disk.write(disk.at('Documents/a.md'), 'a')
  disk.write(disk.at('notes.md'), 'notes')
  const tools = await toolFs(await disk.layout())
  const [closed, notes] = [unwrap(tools.resolve(' ~/Documents/a.md ')), unwrap(tools.resolve('~/notes.md'))]
  expect([await tools.fs.readFile(notes), (await disk.run('cat ~/notes.md')).stdout]).toEqual(['notes', 'notes'])
  const refused = await tools.fs.readFile(closed).catch((error: unknown) => tools.failure(error, closed))
  const { refusals } = await disk.run('cat ~/Documents/a.md')
  expect(refusals).toEqual([messageOf(refused as Result<never>)])
  expect(refusals[0]).toContain(`Ask for "${disk.at('Documents')}" with ask_permission`)
})

test('a chat can only read those captures of the app’s windows that it was given, and change none', async () => {
  const disk = createChatDisk()
  const [handed, other] = ['one', 'two'].map((name) => disk.write(disk.at('.config/Tesselwick/captures/taken', `${name}.png`), name))
  disk.set(chat({ grants: [grant(handed!, { kind: 'file', source: 'attached' })] }))
  await disk.run(`echo x > ${handed}`)
  const told = await Promise.all([`cat ${handed}`, `cat ${other}`, `ls ${path.dirname(handed!)}`].map((command) => disk.run(command)))
  expect([...told.map(({ stdout }) => stdout), disk.read(handed!)]).toEqual(['one', '', '', 'one'])
})

test('what the shell’s own commands change is noted with what was there before', async () => {
  const disk = createChatDisk()
  const { fs } = await shellFs(await disk.layout())
  const at = (name: string) => shellPath(path.join(disk.work, name))
  for (const name of ['a', 'b', 'c', 'd', 'old/e']) disk.write(path.join(disk.work, name), name)
  await withinCall({ changes: { journal: 'ses_1-a', call: 'prt_1' } }, async () => {
    await fs.writeFile(at('a'), 'new')
    await fs.mkdir(at('old'), { recursive: true })
    await fs.mkdir(at('new/deep'), { recursive: true })
    await fs.mv(at('b'), at('c'))
    await fs.cp(at('c'), at('d'))
    await fs.rm(at('old'), { recursive: true })
    await fs.readFile(at('a'))
    await fs.writeFile('/etc/passwd', 'new').catch(() => {})
  })
  const noted = (await changesIn('ses_1-a')).changes.flatMap((change) => {
    const [what, place] = Object.entries(change)[0] as [string, string]
    const copy = 'original' in change && change.original.copy
    return what === 'left' ? [] : [`${what} ${path.relative(disk.work, place)}${copy ? ` (${disk.read(copy)})` : ''}`]
  })
  expect(noted).toEqual([
    'changed a (a)',
    'made new',
    'made new/deep',
    'removed c (c)',
    'moved b',
    'changed d (d)',
    'removed old/e (old/e)',
    'removed old',
  ])
})

test('what the file tools say of paths', async () => {
  const disk = createChatDisk()
  for (const name of ['report.md', 'report.txt', 'report-v2.md', 'notes.txt']) disk.write(path.join(disk.work, name), '')
  disk.write(path.join(disk.work, 'Café 2.md'.normalize('NFD')), '')
  mkdirSync(path.join(disk.work, 'drafts'))
  const { existing, failure, fs, inWorkFolder, list, resolve, shown, similar } = await toolFs(await disk.layout())
  const at = (name: string) => unwrap(resolve(name))
  expect(messageOf(resolve('  '))).toBe('Path is required but was not provided')
  expect([shown(at('a/../report.md')), shown(at('~/x')), inWorkFolder(at('..'))]).toEqual(['./report.md', disk.at('x'), false])
  expect(await similar(at('Report.MD'))).toEqual(['report.md', 'report.txt'])
  expect(await list(at('.'), 2)).toEqual({ entries: [expect.stringContaining('Caf'), 'drafts/'], truncated: true })
  expect(await existing(at('Café 2.md'))).toBe(at('Café 2.md').normalize('NFD'))
  const failing = async (name: string, run: (name: string) => Promise<unknown>) =>
    messageOf((await run(at(name)).catch((error: unknown) => failure(error, at(name)))) as Result<never>)
  expect([
    await failing('missing', (name) => fs.readFile(name)),
    await failing('drafts', (name) => fs.readFile(name)),
    await failing('report.md/x', (name) => fs.readFile(name)),
  ]).toEqual([
    './missing: No such file or directory.',
    'Path is a directory, not a file: ./drafts',
    './report.md/x: Not a directory. Part of the path is a file.',
  ])
})

test('the shell handles files like a shell', async () => {
  const disk = createChatDisk()
  const { stderr, stdout } = await disk.run(
    [
      'mkdir -p a/b && echo one > a/b/f && echo two >> a/b/f && cp -r a c && mv c/b/f c/g && ln -s g c/l && cat c/l a/b/f',
      'chmod 600 c/g; touch -d 2020-01-02 c/g; find . -type f | sort; rm -r a; ls; echo x > /dev/null',
      'f=$(mktemp -p .) && test -f "$f" && rm "$f"; cat c | head -1; rm -rf missing; readlink c/l',
    ].join('\n'),
  )
  expect([stdout.split('\n').filter(Boolean), stderr]).toEqual([
    ['one', 'two', 'one', 'two', './a/b/f', './c/g', 'c', 'g'],
    expect.stringMatching(/^cat: c: .*\n$/),
  ])
})

const inMemory = () => Object.assign(new InMemoryFs(), { replaceFile: async () => false })

test('searching a huge folder ends with advice', async () => {
  const memory = inMemory()
  for (let file = 0; file < 2500; file++) memory.writeFileSync(`/tree/${file}`, '')
  const budget = createWalkBudget(5000)
  const fs = budget.wrap(memory, '/tree', (folder) => folder === '/exempt')
  await fs.readdir('/tree')
  await fs.readdir('/tree')
  await memory.mkdir('/tree/one')
  await expect(fs.readdir('/tree')).rejects.toThrow('stopped walking /tree after 5,000 entries')
  budget.reset()
  expect(await fs.readdir('/tree')).toHaveLength(2501)
})

test('the base below the mounts is never written, and refused files are distinguished from missing ones', async () => {
  const written: string[] = []
  const base = new ReadOnlyBaseFs({
    disk: inMemory(),
    onMissing: (name) => (name === '/closed' ? 'refused' : undefined),
    onWrite: (name) => written.push(name),
  })
  await expect(base.readFile('/closed')).rejects.toMatchObject({ code: 'EACCES', message: "EACCES: permission denied, open '/closed'" })
  await expect(base.readFile('/missing')).rejects.toThrow('ENOENT')
  for (const write of [base.writeFile('/a'), base.mv('/x', '/b'), base.symlink('/x', '/c')])
    await expect(write).rejects.toMatchObject({ code: 'EROFS' })
  expect(written).toEqual(['/a', '/b', '/c'])
})

test('a folder that was granted through a link can be reached by its name, and is in one mount', async () => {
  const disk = createChatDisk()
  const [outside, linked] = [path.join(disk.root, 'disk/Photos'), disk.at('Photos')]
  mkdirSync(outside, { recursive: true })
  symlinkSync(outside, linked)
  disk.set(chat({ grants: [grant(linked)] }))
  const layout = await disk.layout()
  const { links, roots } = await mountRoots(layout)
  expect(links).toEqual([{ from: linked, to: outside }])
  expect(roots.map(({ hostRoot }) => hostRoot)).toEqual(expect.arrayContaining([disk.home, outside]))
  const { fs } = await shellFs(layout)
  await fs.writeFile(`${linked}/new`, 'new')
  expect(readdirSync(outside)).toEqual(['new'])
  expect(classifyHostPath(layout, `${linked}/new`)).toMatchObject({ shellPath: `${linked}/new`, escapes: false })
  expect(resolveHostPath(layout, `${disk.work}/a/../b`)).toEqual({ hostPath: `${disk.work}/b`, mount: layout.chat })
  expect(agentPathOfFileUrl(layout, fileUrlOfHostPath(`${disk.work}/a #1.md`))).toBe(`${disk.work}/a #1.md`)
  expect(folderVariables(layout)).toMatchObject({ TESSELWICK_WORK: disk.work, TESSELWICK_FILES: disk.at('Tesselwick/Files') })
  expect(buildSkillMounts()).toHaveLength(3)
})

test.each([
  ['/c/Users/sam', 'C:\\Users\\sam'],
  ['/d', 'D:\\'],
  ['/tmp/x.txt', 'T:\\Temp\\x.txt'],
  ['//server/share/a', '\\\\server\\share\\a'],
])('on Windows, the shell calls %s what the system calls %s', (spelled, hostPath) => {
  expect(hostPathOf(spelled, 'win32', 'T:\\Temp')).toBe(hostPath)
  const back = shellPath(hostPath, 'win32').replace(/\/$/, '')
  expect([spelled, '/t/Temp/x.txt']).toContain(back)
})
