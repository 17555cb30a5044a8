import { mkdirSync, readdirSync, readFileSync, renameSync, statSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { ensureChat } from '@tesselwick/workspace/lib/chats/making.ts'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { BashTool } from '../../agent-tools/bash-call/bash-tool.ts'
import { callTool } from '../../agent-tools/model-tools/call-tool.fixture.ts'
import { moving } from '../../base/files/moves.ts'
import { announcePersonsFile } from '../../base/files/persons-files.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { withFolderLevel } from '../../permissions/folder-level.ts'
import { addGrant } from '../../permissions/grants/chat-grants.ts'
import { updateChatPermissions, updatePermissionSettings } from '../../permissions/settings.ts'
import { fileVersionsOfTurns } from '../of-turns.ts'
import { VERSIONS_FOLDER } from '../trim-versions.ts'
import { openPrograms, type Programs } from './programs.fixture.ts'
import { undoableReplies, undoReplyFiles } from './undo-replies.ts'

// The turns of an agent that uses the real shell, in one of the person's folders and in its own.

let programs: Programs
beforeEach(async () => {
  programs = await openPrograms()
})
afterEach(() => programs.close())

const at = (name: string) => programs.at(name)
const put = (files: Record<string, string>) => programs.put(files)
const all = () => programs.texts()

test.each([
  ['the shell', (from: string, to: string) => `mv ${from} ${to}`],
  ['a program', (from: string, to: string) => `python3 -c "import os; os.rename('${from}', '${to}')"`],
])('undoing a reply restores what %s moved, renamed and created, without duplicates', async (_, move) => {
  const before = { 'plan.txt': 'plan', 'songs/a.txt': 'a', 'songs/b.txt': 'b', 'songs/old/c.txt': 'c' }
  put(before)
  const was = all()
  const reply = await programs.turn(
    move('songs', 'lieder'),
    `${move('lieder/a.txt', 'lieder/first.txt')} && echo new > lieder/first.txt`,
    `mkdir -p sorted/deep && ${move('plan.txt', 'sorted/deep/plan.txt')} && echo more > sorted/list.txt`,
  )
  expect(all()).toMatchObject({ 'lieder/first.txt': 'new\n', 'sorted/deep/plan.txt': 'plan' })
  expect((await reply.offer())?.stay).toEqual([])
  expect((await reply.undo()).refused).toEqual([])
  expect(all()).toEqual(was)
  expect(await reply.offer()).toMatchObject({ back: [], isUndone: true, stay: [] })
})

test('files get their names back, even if the turn gave these names to other files', async () => {
  put({
    'plan.txt': 'plan',
    '1.txt': 'one',
    '2.txt': 'two',
    'draft.txt': 'draft',
    'song.txt': 'song',
    'verse.txt': 'verse',
    'end.txt': 'end',
  })
  const was = all()
  const reply = await programs.turn(
    'mv plan.txt plan.old && echo new > plan.txt',
    'mv 2.txt 3.txt && mv 1.txt 2.txt',
    'mv draft.txt song.txt',
    'echo new > verse.txt && mv verse.txt end.txt',
  )
  expect(all()).toEqual({
    '2.txt': 'one',
    '3.txt': 'two',
    'end.txt': 'new\n',
    'plan.old': 'plan',
    'plan.txt': 'new\n',
    'song.txt': 'draft',
  })
  expect((await reply.undo()).refused).toEqual([])
  expect(all()).toEqual(was)
  expect(programs.trashed()).toEqual(['plan.txt'])
  expect(await reply.offer()).toMatchObject({ isUndone: true, stay: [] })
})

test.each([
  ['swapped two names', ['mv one.txt t && mv two.txt one.txt && mv t two.txt']],
  ['moved a folder and made another in its place', ['mv songs old', 'mkdir -p songs/new && echo new > songs/new/list.txt']],
  ['moved a folder and put another file in its place', ['mv songs old && mkdir songs && mv one.txt songs/one.txt']],
  ['moved a folder, and something from it elsewhere', ['mv songs/a.txt a.txt && mv songs old && mkdir songs && mv two.txt songs']],
])('undoing a reply restores everything if it %s', async (_, commands) => {
  put({ 'one.txt': 'one', 'two.txt': 'two', 'songs/a.txt': 'a', 'songs/b.txt': 'b', 'old/c.txt': 'c' })
  const was = all()
  const reply = await programs.turn(...commands)
  expect(all()).not.toEqual(was)
  expect((await reply.undo()).refused).toEqual([])
  expect(all()).toEqual(was)
  expect(await reply.offer()).toMatchObject({ isUndone: true, stay: [] })
})

/** Writes files of the same size until all of them have the same times, as if they had been unpacked together. */
function putTogether(files: Record<string, string>) {
  const times = () => new Set(Object.keys(files).map((name) => statSync(at(name)).ctimeMs))
  do put(files)
  while (times().size > 1)
}

test('a file that took another’s name is not mistaken for that one, even if both have the same size and time', async () => {
  putTogether({ 'new/a.txt': 'new a', 'old/a.txt': 'old a' })
  await programs.turn(`python3 -c "open('old/b.txt', 'w').write('b')"`)
  await programs.turn('mv old older && mv new old')
  const reply = await programs.turn(`python3 -c "open('old/a.txt', 'w').write('other')"`)
  await reply.undo()
  expect(all()).toMatchObject({ 'old/a.txt': 'new a', 'older/a.txt': 'old a' })
})

test('a file that a reply moved goes back with what the person has written in it since', async () => {
  put({ 'plan.txt': 'plan', 'list.txt': 'list' })
  const reply = await programs.turn('mkdir sorted && mv plan.txt list.txt sorted')
  await programs.turn('rm sorted/list.txt')
  // Editors save by replacing the file.
  put({ 'draft.txt': 'plan, by the person', 'sorted/list.txt': 'another list' })
  renameSync(at('draft.txt'), at('sorted/plan.txt'))
  expect((await reply.undo()).refused).toEqual([])
  expect(all()).toEqual({ 'list.txt': 'list', 'plan.txt': 'plan, by the person', sorted: null, 'sorted/list.txt': 'another list' })
})

test('what the person has renamed and moved since is undone at its new place', async () => {
  put({ 'songs/a.txt': 'a', 'songs/b.txt': 'b' })
  const take = (from: string, to: string) =>
    moving({ from: at(from), to: at(to), kind: 'moved', by: 'person' }, async () => renameSync(at(from), at(to)))
  const first = await programs.turn('cd songs; echo 1 > a.txt; echo 1 > new.txt; mv b.txt c.txt')
  await take('songs/a.txt', 'songs/first.txt')
  await take('songs', 'tunes')
  const second = await programs.turn('echo 2 > tunes/first.txt')
  await take('tunes/first.txt', 'first.txt')
  expect((await second.undo()).restored).toEqual(['first.txt'])
  expect(all()).toMatchObject({ 'first.txt': '1\n' })
  expect((await first.undo()).refused).toEqual([])
  expect(all()).toEqual({ 'first.txt': 'a', tunes: null, 'tunes/b.txt': 'b' })
})

test('in a text where the person has written since, only the agent’s part goes', async () => {
  put({ 'plan.txt': 'one\ntwo\n', 'moved.txt': 'one\ntwo\n', 'list.txt': 'one\n' })
  const write = (file: string) => `printf 'one\\nagent\\ntwo\\n' > ${file}`
  const reply = await programs.turn(`${write('plan.txt')}; ${write('moved.txt')}; mv moved.txt there.txt; echo agent > list.txt`)
  const text = 'one\nagent\ntwo\nmine\n'
  put({ 'plan.txt': text, 'there.txt': text, 'list.txt': 'agents and I\n' })
  const offer = await reply.offer()
  expect(offer?.back.map(({ file, to }) => [file, to]).toSorted()).toEqual([
    [at('plan.txt'), at('plan.txt')],
    [at('there.txt'), at('moved.txt')],
  ])
  expect(offer?.stay).toMatchObject([{ name: 'list.txt', reason: 'Changed since' }])
  expect(readFileSync(offer?.stay[0].opens ?? '', 'utf8')).toBe('one\n')
  expect((await reply.undo()).refused).toEqual([])
  expect(all()).toEqual({ 'moved.txt': 'one\ntwo\nmine\n', 'plan.txt': 'one\ntwo\nmine\n', 'list.txt': 'agents and I\n' })
  expect((await reply.offer())?.back).toEqual([])
})

test('what the person has written since the folder was closed to the chat never gets among its copies', async () => {
  put({ 'plan.txt': 'one\ntwo\n' })
  const reply = await programs.turn(`printf 'one\\nagent\\ntwo\\n' > plan.txt`)
  await updateChatPermissions(programs.turns.chatId, (held) => ({ ...held, grants: [] }))
  await updatePermissionSettings((settings) => withFolderLevel(settings, programs.folder, 'never'))
  put({ 'plan.txt': 'one\nagent\ntwo\nmy diary\n' })
  expect(await reply.offer()).toMatchObject({ back: [], stay: [{ reason: 'Changed since' }] })
  await reply.undo()
  const copies = readdirSync(path.join(workDir(programs.turns.chatId), VERSIONS_FOLDER), { recursive: true, withFileTypes: true })
  const kept = copies.flatMap((entry) => (entry.isFile() ? [readFileSync(path.join(entry.parentPath, entry.name), 'utf8')] : []))
  expect(kept.join()).not.toContain('my diary')
})

test('replies can be undone after the person has put a folder into a new one of the same name', async () => {
  put({ 'photos/a.txt': 'a' })
  await programs.turn('mv photos pictures')
  renameSync(at('pictures'), at('2023'))
  mkdirSync(at('pictures'))
  renameSync(at('2023'), at('pictures/2023'))
  const reply = await programs.turn('mv pictures/2023 old')
  expect((await reply.undo()).refused).toEqual([])
  expect(all()).toEqual({ pictures: null, 'pictures/2023': null, 'pictures/2023/a.txt': 'a' })
})

test('replies can be undone after the person has put back a folder that had taken the place of the one around it', async () => {
  put({ 'photos/2023/a.txt': 'a', 'photos/2023/b.txt': 'b' })
  const reply = await programs.turn('mv photos/2023 t && rmdir photos && mv t photos && echo 1 > photos/a.txt')
  renameSync(at('photos'), at('t'))
  mkdirSync(at('photos'))
  renameSync(at('t'), at('photos/2023'))
  expect((await reply.undo()).refused).toEqual([])
  expect(all()).toEqual({ photos: null, 'photos/2023': null, 'photos/2023/a.txt': 'a', 'photos/2023/b.txt': 'b' })
})

test('a file that a later reply removed again is not offered for the trash', async () => {
  const reply = await programs.turn('echo 1 > new.txt')
  await programs.turn('rm new.txt')
  expect(await reply.offer()).toMatchObject({ back: [], stay: [{ name: 'new.txt', reason: 'As before this reply' }] })
})

test('if the person writes to files between two steps of a turn, undoing it restores exactly their text', async () => {
  put({ 'plan.txt': 'old', 'gone.txt': 'old', 'new.txt': 'old' })
  const mine = () => put({ 'plan.txt': 'mine', 'gone.txt': 'mine', 'made.txt': 'mine', 'new.txt': 'mine' })
  const reply = await programs.turn(
    'echo 1 > plan.txt; echo 1 > gone.txt; echo 1 > made.txt; rm new.txt',
    mine,
    'date > plan.txt; rm gone.txt made.txt new.txt',
  )
  expect((await reply.offer())?.stay).toEqual([])
  await reply.undo()
  expect(all()).toEqual({ 'gone.txt': 'mine', 'made.txt': 'mine', 'new.txt': 'mine', 'plan.txt': 'mine' })
  const stay = (await reply.offer())?.stay.map(({ name, opens = '' }) => [name, readFileSync(opens, 'utf8')])
  expect(stay).toEqual(['gone.txt', 'plan.txt'].map((name) => [name, 'old']))
})

test('undoing a reply keeps what the person saved in files that its command had replaced, written or moved, while that still ran', async () => {
  put({ 'draft.txt': 'draft', 'plan.txt': 'plan', 'list.txt': 'list', 'song.txt': 'song', 'songs/a.txt': 'a' })
  const saved = vi
    .waitFor(() => statSync(at('started')), 10_000)
    .then(() => {
      for (const name of ['plan.txt', 'list.txt', 'first.txt', 'lieder/a.txt']) {
        const was = statSync(at(name))
        put({ [name]: 'mine' })
        announcePersonsFile({ at: at(name), saved: { bytes: readFileSync(at(name)), was } })
      }
      put({ saved: '' })
    })
  const reply = await programs.turn(
    'mv draft.txt plan.txt; echo 1 > list.txt; mv song.txt first.txt; mv songs lieder; touch started; while [ ! -e saved ]; do sleep 0.02; done',
  )
  await saved
  expect((await reply.offer())?.stay.map(({ name, reason }) => `${name}: ${reason}`).toSorted()).toEqual(['list.txt: Changed since'])
  await reply.undo()
  // What they wrote in a moved file goes back with it.
  expect(all()).toMatchObject({ 'draft.txt': 'mine', 'list.txt': 'mine', 'plan.txt': 'plan', 'song.txt': 'mine', 'songs/a.txt': 'mine' })
})

test.each([
  ['the shell', 'mv songs lieder'],
  ['a program', `python3 -c "import os; os.rename('songs', 'lieder')"`],
])('undoing a reply keeps what another chat writes in a folder that %s has moved, while the command still runs', async (_, move) => {
  put({ 'songs/a.txt': 'a\n', 'songs/b.txt': 'b' })
  const sessionId = StoreId.newSessionId()
  const chat = { chatId: (await ensureChat({ firstWords: 'Another', sessionId })).id, sessionId }
  await addGrant(chat.chatId, { path: programs.folder, source: 'card' })
  await fileVersionsOfTurns.begins?.(chat)
  const written = vi
    .waitFor(() => statSync(at('started')), 10_000)
    .then(() =>
      callTool(BashTool, { command: `cd '${programs.folder}' && echo theirs >> lieder/a.txt; touch go-on`, explanation: 'Tries it' }, chat),
    )
  const reply = await programs.turn(`${move}; touch started; while [ ! -e go-on ]; do sleep 0.02; done`)
  await written
  await reply.undo()
  expect(all()).toMatchObject({ 'songs/a.txt': 'a\ntheirs\n', 'songs/b.txt': 'b' })
})

test.each([
  ['in a list', (file: string) => `\`\`\`files\n${file}\n\`\`\``],
  ['by a link', (file: string) => `[report](${file})`],
])('in the chat’s own folder, undoing only restores files that an earlier reply handed over %s', async (_, given) => {
  const { turns } = programs
  const file = path.join(workDir(turns.chatId), 'report.txt')
  const handOver = (words: string, by = `python3 -c "open('${file}', 'w').write('${words}')"`) => {
    turns.provider.answer({ parts: [{ tool: 'run', input: { name: by } }] }, `Here.\n\n${given(file)}`)
    return turns.say('Write it').then(() => turns.rest())
  }
  await handOver('first')
  expect(await undoableReplies(turns.chatId)).toEqual([])
  await handOver('second')
  const [reply, ...others] = await undoableReplies(turns.chatId)
  expect(others).toEqual([])
  await undoReplyFiles({ chatId: turns.chatId, messageId: reply.messageId })
  expect(readFileSync(file, 'utf8')).toBe('first')
})

test('thousands of files come back, and those that can’t be restored are listed with the reason', { timeout: 120_000 }, async () => {
  const longName = `${'long '.repeat(48)}.txt`
  put({
    ...Object.fromEntries(Array.from({ length: 1500 }, (_, n) => [`many/${n}.txt`, `old ${n}`])),
    [`many/${longName}`]: 'old',
  })
  const was = all()
  const reply = await programs.turn(`sed -i s/old/new/ many/*.txt`, 'mkdir box && echo 1 > box/in.txt')
  renameSync(at('box'), at('my box'))
  const offer = await reply.offer()
  expect(offer?.back).toHaveLength(1501)
  expect(offer?.stay.map(({ name, reason }) => `${name}: ${reason}`).toSorted()).toEqual([
    'box: Moved or removed since',
    'in.txt: Moved or removed since',
  ])
  put({ 'my box/mine.txt': 'mine' })
  expect((await reply.undo()).restored).toHaveLength(1501)
  expect(all()).toMatchObject({ ...was, 'my box/mine.txt': 'mine' })
  expect((await reply.offer())?.isUndone).toBe(false)
})

test('if a moved folder can’t go back, nothing in it is overwritten', async () => {
  put({ 'songs/a.txt': 'song', 'drafts/a.txt': 'draft' })
  const reply = await programs.turn('rm -r songs && mv drafts songs')
  put({ 'drafts/mine.txt': 'mine' })
  const now = all()
  const stay = expect.arrayContaining([expect.objectContaining({ name: 'songs', reason: 'Something else is in its place' })])
  expect(await reply.offer()).toMatchObject({ back: [], stay })
  await reply.undo()
  expect(all()).toEqual(now)
})

test('a folder that the turn created stays if the person put something into it', async () => {
  const reply = await programs.turn('mkdir -p out/in && echo 1 > out/in/1.txt && echo 2 > out/2.txt')
  put({ 'out/mine.txt': 'mine' })
  await reply.undo()
  expect(all()).toEqual({ out: null, 'out/mine.txt': 'mine' })
  expect(programs.trashed()).toEqual(expect.arrayContaining(['out/2.txt', 'out/in']))
})

test('folders into which an agent had sorted files are removed, and nobody hears that they went to the trash', async () => {
  put({ 'a.txt': '1', 'b.txt': '2' })
  const reply = await programs.turn('mkdir -p Notes/2026 Letters && mv a.txt Notes/2026 && mv b.txt Letters')
  const { removed, restored, trashed } = await reply.undo()
  expect([removed?.toSorted(), restored.toSorted(), trashed]).toEqual([['2026', 'Letters', 'Notes'], ['a.txt', 'b.txt'], []])
  expect([all(), programs.trashed()]).toEqual([{ 'a.txt': '1', 'b.txt': '2' }, []])
})

test.runIf(process.platform === 'linux')(
  'if a program replaces the folder with a link, nothing from the link’s target goes to the trash',
  async () => {
    const reply = await programs.turn('mkdir out && echo 1 > out/1.txt')
    put({ 'out/mine.txt': 'mine', 'closed/1.txt': 'SECRET' })
    const { trashItem } = getWorkspaceConfig()
    const swapped = async (item: Place) => {
      renameSync(at('out'), at('away'))
      symlinkSync(at('closed'), at('out'))
      await trashItem?.(item)
    }
    setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { trashItem: swapped }))
    expect((await reply.undo()).trashed).toEqual(['1.txt'])
    expect([readFileSync(at('closed/1.txt'), 'utf8'), readdirSync(at('away'))]).toEqual(['SECRET', ['mine.txt']])
  },
)

test('a new repository is removed whole, but keeps all of its history if the person has worked in it', async () => {
  const make = (name: string) =>
    `mkdir -p ${name}/.git/objects && echo 1 > ${name}/.git/objects/1 && echo ref > ${name}/.git/HEAD && echo words > ${name}/read.me`
  const reply = await programs.turn(make('one'), make('two'))
  put({ 'two/.git/objects/2': 'mine' })
  expect((await reply.offer())?.stay).toMatchObject([{ name: '.git', opens: at('two/.git'), reason: 'Changed since' }])
  await reply.undo()
  expect(programs.trashed()).toEqual(['one', 'two/read.me'])
  expect(all()).toMatchObject({ 'two/.git/HEAD': 'ref\n', 'two/.git/objects/1': '1\n', 'two/.git/objects/2': 'mine' })
})
