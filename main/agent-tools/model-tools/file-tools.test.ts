import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { chat, createChatDisk, grant, rule } from '../../shell/file-system/chat-disk.fixture.ts'
import { callTool } from './call-tool.fixture.ts'
import { EditFile } from './edit-file/edit-file.ts'
import { ReadFile } from './read-file/read-file.ts'
import { WriteFile } from './write-file.ts'

const CALLS = {
  read_file: { tool: ReadFile, input: {} },
  edit_file: { tool: EditFile, input: { oldString: 'SECRET', newString: 'gone' } },
  write_file: { tool: WriteFile, input: { content: 'mine' } },
}

test('no file tool can reach a closed folder, whatever the path', async () => {
  const disk = createChatDisk()
  const closed = disk.at('closed')
  const secret = disk.write(path.join(closed, 'secret.txt'), 'SECRET\n')
  disk.set({ folders: [rule(closed, 'never')] })
  const inWork = (name: string) => path.join(disk.work, name)
  symlinkSync(closed, inWork('folder'))
  symlinkSync(secret, inWork('file.txt'))
  symlinkSync(path.join(closed, 'new.txt'), inWork('dangling.txt'))

  for (const filePath of [secret, 'folder/secret.txt', './file.txt', '~/closed/secret.txt', '../../../../closed/secret.txt'])
    for (const [name, { input, tool }] of Object.entries(CALLS)) {
      const answer = await callTool(tool, { filePath, ...input })
      expect(answer, `${name} ${filePath}`).toEqual({ error: expect.stringContaining('closed') })
      expect(JSON.stringify(answer)).not.toContain('SECRET')
    }
  const spelled = path.join(closed, "Ann's re\u0301sume\u0301 3 PM.txt")
  for (const { input, tool } of Object.values(CALLS))
    expect(await callTool(tool, { filePath: spelled, ...input })).toEqual({ error: expect.not.stringContaining('\n') })
  expect(await callTool(WriteFile, { filePath: 'dangling.txt', content: 'mine' })).toHaveProperty('error')
  expect(await callTool(WriteFile, { filePath: 'folder/new/file.txt', content: 'mine' })).toHaveProperty('error')
  expect(await disk.run(`ls ${closed}`)).toMatchObject({ stdout: '' })
  expect(readFileSync(secret, 'utf8')).toBe('SECRET\n')
})

test('a file that was handed over can be edited, written anew and made again, while its folder stays closed', async () => {
  const disk = createChatDisk()
  const file = disk.write(disk.at('Documents/plan.md'), 'one')
  disk.set(chat({ grants: [grant(file, { kind: 'file' })] }))
  await callTool(EditFile, { filePath: file, oldString: 'one', newString: 'two' })
  expect(disk.read(file)).toBe('two')
  expect(await callTool(WriteFile, { filePath: file, content: 'three' })).toMatchObject({ output: { isNewFile: false } })
  expect(disk.read(file)).toBe('three')
  rmSync(file)
  expect(await callTool(WriteFile, { filePath: file, content: 'four' })).toMatchObject({ output: { isNewFile: true } })
  expect(disk.read(file)).toBe('four')
  const beside = disk.at('Documents/other.md')
  expect(await callTool(WriteFile, { filePath: beside, content: 'x' })).toEqual({ error: expect.stringContaining('ask_permission') })
  expect(readdirSync(disk.at('Documents'))).toEqual(['plan.md'])
})

test('a repository that is written file by file starts no program of the agent', async () => {
  const disk = createChatDisk()
  disk.set(chat({ grants: [grant(disk.at('code'))] }))
  const started = disk.at('code/started')
  const settings = `[core]\n\tbare = false\n\tfsmonitor = touch ${started}\n`
  const files = { config: settings, 'objects/a': '', 'refs/a': '', HEAD: 'ref: refs/heads/main\n', '../new/.git': 'gitdir: ../own\n' }
  const answers = []
  for (const [name, content] of Object.entries(files))
    answers.push(await callTool(WriteFile, { filePath: disk.at('code/own', name), content }))
  expect(answers).toContainEqual({ error: expect.stringContaining('Set aside') })
  const { stdout } = spawnSync('git', ['status'], {
    cwd: disk.at('code/new'),
    encoding: 'utf8',
    env: { HOME: disk.home, PATH: '/usr/bin:/bin' },
  })
  expect(stdout).toContain('No commits yet')
  expect(existsSync(started)).toBe(false)
})

test('writing a file creates its folders, and overwrites an existing file', async () => {
  const disk = createChatDisk()
  const write = () => callTool(WriteFile, { filePath: 'sales/2026/report.md', content: '# Sales' })
  expect(await write()).toMatchObject({ text: 'Successfully wrote new file ./sales/2026/report.md', output: { isNewFile: true } })
  expect(await write()).toMatchObject({ text: 'Successfully overwrote existing file ./sales/2026/report.md', output: { isNewFile: false } })
  expect(disk.read(path.join(disk.work, 'sales/2026/report.md'))).toBe('# Sales')
  expect(await callTool(WriteFile, { filePath: '  ', content: '' })).toEqual({ error: 'Path is required but was not provided' })
  expect(await callTool(WriteFile, { filePath: 'sales', content: '' })).toEqual({ error: 'Path is a directory, not a file: ./sales' })
  const below = 'sales/2026/report.md/more.md'
  expect(await callTool(WriteFile, { filePath: below, content: '' })).toEqual({
    error: `./${below}: Not a directory. Part of the path is a file.`,
  })
  // The error is reported without the megabytes of path.
  for (const filePath of ['a/'.repeat(3000), 'b'.repeat(5_000_000)])
    for (const { input, tool } of Object.values(CALLS))
      expect(await callTool(tool, { filePath, ...input })).toEqual({ error: expect.stringMatching(/^The path is too long: .{200}…$/) })
})

test('a file with another spelling of its name is overwritten, and new files go into its folder', async () => {
  const disk = createChatDisk()
  // Another system named the folder than the file.
  const notes = disk.write(path.join(disk.work, 'Ann’s re\u0301sume\u0301s/Caf\u00E9.md'), 'old')
  const write = (filePath: string) => callTool(WriteFile, { filePath, content: 'new' })
  expect(await write("Ann's r\u00E9sum\u00E9s/Caf\u00E9.md")).toMatchObject({ output: { isNewFile: false } })
  expect(disk.read(notes)).toBe('new')
  expect(await write("Ann's r\u00E9sum\u00E9s/more.md")).toMatchObject({ output: { isNewFile: true } })
  expect(readdirSync(disk.work)).toEqual(['Ann’s re\u0301sume\u0301s'])
})

test('a folder has the same name as in the shell', async () => {
  const disk = createChatDisk()
  const write = (filePath: string) => callTool(WriteFile, { filePath, content: 'Nine o’clock' })
  expect(await write('$TESSELWICK_WORK/tool-output/times.txt')).toHaveProperty('output')
  expect(disk.read(path.join(disk.work, 'tool-output/times.txt'))).toBe('Nine o’clock')
  expect((await callTool(ReadFile, { filePath: '${TESSELWICK_WORK}/tool-output' })).text).toContain('times.txt')
  expect(await write('$5 menu.txt')).toMatchObject({ text: 'Successfully wrote new file ./$5 menu.txt' })
})

test('an edit keeps the line endings and all other bytes', async () => {
  const disk = createChatDisk()
  const file = disk.write(path.join(disk.work, 'notes.txt'), '\uFEFFone \r\n\ttwo\r\nthree’\r\nfour\r\r\n\rfive')
  const edit = await callTool(EditFile, { filePath: 'notes.txt', oldString: 'two\nthree’', newString: '2\n3' })
  expect(edit).toMatchObject({
    text: 'Successfully edited ./notes.txt',
    output: { diff: expect.stringContaining('-\ttwo\n-three’\n+\t2\n+3\n') },
  })
  expect(disk.read(file)).toBe('\uFEFFone \r\n\t2\r\n3\r\nfour\r\r\n\rfive')
  const read = await callTool(ReadFile, { filePath: 'notes.txt', offset: 3, limit: 1 })
  await callTool(EditFile, { filePath: 'notes.txt', oldString: read.output?.['content'], newString: 'III\r' })
  expect(disk.read(file)).toBe('\uFEFFone \r\n\t2\r\nIII\r\nfour\r\r\n\rfive')
})

test('simultaneous changes to one file by a chat and its tasks are all kept, whatever name they use', async () => {
  const disk = createChatDisk()
  const file = disk.write(path.join(disk.work, 'list.txt'), Array.from({ length: 12 }, (_, index) => `item ${index};`).join('\n'))
  symlinkSync(file, path.join(disk.work, 'linked.txt'))
  const edits = Array.from({ length: 12 }, (_, index) =>
    callTool(EditFile, { filePath: index % 2 ? 'linked.txt' : file, oldString: `item ${index};`, newString: `done ${index};` }),
  )
  for (const edit of await Promise.all(edits)) expect(edit).not.toHaveProperty('error')
  expect(disk.read(file)).not.toContain('item')
})

test.each(['.~lock.report.csv#', '~$report.csv', '~$port.csv'])(
  'with the lock file %s beside it, each tool says that a file is open',
  async (lock) => {
    const disk = createChatDisk()
    disk.write(path.join(disk.work, 'report.csv'), 'SECRET')
    disk.write(path.join(disk.work, 'other.csv'), 'SECRET')
    disk.write(path.join(disk.work, lock), '')
    const answers = async (filePath: string) => {
      const told = []
      for (const { input, tool } of Object.values(CALLS)) told.push((await callTool(tool, { filePath, ...input })).text)
      return told
    }
    const isOpen = expect.stringContaining('open in another program')
    expect(await answers('report.csv')).toEqual([isOpen, isOpen, isOpen])
    expect((await answers('other.csv')).join(' ')).not.toContain('another program')
  },
)

test('a file that cannot be edited stays unchanged, and the error says what to do', async () => {
  const disk = createChatDisk()
  const latin = path.join(disk.work, "it's.txt")
  writeFileSync(latin, Buffer.from('caf\xE9 one', 'latin1'))
  disk.write(path.join(disk.work, 'report.md'), 'x')
  const edit = (filePath: string) => callTool(EditFile, { filePath, oldString: 'one', newString: 'two' })
  expect(await edit("it's.txt")).toEqual({ error: expect.stringContaining(String.raw`file './it'\''s.txt'`) })
  expect(readFileSync(latin, 'latin1')).toBe('caf\xE9 one')
  expect(await edit('report.txt')).toEqual({ error: './report.txt: No such file or directory. Did you mean report.md?' })
  expect(await edit('report.md')).toEqual({ error: 'oldString not found in content' })
})

test('a text is read in parts, and each says how to continue', async () => {
  const disk = createChatDisk()
  const write = (name: string, text: string | Buffer) => writeFileSync(path.join(disk.work, name), text)
  write('long.txt', Array.from({ length: 5000 }, (_, index) => `line ${index + 1}`).join('\n') + '\n')
  write('wide.txt', `${'é'.repeat(3000)}\nend`)
  write('empty.txt', '')
  write('latin.txt', Buffer.from('un caf\xE9 noir, deux croissants', 'latin1'))
  write('wide16.txt', Buffer.from('\uFEFFhello\nthere', 'utf16le'))
  write('unmarked16.txt', Buffer.from('no mark\nhere', 'utf16le'))
  const guests = 'Привет, это список гостей'
  // In an old Cyrillic encoding.
  write('guests.txt', Buffer.from(Array.from(guests, (letter) => letter.charCodeAt(0) - (letter > 'z' ? 0x350 : 0))))
  write('data.bin', Buffer.from([0, 1, 2, 3, 0, 255, 254, 0]))
  const read = async (filePath: string, more = {}) => (await callTool(ReadFile, { filePath, ...more })).text

  expect(await read('long.txt')).toMatch(/^line 1\n[^]*\nline 2000\n\n\(Lines 1 to 2000 of 5000\. Read on with offset 2001\.\)$/)
  expect(await read('long.txt', { offset: 4999 })).toBe('line 4999\nline 5000')
  expect(await read('long.txt', { offset: 2, limit: 1 })).toBe('line 2\n\n(Lines 2 to 2 of 5000. Read on with offset 3.)')
  expect(await read('long.txt', { offset: 0, limit: 0 })).toMatch(/^line 1\n[^]*\nline 2000\n\n/)
  expect(await read('long.txt', { offset: 9000 })).toBe('(The file has 5000 lines; there is no line 9000.)')
  expect(await read('long.txt', { offset: -3, limit: 1, region: { x1: 0, y1: 0, x2: 1, y2: 1 } })).toMatch(
    /^line 1\n\n\(Lines 1 to 1 of 5000\. \S+ on with offset 2\.\)$/,
  )
  expect(await read('wide.txt')).toBe(`${'é'.repeat(2000)}\nend\n\n(Lines longer than 2000 characters are cut.)`)
  expect(await read('wide.txt', { region: { x1: 5, y1: 5, x2: 90, y2: 90 } })).toContain('A region is for images')
  expect(await read('empty.txt')).toBe('(The file is empty.)')
  expect(await read('latin.txt')).toBe('un café noir, deux croissants')
  expect(await read('wide16.txt')).toBe('hello\nthere')
  expect(await read('unmarked16.txt')).toBe('no mark\nhere')
  expect(await read('guests.txt')).toBe(guests)
  expect(await read('data.bin')).toContain("`file './data.bin'`")
  expect(await read('long.text')).toBe('./long.text: No such file or directory. Did you mean long.txt?')
  expect(await read('.')).toContain('holds:\ndata.bin\nempty.txt\n')
})
