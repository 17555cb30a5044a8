/*
 * Runs whole turns against a scripted provider and checks what lands on disk, what can be undone
 * and which versions are listed. A fresh set of programs opens before each test, and the shared
 * `turns` and `folder` point at it. `turn` scripts a reply, whose tool call goes through `write`
 * to the Bash tool, so changes to files come about as they do in a chat. Tests then edit files as
 * the person would, and compare the answers of undo, restore and history with the real files. The
 * tests of copies and of numbering call those functions directly, without a turn.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import {
  chmodSync,
  chownSync,
  closeSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { fail, ok } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { startProvider } from '../../tests/provider/start-provider.ts'
import { BashTool } from '../agent-tools/bash-call/bash-tool.ts'
import { callTool } from '../agent-tools/model-tools/call-tool.fixture.ts'
import { openTurns } from '../agent/session/turns.fixture.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../base/workspace-config.ts'
import { withFolderLevel } from '../permissions/folder-level.ts'
import { updateChatPermissions, updatePermissionSettings } from '../permissions/settings.ts'
import { keepVersion } from './keep-version.ts'
import { fileVersionsOfTurns } from './of-turns.ts'
import { restoreFileVersion } from './restore.ts'
import { openPrograms, type Programs } from './undo/programs.fixture.ts'
import { undoableReplies, undoReplyFiles } from './undo/undo-replies.ts'
import { trimVersions } from './trim-versions.ts'
import { fileVersionHistory } from './version-history.ts'
import { numberInOrder, versionRecords, type VersionRecord } from './version-records.ts'

let programs: Programs
let turns: Programs['turns']
let folder: string
const at = (name: string) => path.join(folder, name)
const read = (name: string) => readFileSync(at(name), 'utf8')

/** The agent's tool writes a text into files, which a program puts together. */
async function write(names: string) {
  // `names` is a list split at spaces, and " hangs" is a flag rather than a file. The name
  // notes/plan.txt stands for removing the whole notes folder. Other names get "by the agent" and
  // the number of requests so far, so that a later step writes different content and makes a new
  // version.
  const commands = names
    .replace(' hangs', '')
    .split(' ')
    .map((name) => (name === 'notes/plan.txt' ? 'rm -r notes' : `printf 'by %s agent ${turns.provider.requests.length}' the > '${name}'`))
  // The commands are joined with semicolons, so one that fails does not keep the next from
  // running. Names are relative to the folder after the `cd`, and may lead out of it with "../".
  await callTool(BashTool, { command: `cd '${folder}'; ${commands.join('; ')}`, explanation: 'Tries it' }, turns)
  // The files are written by now, but the call never returns. That holds the turn in the middle of
  // a tool call, as the test of a killed app needs.
  if (names.endsWith('hangs')) await new Promise(() => {})
  return ok({ done: names })
}

beforeEach(async () => {
  programs = await openPrograms({ write: { readOnly: false, execute: ({ input }) => write((input as { name: string }).name) } })
  ;({ folder, turns } = programs)
  // The content names its file, so a check for "old a.txt" also shows that no other file's content
  // was put there.
  for (const name of ['a.txt', 'b.txt', 'c.txt']) writeFileSync(at(name), `old ${name}`)
})
// Reads `turns` only when it runs, so it closes the reopened turns if a test has replaced them.
afterEach(() => turns.close())

/**
 * Plays one full turn: the first answer calls the tool, the second names the files handed over in
 * a `files` block, one absolute path a line. `writes` and `handsOver` are separate, so a turn can
 * change files that its reply does not mention. Waiting for rest comes last, because tests read
 * the results right after.
 */
async function turn(writes: string, handsOver: string) {
  const paths = handsOver.split(' ').map(at).join('\n')
  turns.provider.answer({ parts: [{ tool: 'write', input: { name: writes } }] }, `Done.\n\n\`\`\`files\n${paths}\n\`\`\``)
  await turns.say('Change them')
  await turns.rest()
}

test('one click undoes what a reply changed, and keeps what the person changed since', async () => {
  // Four files change and two are handed over. c.txt must still come back below, so undo goes by
  // what was changed, not by what the reply lists.
  await turn('a.txt b.txt c.txt new.txt', 'a.txt new.txt')
  writeFileSync(at('b.txt'), 'mine')
  const [reply, ...others] = await undoableReplies(turns.chatId)
  expect(others).toEqual([])
  // A `to` of null means that there was no such file before the reply. Undoing new.txt therefore
  // moves it to the trash, while a.txt and c.txt get their old content.
  expect(reply.back.map(({ file, to }) => [path.basename(file), to === null])).toEqual([
    ['a.txt', false],
    ['c.txt', false],
    ['new.txt', true],
  ])
  expect(reply.stay).toMatchObject([{ name: 'b.txt', reason: 'Changed since' }])
  const undo = () => undoReplyFiles({ chatId: turns.chatId, messageId: reply.messageId })
  expect(await undo()).toEqual({ restored: ['a.txt', 'c.txt'], trashed: ['new.txt'], refused: [] })
  expect(['a.txt', 'b.txt', 'c.txt'].map(read)).toEqual(['old a.txt', 'mine', 'old c.txt'])
  expect(programs.trashed()).toEqual(['new.txt'])
  expect(await undoableReplies(turns.chatId)).toEqual([{ ...reply, back: [] }])
  // A second click finds nothing left to take back, and answers with empty lists instead of an
  // error.
  expect(await undo()).toEqual({ restored: [], trashed: [], refused: [] })
})

test('a forged reply in the chat’s records cannot change files that the chat cannot, or restore content that was not kept', async () => {
  await turn('a.txt', 'a.txt')
  const { chatId, sessionId } = turns
  const [{ messageId }] = await undoableReplies(chatId)
  const closed = path.join(turns.root, 'autostart')
  mkdirSync(closed)
  writeFileSync(path.join(closed, 'own.desktop'), 'mine')
  // The folder is closed only after the turn, once the person's own file is in it.
  await updatePermissionSettings((settings) => withFolderLevel(settings, closed, 'never'))
  const secret = path.join(closed, 'secret')
  writeFileSync(secret, 'secret')
  const planted = path.join(workDir(chatId), '.versions/x/v1.txt')
  mkdirSync(path.dirname(planted), { recursive: true })
  writeFileSync(planted, 'planted')
  const forged = (hostPath: string, copy: string) => {
    // The hash is computed from the copy itself, so these entries agree with their content. They
    // can't be turned down just for a wrong hash.
    const hash = createHash('sha256').update(readFileSync(copy)).digest('hex')
    return { copy, hash, hostPath, number: 1, path: path.basename(hostPath), size: 7 }
  }
  // The cases differ in what is wrong: the first two aim at a closed folder, for a new file and
  // for an existing one. The third aims at a folder the chat may use, but takes its content from a
  // closed one.
  const files = [
    forged(path.join(closed, 'new.desktop'), planted),
    forged(path.join(closed, 'own.desktop'), planted),
    // The chat may read there.
    forged(at('read.txt'), secret),
  ]
  const metadata = { createdAt: new Date(), id: StoreId.newPartId(), messageId, sessionId }
  // The part is added to the real reply, under its message id and this device's id, so undoing
  // that reply meets the true entry and the forged ones together.
  await ChatWrites.savePart({ type: 'data-fileVersions', data: { device: turns.deviceId, files, kind: 'original' }, metadata }, chatId)
  // The true entry is still undone. The forged ones show up neither as restored nor as refused.
  expect(await undoReplyFiles({ chatId, messageId })).toEqual({ restored: ['a.txt'], trashed: [], refused: [] })
  for (const { copy, hostPath } of files)
    await expect(restoreFileVersion({ chatId, copy, file: hostPath })).rejects.toThrow(/can’t change that file|not a version/)
  // Neither new.desktop nor read.txt may have appeared, so both listings are compared in full.
  expect([readdirSync(closed).toSorted(), readdirSync(folder)]).toEqual([
    ['own.desktop', 'secret'],
    ['a.txt', 'b.txt', 'c.txt'],
  ])
  expect(readFileSync(path.join(closed, 'own.desktop'), 'utf8')).toBe('mine')
})

test('a reply that another computer has made up can neither be undone nor restored from, though it claims to be of this one', async () => {
  await turn('a.txt', 'a.txt')
  const { chatId, sessionId } = turns
  const [own] = await undoableReplies(chatId)
  const keys = path.join(turns.root, '.ssh/authorized_keys')
  mkdirSync(path.dirname(keys))
  writeFileSync(keys, 'mine')
  // Copy, hash and size come from a version that this chat really kept. Only the files they are
  // said to belong to are made up.
  const { copy, hash, size } = (await versionRecords(chatId)).find(({ kind }) => kind === 'reply')!
  const id = StoreId.newMessageId()
  const metadata = () => ({ createdAt: new Date(), id: StoreId.newPartId(), messageId: id, sessionId })
  const files = [keys, at('b.txt')].map((file) => ({ copy, hash, hostPath: file, number: 1, path: path.basename(file), size }))
  // These hashes match what is in the files now. Without them the files could count as changed
  // since the reply, and would stay for that reason alone.
  const left = files.map((file) => ({ ...file, hash: createHash('sha256').update(readFileSync(file.hostPath)).digest('hex') }))
  const told = [{ files, kind: 'original' as const }, { files: left }]
  const parts = told.map((data) => ({
    type: 'data-fileVersions' as const,
    data: { ...data, device: turns.deviceId },
    metadata: metadata(),
  }))
  const message = { id, role: 'assistant' as const, metadata: { createdAt: new Date(), sessionId }, parts }
  await ChatWrites.saveMessageWithParts(message, chatId)
  // The answer is not checked, as what counts is that both files keep their content.
  await undoReplyFiles({ chatId, messageId: id })
  expect([readFileSync(keys, 'utf8'), read('b.txt')]).toEqual(['mine', 'old b.txt'])
  for (const { hostPath } of files)
    await expect(restoreFileVersion({ chatId, copy: copy!, file: hostPath })).rejects.toThrow('not a version this chat kept')
  expect(await undoableReplies(chatId)).toEqual([own])
})

test('a chat’s changes can be undone even if its folder has been closed to it, and what the person wrote there stays hidden from the chat', async () => {
  await turn('a.txt b.txt', 'a.txt')
  const { chatId } = turns
  // Takes away the chat's grants as well as closing the folder, so neither of them can be what
  // lets the undo through.
  await updateChatPermissions(chatId, (held) => ({ ...held, grants: [] }))
  await updatePermissionSettings((settings) => withFolderLevel(settings, folder, 'never'))
  const [{ messageId }] = await undoableReplies(chatId)
  expect(await undoReplyFiles({ chatId, messageId })).toEqual({ restored: ['a.txt', 'b.txt'], trashed: [], refused: [] })
  expect(['a.txt', 'b.txt'].map(read)).toEqual(['old a.txt', 'old b.txt'])

  writeFileSync(at('a.txt'), 'my diary')
  const trashed: string[] = []
  // Notes the content before removing the file, since the test has to tell that the diary itself
  // went to the trash.
  const trashItem = async ({ at: item }: Place) => {
    trashed.push(readFileSync(item, 'utf8'))
    rmSync(item)
  }
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { trashItem }))
  const { versions } = (await fileVersionHistory({ chatId, path: at('a.txt') }))!
  // Puts the agent's version back over the diary, which has to go somewhere first.
  await restoreFileVersion({ chatId, copy: versions.find(({ kind }) => kind === 'reply')!.copy!, file: at('a.txt') })
  expect([read('a.txt'), trashed]).toEqual([expect.stringMatching(/^by the agent/), ['my diary']])
  const copies = readdirSync(path.join(workDir(chatId), '.versions'), { recursive: true, withFileTypes: true })
  // Looks through all copies under the chat's own folder. What the person wrote in a closed folder
  // must go to the trash instead, because a copy here would lie in the chat's reach.
  const kept = copies.flatMap((entry) => (entry.isFile() ? [readFileSync(path.join(entry.parentPath, entry.name), 'utf8')] : []))
  expect(kept).not.toContain('my diary')
})

test('the person’s changes during the turn are kept too, and restored if the agent overwrote them', async () => {
  const writes = (name: string) => ({ parts: [{ tool: 'write', input: { name } }] })
  // Each promise holds back one answer of the provider, which gives the person a moment to write
  // between two steps of the turn.
  const thinking = [Promise.withResolvers<string>(), Promise.withResolvers<string>()]
  turns.provider.answer(
    writes('a.txt b.txt c.txt'),
    { parts: [thinking[0].promise, ...writes('c.txt').parts] },
    { parts: [thinking[1].promise] },
  )
  await turns.say('Change them')
  // Requests count from 0. Once request 1 is in, the first call is over and the person writes
  // c.txt, which the second call then overwrites. Once request 2 is in, the person writes b.txt,
  // which the agent doesn't touch again.
  for (const [step, { resolve }] of thinking.entries()) {
    await turns.provider.request(step + 1)
    writeFileSync(at(['c.txt', 'b.txt'][step]), 'mine')
    resolve('Well. ')
  }
  await turns.rest()
  const [{ back, messageId, stay }] = await undoableReplies(turns.chatId)
  expect([back.map(({ file }) => path.basename(file)), stay.map(({ name }) => name)]).toEqual([['a.txt', 'c.txt'], ['b.txt']])
  await undoReplyFiles({ chatId: turns.chatId, messageId })
  // c.txt goes back to "mine", not to "old c.txt", because the person's text was the last content
  // before the agent's final write. b.txt was the person's at the end, so it stays.
  expect(['a.txt', 'b.txt', 'c.txt'].map(read)).toEqual(['old a.txt', 'mine', 'mine'])
})

test('the changes of a stopped turn can be undone, even if the person wrote again before the stop', async () => {
  // The second answer never finishes, so the turn is still running when the person writes again,
  // and ends only through the stop.
  turns.provider.answer({ parts: [{ tool: 'write', input: { name: 'a.txt' } }] }, { parts: ['Now the ', new Promise(() => {})] })
  await turns.say('Change it')
  await turns.provider.request(1)
  await turns.say('No, not that one')
  turns.stop()
  await turns.rest()
  // Makes sure that the person's message comes last. The stopped reply then has to be found
  // further up in the transcript.
  expect((await turns.transcript()).at(-1)?.role).toBe('user')
  const [{ messageId }] = await undoableReplies(turns.chatId)
  await undoReplyFiles({ chatId: turns.chatId, messageId })
  expect(read('a.txt')).toBe('old a.txt')
})

test('changes that could not be recorded on a full disk can be undone once there is space', async () => {
  // Bound before the spy replaces the method, or the other parts would end up in the mock again
  // without end.
  const save = ChatWrites.savePart.bind(ChatWrites)
  // Refuses only the parts that record file versions, and as a returned failure, not a thrown
  // error. The rest of the reply is saved as usual.
  const refused = vi
    .spyOn(ChatWrites, 'savePart')
    .mockImplementation(async (part, chatId) =>
      part.type === 'data-fileVersions' ? fail(new TypedError.Storage('No', { cause: new Error('ENOSPC') })) : save(part, chatId),
    )
  await turn('a.txt', 'a.txt')
  refused.mockRestore()
  // Nothing has recorded the versions by now, so they have to be made up for here, after the mock
  // is gone.
  const [{ messageId }] = await undoableReplies(turns.chatId)
  await undoReplyFiles({ chatId: turns.chatId, messageId })
  expect(read('a.txt')).toBe('old a.txt')
})

test('changes made before the app was killed can be undone, and what the person wrote since stays', async () => {
  const writes = (name: string) => ({ parts: [{ tool: 'write', input: { name } }] })
  turns.provider.answer(writes('a.txt b.txt'), writes('c.txt hangs'))
  await turns.say('Change them')
  // The turn never comes to rest, so the file's content is the sign that the second call has done
  // its writing. `waitFor` tries again until then.
  await vi.waitFor(() => expect(read('c.txt')).toContain('by the agent'))
  // Copies what is on disk at this moment.
  const killed = mkdtempSync(path.join(tmpdir(), 'killed-'))
  // The sandbox has folders that nobody may enter.
  cpSync(turns.root, killed, { recursive: true, filter: (file) => path.basename(file) !== 'sandbox' })
  const { chatId, deviceId, root, sessionId } = turns
  // Closing may still write things that a killed app would not have written. The copy taken before
  // replaces them below.
  await turns.close()
  // Puts the app's own data back as it was when copied, but leaves the test's folder alone. The
  // sandbox folder is not in the copy, so it isn't replaced either.
  for (const name of readdirSync(killed).filter((each) => each !== path.basename(folder))) {
    rmSync(path.join(root, name), { recursive: true, force: true })
    renameSync(path.join(killed, name), path.join(root, name))
  }
  writeFileSync(at('b.txt'), 'mine')

  // Opens the same root with the same device, chat and session, as a restart of the app would.
  turns = await openTurns(await startProvider(), { again: { deviceId, of: { chatId, sessionId }, root } })
  const [{ back, messageId, stay }, ...others] = await undoableReplies(chatId)
  // The call that wrote c.txt never returned, yet its change can be taken back. b.txt was edited
  // after the copy, so it stays.
  expect([back.map(({ file }) => path.basename(file)), stay.map(({ name }) => name), others]).toEqual([['a.txt', 'c.txt'], ['b.txt'], []])
  await undoReplyFiles({ chatId, messageId })
  expect(['a.txt', 'b.txt', 'c.txt'].map(read)).toEqual(['old a.txt', 'mine', 'old c.txt'])
})

test('a file that a reply made and the person then corrected stays, and opens as the reply had handed it over', async () => {
  await turn('new.txt', 'new.txt')
  const made = read('new.txt')
  writeFileSync(at('new.txt'), 'mine')
  const [{ back, stay }] = await undoableReplies(turns.chatId)
  // `opens` leads to a kept copy of what the reply made, since the file itself now holds the
  // person's text.
  expect([back, stay[0].reason, readFileSync(stay[0].opens ?? '', 'utf8')]).toEqual([[], 'Changed since', made])
})

test('files that a turn removed come back with their folder, and one that fails does not affect the others', async () => {
  mkdirSync(at('notes'))
  writeFileSync(at('notes/plan.txt'), 'the plan')
  // An unusual mode, so that finding it again at the end can't be down to a default.
  chmodSync(at('notes/plan.txt'), 0o710)
  await turn('a.txt notes/plan.txt b.txt', 'a.txt')
  const [{ back, messageId }] = await undoableReplies(turns.chatId)
  // The removed folder counts as one entry, beside a.txt and b.txt.
  expect(back).toHaveLength(3)
  // Turns a.txt into a link after the turn. Writing through it would change real.txt, so this one
  // has to be refused while the others go on.
  renameSync(at('a.txt'), at('real.txt'))
  symlinkSync(at('real.txt'), at('a.txt'))
  expect(await undoReplyFiles({ chatId: turns.chatId, messageId })).toEqual({
    restored: expect.arrayContaining(['b.txt', 'notes']),
    trashed: [],
    refused: [{ name: 'a.txt', reason: "That file is now a link, so it can't be restored." }],
  })
  expect([read('notes/plan.txt'), read('b.txt')]).toEqual(['the plan', 'old b.txt'])
  expect(statSync(at('notes/plan.txt')).mode & 0o777).toBe(0o710)
})

test('restoring on a full disk loses nothing', { tags: 'as-root' }, async () => {
  const disk = at('disk')
  mkdirSync(disk)
  // A disk of 64 KiB that the test can fill. Mounting it needs root, hence the tag.
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=64k', 'tmpfs', disk])
  try {
    writeFileSync(at('disk/a.txt'), 'old'.repeat(8000))
    await turn('disk/a.txt', 'disk/a.txt')
    const now = read('disk/a.txt')
    const { versions } = (await fileVersionHistory({ chatId: turns.chatId, path: at('disk/a.txt') }))!
    const copy = versions.at(-1)!.copy!
    const copies = readdirSync(path.dirname(copy))
    const restore = () => restoreFileVersion({ chatId: turns.chatId, copy, file: at('disk/a.txt') })
    // With pages of 4 KiB the disk has 16. This file takes 10 and the agent's short a.txt takes 1,
    // which leaves 5, or 20,480 bytes. The old content has 24,000, so it can't fit beside them.
    writeFileSync(at('disk/rest'), Buffer.alloc(40_000))
    await expect(restore()).rejects.toThrow('The disk is full')
    const files = readdirSync(disk).filter((name) => !name.startsWith('.Trash'))
    // The agent's content is intact, no half-written file lies beside it, and the kept copies are
    // the same as before.
    expect([read('disk/a.txt'), files.toSorted(), readdirSync(path.dirname(copy))]).toEqual([now, ['a.txt', 'rest'], copies])
    rmSync(at('disk/rest'))
    await restore()
    expect(read('disk/a.txt')).toBe('old'.repeat(8000))
  } finally {
    // `spawnSync` does not throw if the command fails, so an error from the test itself isn't
    // hidden by one from here.
    spawnSync('umount', [disk])
  }
})

test('a restored file keeps its shared group', { tags: 'as-root' }, async () => {
  // Gives the file a group other than root's own, which a newly made file would not get by itself.
  chownSync(at('a.txt'), 0, 2)
  chmodSync(at('a.txt'), 0o660)
  await turn('a.txt', 'a.txt')
  const [{ messageId }] = await undoableReplies(turns.chatId)
  await undoReplyFiles({ chatId: turns.chatId, messageId })
  const { gid, mode, uid } = statSync(at('a.txt'))
  expect([read('a.txt'), uid, gid, mode & 0o777]).toEqual(['old a.txt', 0, 2, 0o660])
})

test('if a restore cannot be recorded, it is undone', async () => {
  await turn('a.txt', 'a.txt')
  const { versions } = (await fileVersionHistory({ chatId: turns.chatId, path: at('a.txt') }))!
  const copy = versions.at(-1)!.copy!
  const copies = readdirSync(path.dirname(copy))
  writeFileSync(at('a.txt'), 'mine')
  // Thrown with the code that Node gives a full disk, so the message expected below is the same as
  // for a real one.
  const full = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
  const savePart = vi.spyOn(ChatWrites, 'savePart').mockRejectedValue(full)
  await expect(restoreFileVersion({ chatId: turns.chatId, copy, file: at('a.txt') })).rejects.toThrow('The disk is full')
  savePart.mockRestore()
  expect(read('a.txt')).toBe('mine')
  // One more copy may remain, but not more than that.
  expect(readdirSync(path.dirname(copy)).length).toBeLessThanOrEqual(copies.length + 1)
})

test('each version of a file can be read and restored, and so can the state before that', async () => {
  await turn('a.txt', 'a.txt')
  await turn('a.txt', 'a.txt')
  const history = async (file = at('a.txt')) => (await fileVersionHistory({ chatId: turns.chatId, path: file }))!
  const { versions } = await history()
  // Newest first, so `at(-1)` in other tests is the original. The number 1 belongs to the state
  // before the first turn, and that has no label.
  expect(versions.map(({ kind, label, now, number }) => [number, kind, label, now])).toEqual([
    [3, 'reply', 'Change them', true],
    [2, 'reply', 'Change them', false],
    [1, 'original', '', false],
  ])
  const [, , first] = versions
  const { replaced } = await restoreFileVersion({ chatId: turns.chatId, copy: first.copy!, file: at('a.txt') })
  // What was replaced is already kept as version 3, so its existing copy is named and no second
  // one is made.
  expect([read('a.txt'), replaced]).toEqual(['old a.txt', versions[0].copy])
  // The history can also be asked for by the path of a copy, and then tells which version that is.
  expect((await history(replaced)).viewing?.number).toBe(3)
  // Going back adds a version 4 that points to 1. It does not move the list back, so version 3 can
  // still be restored next.
  expect((await history()).versions[0]).toMatchObject({ from: 1, kind: 'restored', now: true, number: 4 })
  await restoreFileVersion({ chatId: turns.chatId, copy: replaced!, file: at('a.txt') })
  expect(read('a.txt')).toMatch(/^by the agent/)
  expect(await fileVersionHistory({ chatId: turns.chatId, path: at('c.txt') })).toBeNull()
})

test('a file that cannot be restored does not change, and nothing is left of the attempt', async () => {
  chmodSync(at('a.txt'), 0o600)
  await turn('a.txt', 'a.txt')
  const { versions } = (await fileVersionHistory({ chatId: turns.chatId, path: at('a.txt') }))!
  const copy = versions.at(-1)!.copy!
  const restore = (file = at('a.txt'), of = copy) => restoreFileVersion({ chatId: turns.chatId, copy: of, file })
  const copies = () => readdirSync(path.dirname(copy))
  // The copy is real but belongs to a.txt. A copy counts only together with its own file.
  await expect(restore(at('b.txt'))).rejects.toThrow('not a version this chat kept')
  const before = copies()
  writeFileSync(at('a.txt'), 'edited since')
  // The copy disappears between the check and the write.
  renameSync(copy, `${copy}.away`)
  await expect(restore()).rejects.toThrow('ENOENT')
  expect([read('a.txt'), readdirSync(folder).toSorted()]).toEqual(['edited since', ['a.txt', 'b.txt', 'c.txt']])
  renameSync(`${copy}.away`, copy)
  // Checked after the copy is back under its name, so any difference would be something the failed
  // attempt had left.
  expect(copies()).toEqual(before)
  renameSync(at('a.txt'), at('real.txt'))
  symlinkSync(at('real.txt'), at('a.txt'))
  await expect(restore()).rejects.toThrow("now a link, so it can't be restored")
  rmSync(at('a.txt'))
  chmodSync(folder, 0o755)
  // With the link removed there is nothing at that path, so nothing was replaced and the answer
  // has no such field.
  expect(await restore()).not.toHaveProperty('replaced')
  expect(read('a.txt')).toBe('old a.txt')
  expect([statSync(copy), statSync(at('a.txt'))].map(({ mode }) => mode & 0o777)).toEqual([0o600, 0o600])
})

/** Returns how to end the program. */
function openInProgram(file: string) {
  const handle = openSync(file, 'r+')
  const program = spawn('sleep', ['60'], { stdio: ['ignore', 'ignore', 'ignore', handle] })
  // The program has its own handle by now. Closing this one leaves it as the only one that has the
  // file open.
  closeSync(handle)
  onTestFinished(() => void program.kill())
  // The file stays open until the process is gone, so the caller has to wait for its exit, not
  // just send the signal.
  return () => program.kill() && once(program, 'exit')
}
const BUSY = 'That file is open in another app, so it wasn’t restored. Close it there and try again.'

test.runIf(process.platform === 'linux')(
  'a database that another program has open is not replaced until that program closes it',
  async () => {
    await turn('a.txt b.txt', 'a.txt b.txt')
    const [{ messageId }] = await undoableReplies(turns.chatId)
    const close = openInProgram(at('a.txt'))
    const undo = () => undoReplyFiles({ chatId: turns.chatId, messageId })
    expect(await undo()).toEqual({ restored: ['b.txt'], trashed: [], refused: [{ name: 'a.txt', reason: BUSY }] })
    await close()
    // The second undo does only what the first could not, so b.txt isn't restored twice.
    expect(await undo()).toEqual({ restored: ['a.txt'], trashed: [], refused: [] })
    expect(read('a.txt')).toBe('old a.txt')
  },
)

test.runIf(process.platform === 'linux')('a reply of which nothing could be put back does not count as undone', async () => {
  await turn('a.txt', 'a.txt')
  const [{ messageId }] = await undoableReplies(turns.chatId)
  openInProgram(at('a.txt'))
  // With one of two files refused, the undo above returns a list. Here nothing at all came back,
  // so it throws the reason.
  await expect(undoReplyFiles({ chatId: turns.chatId, messageId })).rejects.toThrow(BUSY)
  writeFileSync(at('a.txt'), 'mine')
  expect(await undoableReplies(turns.chatId)).toMatchObject([{ isUndone: false, stay: [{ name: 'a.txt', reason: 'Changed since' }] }])
})

test('copies are reused unless they were edited, and deleted, the oldest first', async () => {
  const store = path.join(folder, '.versions')
  const keep = (more = {}) => keepVersion({ file: at('a.txt'), folder: store, read: async () => readFileSync(at('a.txt')), ...more })
  const one = (await keep())!
  // The content is the same and the copy intact, so the same entry comes back.
  expect(await keep({ kept: [one] })).toEqual(one)
  writeFileSync(one.copy!, 'edited')
  const two = (await keep({ kept: [one] }))!
  // The edited copy no longer holds the content, so a new one is made beside it. The number stays
  // 1, because the file's content is the same.
  expect([two.number, two.copy === one.copy]).toEqual([1, false])
  // 241 characters. Many file systems allow 255 in a name, so a copy can't simply add much to it.
  const longName = `${'a'.repeat(120)}.${'b'.repeat(120)}`
  const old = (await keepVersion({ file: at(longName), folder: store, held: Buffer.from('another') }))!
  utimesSync(old.copy!, 1, 1)
  const left = () => readdirSync(path.dirname(one.copy!)).length
  // The limit is exactly the size of the two newer copies: 6 bytes of "edited" and 9 of "old
  // a.txt". The 7 bytes of "another" exceed it, and that copy is the oldest, so it alone goes.
  await trimVersions([store], readFileSync(one.copy!).length + readFileSync(two.copy!).length)
  expect([left(), existsSync(old.copy!)]).toEqual([2, false])
  // Recent ones may take more, and those that are older than two weeks may not.
  const twoWeeksAgo = Date.now() / 1000 - 15 * 86_400
  utimesSync(one.copy!, twoWeeksAgo, twoWeeksAgo)
  // Even a limit of 0 spares the copy made just now. Only the one dated 15 days back is deleted.
  await trimVersions([store], 0)
  expect([left(), existsSync(two.copy!)]).toEqual([1, true])
  expect(await keepVersion({ file: folder, folder: store })).toBeUndefined()
})

test('links that the agent adds among the copies do not redirect them, and cause no deletions elsewhere', async () => {
  const store = path.join(folder, 'work/.versions')
  const keep = (more = {}) => keepVersion({ file: at('a.txt'), folder: store, read: async () => readFileSync(at('a.txt')), ...more })
  const first = (await keep())!
  const own = path.dirname(first.copy!)
  mkdirSync(at('elsewhere'))
  writeFileSync(at('elsewhere/photo.jpg'), 'mine')
  renameSync(own, `${own}.away`)
  symlinkSync(at('elsewhere'), own)
  // `held` is new content, so a copy has to be written and the existing one can't be reused.
  // Opening the folder must fail at the link instead of following it.
  await expect(keep({ kept: [first], held: Buffer.from('next') })).rejects.toThrow(/ELOOP|ENOTDIR/)
  renameSync(store, `${store}.away`)
  symlinkSync(folder, store)
  // Seen through the link, photo.jpg lies one folder below the store, just where a copy would. Its
  // old date would make it the first to be deleted.
  utimesSync(at('elsewhere/photo.jpg'), 1, 1)
  await expect(keep()).rejects.toThrow(/ELOOP|ENOTDIR/)
  await trimVersions([store], 0)
  expect([readdirSync(at('elsewhere')), read('b.txt')]).toEqual([['photo.jpg'], 'old b.txt'])
})

test('a copy whose content has changed no longer counts as a version', async () => {
  await turn('a.txt', 'a.txt')
  const { versions } = (await fileVersionHistory({ chatId: turns.chatId, path: at('a.txt') }))!
  const copy = versions.at(-1)!.copy!
  // Changes the copy and not the record, so its content no longer matches the hash noted for it.
  writeFileSync(copy, 'other words')
  await expect(restoreFileVersion({ chatId: turns.chatId, copy, file: at('a.txt') })).rejects.toThrow('not a version this chat kept')
  expect(read('a.txt')).toMatch(/^by the agent/)
})

test('two computers use the same numbers, whatever copies each of them still has', () => {
  const record = (hash: string, kind = 'reply', number?: number) => ({ file: 'a', hash, kind, ...(number && { number }) }) as VersionRecord
  // The second x repeats the content before it and shares number 1, and y gets 2. Restoring x is a
  // new step, so it gets 3 despite the known content. z keeps the 9 it was saved with, and q goes
  // on from there with 10.
  const numbers = numberInOrder([record('x'), record('x'), record('y'), record('x', 'restored'), record('z', 'reply', 9), record('q')])
  expect(numbers.map(({ number }) => number)).toEqual([1, 1, 2, 3, 9, 10])
})

test('a reply’s versions are saved once, and files in the chat’s own folder have no original', async () => {
  const inWork = path.join(workDir(turns.chatId), 'scratch.txt')
  mkdirSync(path.dirname(inWork), { recursive: true })
  writeFileSync(inWork, 'scratch')
  // The path leads from the test's folder up and into the chat's own one. The same form works for
  // the shell after its `cd` and for `at`.
  await turn(`../${path.relative(path.dirname(folder), inWork)}`, `../${path.relative(path.dirname(folder), inWork)}`)
  const kinds = (await versionRecords(turns.chatId)).map(({ kind }) => kind)
  expect(kinds).toEqual(['reply'])
  const messages = (await ChatReads.transcript({ ...turns, live: false })) as { ok: true; value: never[] }
  // Ends the same turn a second time, with the reply already in its messages. The number of
  // records must not grow.
  await fileVersionsOfTurns.ends?.({ ...turns, messages: messages.value })
  expect(await versionRecords(turns.chatId)).toHaveLength(1)
})
