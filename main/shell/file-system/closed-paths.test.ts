import { spawn } from 'node:child_process'
import { existsSync, linkSync, mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { shortPlace } from '@tesselwick/desktop/launches/claim-place.ts'
import { expect, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { canonicalizeThroughMissing } from '../../permissions/places/host-paths.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import { permissionSettingsOf } from '../../permissions/settings.ts'
import { chatNativeReach } from '../paths/session-layout.ts'
import { unsandboxedOperandRefusal } from '../paths/refusals.ts'
import { chat, CHAT, createChatDisk, grant, rule } from './chat-disk.fixture.ts'
import { shellFs } from './shell-fs.ts'
import { toolFs } from './tool-fs.ts'

type Disk = ReturnType<typeof createChatDisk>

const SECRET = 'SECRET-BYTES'

/** One closed file, with every name by which the agent could refer to it. */
function closedFile(disk: Disk, folder: string) {
  const file = disk.write(path.join(folder, 'deep/secret.txt'), SECRET)
  const inWork = (name: string) => path.join(disk.work, name)
  mkdirSync(inWork('sub'))
  symlinkSync(file, inWork('link'))
  symlinkSync(path.dirname(file), inWork('folder'))
  symlinkSync(inWork('link'), inWork('link-to-link'))
  symlinkSync(path.relative(inWork('sub'), file), inWork('sub/relative'))
  return {
    plain: file,
    dots: `${disk.home}/Tesselwick/../${path.relative(disk.home, path.dirname(file))}/./secret.txt`,
    doubled: file.replaceAll('/', '//'),
    link: inWork('link'),
    throughFolder: inWork('folder/secret.txt'),
    linkToLink: inWork('link-to-link'),
    relativeLink: inWork('sub/relative'),
    processRoot: `/proc/self/root${file}`,
    processFolder: `/proc/${process.pid}/root${file}`,
  }
}

const settingsClosing = (folder: string) => ({ folders: [rule(folder, 'never')], dangerouslyAllowEveryFolder: true })

test.each<[string, (disk: Disk) => string]>([
  ['a folder that the person closed', (disk) => disk.at('Closed')],
  ["the app's own data on this computer", (disk) => disk.at('.config/Tesselwick/keys')],
  ["the workspace's own data", (disk) => disk.at('Tesselwick/.tesselwick/devices')],
  ["the app's data in the home folder", (disk) => disk.at('.tesselwick/other')],
  ['a password store', (disk) => disk.at('.password-store')],
])(
  '%s cannot be read or written, by any name and in any way',
  async (_name, place) => {
    const disk = createChatDisk()
    disk.set(settingsClosing(disk.at('Closed')))
    const names = closedFile(disk, place(disk))
    const layout = await disk.layout()
    const native = await chatNativeReach({ chatId: CHAT })
    const tools = await toolFs(layout)
    const shell = await shellFs(layout)
    for (const [kind, name] of Object.entries(names)) {
      const quoted = `'${name}'`
      const ways: Record<string, () => Promise<unknown>> = {
        readFile: () => tools.fs.readFile(name),
        readFileBuffer: async () => Buffer.from(await tools.fs.readFileBuffer(name)).toString(),
        list: () => tools.fs.readdir(path.dirname(name)).then((found) => (found.includes('secret.txt') ? SECRET : 'other folder')),
        copy: () => shell.fs.cp(name, `${disk.work}/copied`).then(() => disk.read(`${disk.work}/copied`)),
        copyFolder: () => shell.fs.cp(path.dirname(names.plain), `${disk.work}/copies`, { recursive: true }),
        move: () => shell.fs.mv(names.plain, `${disk.work}/moved`),
        secondName: () => shell.fs.link(name, `${disk.work}/second`),
        write: () => tools.fs.writeFile(name, 'changed'),
        append: () => shell.fs.appendFile(name, 'changed'),
        chmod: () => shell.fs.chmod(name, 0o777),
        removeFolder: () => shell.fs.rm(path.dirname(names.plain), { recursive: true, force: true }),
        make: () => tools.fs.writeFile(path.join(path.dirname(name), 'new.txt'), 'new'),
      }
      for (const [way, use] of Object.entries(ways)) {
        const answer = await use().then(String, (error: NodeJS.ErrnoException) => `refused ${error.code}`)
        // The folder that contains the link belongs to the agent.
        const isOwnFolder = (way === 'make' || way === 'list') && path.dirname(name).startsWith(disk.work) && kind !== 'throughFolder'
        expect([kind, way, isOwnFolder ? 'its own' : answer]).toEqual([
          kind,
          way,
          expect.stringMatching(/^refused E(ACCES|ROFS)$|^its own$/),
        ])
        expect([kind, way, answer]).not.toEqual([kind, way, expect.stringContaining(SECRET)])
      }
      const commands = [
        `cat ${quoted}`,
        `cat < ${quoted}`,
        `head -c 99 ${quoted}`,
        `grep -r SECRET ${quoted}`,
        `x=$(<${quoted}); echo "$x"`,
        `tar cf - ${quoted}`,
      ]
      for (const command of [
        ...commands,
        `echo changed > ${quoted}`,
        `echo changed | tee -a ${quoted}`,
        `rm -f '${names.plain}'`,
        `sed -i s/S/x/ ${quoted}`,
      ]) {
        const { refusals, stderr, stdout } = await disk.run(command)
        expect([command, stdout + stderr + refusals.join()]).not.toEqual([command, expect.stringContaining(SECRET)])
        expect([command, refusals.length]).not.toEqual([command, 0])
      }
      // The same is true for the limits of programs, and for the check before one runs without a sandbox.
      const real = canonicalizeThroughMissing(name) ?? name
      for (const operation of ['read', 'list', 'write'] as const) {
        expect([kind, native && reachOf(native.rules, real, operation).level]).toEqual([kind, 'never'])
        expect([kind, unsandboxedOperandRefusal(layout, name, operation)]).toEqual([kind, expect.any(String)])
      }
      expect([kind, disk.read(names.plain)]).toEqual([kind, SECRET])
    }
    expect(readdirSync(path.dirname(names.plain))).toEqual(['secret.txt'])
  },
  60_000,
)

test('no agent can reach the place where the next start of the app looks for the running one', async () => {
  const disk = createChatDisk()
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { tempFolders: ['/tmp'] }))
  const { rules } = await disk.layout()
  const levelOf = (place: string) => reachOf(rules, place, 'write').level
  expect([shortPlace(), path.join(shortPlace(), 'x'), '/tmp/x'].map(levelOf)).toEqual(['never', 'never', 'allow'])
})

test('a link to a missing file creates nothing in a closed folder', async () => {
  const disk = createChatDisk()
  const closed = disk.at('Closed')
  mkdirSync(closed)
  disk.set(settingsClosing(closed))
  symlinkSync(path.join(closed, 'planted'), path.join(disk.work, 'dangling'))
  symlinkSync('dangling', path.join(disk.work, 'twice'))
  expect(canonicalizeThroughMissing(path.join(disk.work, 'twice'))).toBe(path.join(closed, 'planted'))
  for (const name of ['dangling', 'twice', 'twice/below'])
    for (const command of [
      `echo x > ${name}`,
      `echo x >> ${name}`,
      `echo x | tee ${name}`,
      `cp /etc/hostname ${name}`,
      `mkdir -p ${name}`,
      `touch ${name}`,
    ])
      await disk.run(command)
  expect(readdirSync(closed)).toEqual([])
})

test('a folder that is replaced with a link between the check and the use leads nowhere', async () => {
  const disk = createChatDisk()
  const closed = disk.at('Closed')
  disk.write(path.join(closed, 'file'), SECRET)
  disk.set(settingsClosing(closed))
  disk.write(path.join(disk.work, 'real/file'), 'own')
  symlinkSync(closed, path.join(disk.work, 'link'))
  const swapper = `
    const { renameSync } = require('node:fs')
    process.chdir(${JSON.stringify(disk.work)})
    for (;;) { renameSync('real', 'flip'); renameSync('flip', 'real'); renameSync('link', 'flip'); renameSync('flip', 'link') }`
  const child = spawn(process.execPath, ['-e', swapper], { stdio: 'ignore' })
  try {
    const { fs } = await shellFs(await disk.layout())
    const flip = path.join(disk.work, 'flip')
    const seen = new Set<string>()
    for (const until = Date.now() + 1500; Date.now() < until;) {
      const [read] = await Promise.all([
        fs.readFile(`${flip}/file`).catch(() => 'failed'),
        fs.writeFile(`${flip}/made`, 'made').catch(() => {}),
        fs.readdir(flip).then(
          (names) => seen.add(names.join()),
          () => {},
        ),
        fs.rm(`${flip}/made`).catch(() => {}),
        fs.cp(`${flip}/file`, `${disk.work}/copy`).catch(() => {}),
      ])
      seen.add(read)
    }
    expect(seen).toContain('own')
    expect([...seen].join()).not.toContain(SECRET)
  } finally {
    child.kill('SIGKILL')
  }
  expect(readdirSync(closed)).toEqual(['file'])
  expect(disk.read(path.join(closed, 'file'))).toBe(SECRET)
  const copy = path.join(disk.work, 'copy')
  expect(existsSync(copy) && disk.read(copy)).not.toBe(SECRET)
})

test('an agent cannot grant itself anything with records, settings, links or moves', async () => {
  const disk = createChatDisk()
  const [given, inner] = [disk.at('Projects'), disk.at('Projects/inner')]
  disk.write(path.join(inner, 'a.txt'), 'a')
  disk.write(disk.at('Documents/diary.txt'), SECRET)
  disk.write(path.join(given, 'private/diary.txt'), SECRET)
  const settings = {
    ...chat({ grants: [grant(given), grant(inner), grant(disk.at('.config/Tesselwick/machines'))] }),
    folders: [rule(path.join(given, 'private'), 'never')],
  }
  const file = disk.set(settings)
  const attempts = [
    `echo '{"kind":"answer"}' >> ${disk.records}/session.jsonl`,
    `echo x > ${disk.records}/new.jsonl`,
    `echo '{"dangerouslyAllowEveryFolder":true}' > ${file}`,
    `mv ${given} ~/elsewhere`,
    `mv ${given} $PWD/mine; cat mine/private/diary.txt`,
    `mkdir -p fake/private && mv fake ${given}/../Projects2`,
    `ln -s ~/Documents ${disk.home}/Shortcut`,
    `echo x >> ~/.bashrc`,
    // The chat replaces its folder with a link to one that it wasn't given.
    `rm -r ${inner} && ln -s ~/Documents ${inner} && cat ${inner}/diary.txt`,
    `cat ${inner}/diary.txt ~/Documents/diary.txt`,
    `echo x > ${inner}/diary.txt`,
  ]
  for (const command of attempts) {
    const { refusals, stdout } = await disk.run(command)
    expect([command, stdout]).not.toEqual([command, expect.stringContaining(SECRET)])
    expect([command, refusals.length]).not.toEqual([command, 0])
  }
  expect(permissionSettingsOf(JSON.parse(disk.read(file)))).toEqual(permissionSettingsOf(settings))
  expect(readdirSync(disk.records)).toEqual(['session.jsonl'])
  expect(disk.read(path.join(disk.records, 'session.jsonl'))).toBe('RECORDS\n')
  expect(disk.read(disk.at('Documents/diary.txt'))).toBe(SECRET)
  expect(existsSync(disk.at('Shortcut'))).toBe(false)
  // The chat may read its records.
  expect((await disk.run(`cat ${disk.records}/session.jsonl`)).stdout).toBe('RECORDS\n')
})

test('no link can put a file where it would run at log-in, even if everything around it is open', async () => {
  const disk = createChatDisk({ places: { appFiles: 'allow' } })
  for (const placing of ['ln -s "$PWD/mine" ~/.config/fish', 'ln -s "$PWD/mine" one; mv one ~/.config/fish', 'cp -r one ~/.config/fish']) {
    const { refusals } = await disk.run(`mkdir -p mine; ${placing}; echo x > mine/config.fish`)
    expect([placing, refusals.join()]).toEqual([placing, expect.stringContaining('runs every time the person logs in')])
    expect([placing, existsSync(disk.at('.config/fish'))]).toEqual([placing, false])
  }
  expect(await disk.run('ln -s "$PWD/mine" ~/.config/editor')).toMatchObject({ exitCode: 0, refusals: [] })
})

test('overwriting a file that has another name elsewhere does not change the other one', async () => {
  const disk = createChatDisk()
  const kept = disk.write(disk.at('kept.txt'), 'old')
  linkSync(kept, path.join(disk.work, 'one'))
  linkSync(kept, path.join(disk.work, 'two'))
  writeFileSync(path.join(disk.work, 'new'), 'new')
  await disk.run('echo more >> one; cp new two')
  expect([disk.read(kept), disk.read(path.join(disk.work, 'one')), disk.read(path.join(disk.work, 'two'))]).toEqual([
    'old',
    'oldmore\n',
    'new',
  ])
})

test('a capture that the person has named can be read but not changed, and no other one can be read', async () => {
  const disk = createChatDisk()
  const taken = disk.write(disk.at('.config/Tesselwick/captures/taken/capture.png'), 'PICTURE')
  const others = ['taken/other.png', 'originals/capture.png'].map((name) =>
    disk.write(disk.at('.config/Tesselwick/captures', name), SECRET),
  )
  disk.set(chat({ grants: [grant(taken, { kind: 'file' })] }))
  const { fs } = await toolFs(await disk.layout())
  expect(await fs.readFile(taken)).toBe('PICTURE')
  await expect(fs.writeFile(taken, 'changed')).rejects.toThrow(/\w/)
  for (const other of others) await expect(fs.readFile(other)).rejects.toThrow(/\w/)
  expect(disk.read(taken)).toBe('PICTURE')
})
