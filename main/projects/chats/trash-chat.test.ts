/*
 * Tests the deletion of chats on real folders: what other chats name must stay within their reach,
 * a failure must lose nothing, and a chat that is put back must be listed again. Each test starts
 * with a newly opened workspace, while the folder that stands in for the trash is shared by all of
 * them. `say` and `write` set up messages and files, `remove` deletes a chat, and `found` looks a
 * file up by the path that a chat uses for it. Branches are made with the real `branchChat`,
 * because the deletion recognizes them by the note it leaves.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { unwrap } from '@tesselwick/shared/result.ts'
import { listChatIds, sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { plainPathServices } from '@tesselwick/workspace/lib/chats/paths/path-services.fixture.ts'
import { resolvePlaces } from '@tesselwick/workspace/lib/chats/paths/resolve-places.ts'
import { chatDir, chatTempDir, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { host } from '@tesselwick/workspace/lib/host.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { startRecordArrivals } from '@tesselwick/workspace/lib/records/arrivals/follow-arrivals.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import type { WorkspaceActorRef } from '../../base/turns/workspace-actor-ref.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { toldEnvironments } from '../../agent/context/computer.ts'
import { placesAfter } from '../../base/files/moves.ts'
import { versionPaths } from '../../file-versions/version-records.ts'
import { branchChat } from './branch-chat.ts'
import { chatRemains, trashChat } from './trash-chat.ts'

const chatPathServices = () =>
  plainPathServices({
    placesAfter,
    toldEnvironments,
    // Only a `/tmp` right before `/chart` is replaced, so `/tmp/chart.png` leads to the chat's own
    // temp folder, while real folders that happen to lie below `/tmp` stay as they are.
    absoluteOnDisk: async (given, chatId) => ({ at: given.replace(/^\/tmp(?=\/chart)/, chatTempDir(chatId!)), isClosed: false }),
  })
const workspaceRef = { send() {}, sessionsOf: () => [] } as unknown as WorkspaceActorRef
const trash = newFolder()
/**
 * The parent's name goes in front because a chat's folder and its work folder both end with the
 * chat's id and would collide in the trash. The work folder becomes `work <id>`, a name that a
 * test below relies on.
 */
const trashItem = async ({ at, real }: Place) =>
  renameSync(at, path.join(trash, `${path.basename(path.dirname(real))} ${path.basename(real)}`))
const remove = (id: ChatId, trashing = trashItem) => trashChat({ id, workspaceConfig: { trashItem: trashing }, workspaceRef })

beforeEach(async () => {
  await openWorkspace()
  const userDataDir = newFolder()
  const folders = { registryDir: newFolder(), runtimeDir: newFolder(), systemSkillsDir: newFolder() }
  // Copies the config into a new object, so that the one in use before isn't changed.
  setWorkspaceConfig(
    Object.assign({}, getWorkspaceConfig(), { ...folders, userDataDir, workspaceMachineDir: path.join(userDataDir, 'workspace') }),
  )
  // The deletion follows a branch to its originals with these services, so they must be in place
  // before a test removes a chat. They are withdrawn when the test ends.
  onTestFinished(versionPaths.from(chatPathServices).give())
})

/**
 * Saves a message with a single finished text part, and returns its id for branching. The chat
 * must already have a session. The part counts as finished, since `branchChat` refuses a reply
 * that is still arriving.
 */
async function say(chatId: ChatId, role: SessionMessage['role'], text: string) {
  const [id, createdAt, sessionId] = [StoreId.newMessageId(), new Date(), sessionOfChat(chatId)!]
  const part = { type: 'text', text, state: 'done', metadata: { createdAt, id: StoreId.newPartId(), messageId: id, sessionId } }
  const message = { id, role, metadata: { createdAt, sessionId }, parts: [part] as SessionMessagePart[] }
  return unwrap(await ChatWrites.saveMessageWithParts(message, chatId)).id
}
function write(...names: string[]) {
  const file = path.join(...names)
  mkdirSync(path.dirname(file), { recursive: true })
  // The content is the file's own name, so a test can tell which file it got after a move.
  writeFileSync(file, path.basename(file))
  return file
}
/**
 * Gives the file's content if the chat can still reach it by this path, wherever it lies by now.
 * Otherwise the result isn't a string, and the comparison fails.
 */
const found = async (chatId: ChatId, file: string) => {
  const place = (await resolvePlaces({ chatId, filePaths: [file] }, chatPathServices())).get(file)
  return place?.is && readFileSync(place.here!, 'utf8')
}

test('what other chats name in a deleted chat’s folders stays with them, and the rest goes to the trash', async () => {
  const { chatId } = await newChat()
  const work = workDir(chatId)
  write(work, 'draft.md')
  write(work, 'plans', 'my plan.md')
  write(work, 'data', 'rows.csv')
  write(work, 'for the other.md')
  write(chatTempDir(chatId), 'chart.png')
  write(chatTempDir(chatId), 'scratch.txt')
  await say(chatId, 'user', 'Go')
  // Names files in three ways: as a link with `%20` for the space, in backticks, and by a temp
  // path. The word "data" stands without quotes, so it doesn't count as naming the `data` folder,
  // which must go to the trash.
  const reply = await say(chatId, 'assistant', 'See [the plan](plans/my%20plan.md), `draft.md` and /tmp/chart.png with all data.')
  const branch = await branchChat({ chatId, messageId: reply })
  // A branch of the branch, made at the same reply, which works because copied messages keep their
  // ids. Its note lists the first chat among the originals, so it counts as a branch of that one
  // too.
  const second = await branchChat({ chatId: branch, messageId: reply })
  const { chatId: other } = await newChat('Something else')
  // This chat is no branch, so only a path that contains the deleted chat's id counts. The full
  // stop at the end doesn't belong to the name, since nothing follows it.
  await say(other, 'user', `Read ${work}/for the other.md.`)

  const { chatId: curious } = await newChat('Something else')
  // Here the assistant names the file, not the user. Naming alone must not get a chat a file that
  // it may not open, so nothing is moved and its temp folder never comes to be.
  await say(curious, 'assistant', `Now I get ${chatTempDir(chatId)}/scratch.txt.`)

  expect(await remove(chatId)).toEqual({ ok: true, value: { staying: [] } })
  expect(existsSync(chatTempDir(curious))).toBe(false)
  expect([chatDir(chatId), work].map((place) => existsSync(place))).toEqual([false, false])
  // A file is moved to just one of the chats that name it, yet both must find it by the old path.
  // The name is compared along with the content so that a failure shows which file is missing.
  for (const each of [branch, second])
    for (const file of ['draft.md', 'plans/my plan.md', '/tmp/chart.png'])
      expect([file, await found(each, file)]).toEqual([file, path.basename(file)])
  expect(await found(other, `${work}/for the other.md`)).toBe('for the other.md')
  expect(existsSync(path.join(trash, `work ${chatId}`, 'data', 'rows.csv'))).toBe(true)

  // Both go on without the first branch, too.
  await remove(branch)
  // What the first branch had received has to be handed on once more, so a lookup may have to
  // follow two moves.
  for (const file of ['draft.md', '/tmp/chart.png']) expect([file, await found(second, file)]).toEqual([file, path.basename(file)])
})

test('what can’t be moved to the chat that names it stays where it is', async () => {
  const { chatId } = await newChat()
  const work = workDir(chatId)
  const files = [write(work, 'plans', 'draft.md'), write(chatTempDir(chatId), 'chart.png')]
  write(work, 'plans', 'other.md')
  const reply = await say(chatId, 'assistant', 'See plans/draft.md and /tmp/chart.png.')
  const branch = await branchChat({ chatId, messageId: reply })
  // Plain files where the branch's folders should be make every place that is tried fail, since no
  // folder can be made below them.
  for (const folder of [workDir(branch), chatTempDir(branch)]) writeFileSync(folder, 'in the way')
  // The order counts here: the work folder is gone through before the temp folder.
  expect(await remove(chatId)).toEqual({ ok: true, value: { staying: files } })
  // A file that stays doesn't keep its neighbours: `other.md` leaves the same folder, and the
  // chat's own folder goes as well.
  expect([...files, path.join(work, 'plans', 'other.md'), chatDir(chatId)].map((file) => existsSync(file))).toEqual([
    true,
    true,
    false,
    false,
  ])
  expect(await found(branch, 'plans/draft.md')).toBe('draft.md')
})

test('a link that an agent put into its folder doesn’t lead the app elsewhere', async () => {
  const { chatId } = await newChat()
  write(workDir(chatId), 'hooks', 'commit')
  const reply = await say(chatId, 'assistant', 'See hooks/commit.')
  const branch = await branchChat({ chatId, messageId: reply })
  const elsewhere = newFolder()
  mkdirSync(workDir(branch), { recursive: true })
  // The first place tried is `hooks/commit` in the branch's work folder, which leads through this
  // link and is refused. The next one lies below a folder named after the deleted chat's id, where
  // no link is in the way.
  symlinkSync(elsewhere, path.join(workDir(branch), 'hooks'))
  vi.setSystemTime(Date.now() + 60_000)
  onTestFinished(() => void vi.useRealTimers())
  await remove(chatId)
  expect(readdirSync(elsewhere)).toEqual([])
  expect(await found(branch, 'hooks/commit')).toBe('commit')
})

test('a deletion that fails has lost nothing', async () => {
  const { chatId } = await newChat()
  const removed: string[] = []
  // Records the chats whose remains would be cleared, to show that a failed deletion doesn't get
  // that far.
  onTestFinished(chatRemains.from([async ({ chatId: id }) => removed.push(id)]).give())
  // `node_modules` is never handed on, while `draft.md` is moved to the branch and has to be taken
  // back. Both must be at their old place in the end.
  const files = [write(workDir(chatId), 'node_modules', 'a.js'), write(workDir(chatId), 'draft.md')]
  const reply = await say(chatId, 'assistant', 'See `draft.md`.')
  await branchChat({ chatId, messageId: reply })
  const refused = await remove(chatId, () => Promise.reject(new Error('The trash is full')))
  expect(refused).toMatchObject({ ok: false })
  expect([...files, chatDir(chatId)].map((file) => existsSync(file))).toEqual([true, true, true])
  expect(removed).toEqual([])
})

/** Returns what a list shows that reads the chat after each change. */
async function followListed(chatId: ChatId): Promise<() => boolean> {
  // The value changes only when a change of this chat is announced, so a missed announcement shows
  // as an outdated answer. The first look comes before the subscription, so that it isn't taken
  // for a change.
  const arrivals = await startRecordArrivals()
  onTestFinished(() => arrivals.stop())
  arrivals.setForeground(true)
  await arrivals.look()
  let isListed = true
  const read = async () => void (isListed = listChatIds().includes(chatId) && (await ChatReads.sessions({ chatId })).ok)
  onTestFinished(host.publisher.subscribe('record.changed', ({ id }) => void (id === chatId && read())))
  return () => isListed
}
/**
 * Reverses the naming of `trashItem`, and frees the name in the trash for another deletion.
 */
const putBack = (chatId: ChatId) =>
  renameSync(path.join(trash, `${path.basename(path.dirname(chatDir(chatId)))} ${chatId}`), chatDir(chatId))

test.each([0, 20, 120, 200, 260, 400])('a chat that is put back %i ms after it was deleted is listed again', async (ms) => {
  const { chatId } = await newChat()
  await say(chatId, 'user', 'Go')
  const isListed = await followListed(chatId)
  const { promise: isBack, resolve } = Promise.withResolvers<void>()
  const removed = remove(chatId, async (thing) => {
    await trashItem(thing)
    // The work folder can pass through here too, but the wait begins only once the chat's own
    // folder is gone.
    if (thing.real === chatDir(chatId)) setTimeout(() => resolve(putBack(chatId)), ms)
  })
  // Clearing the remains takes 250 ms here. The delays up to 200 ms are shorter than that, and
  // those of 260 and 400 ms are longer, so the chat comes back at different stages of its
  // deletion.
  onTestFinished(chatRemains.from([() => pause(250)]).give())
  await Promise.all([removed, isBack])
  await vi.waitFor(() => expect(isListed()).toBe(true), { timeout: 3000 })
  // Being listed once isn't enough, since the end of the deletion could still take the chat off
  // the list. This wait is longer than the 250 ms of clearing.
  await pause(300)
  expect(isListed()).toBe(true)
})

test('a chat that is put back right after its deletion is listed again, each time', async () => {
  const { chatId } = await newChat()
  await say(chatId, 'user', 'Go')
  const isListed = await followListed(chatId)
  for (let times = 0; times < 2; times++) {
    await remove(chatId)
    // Without this wait, the check after putting the chat back could pass on the old value, before
    // the deletion was noticed at all.
    await vi.waitFor(() => expect(isListed()).toBe(false))
    // Nobody has looked at the folder while it was gone.
    putBack(chatId)
    await vi.waitFor(() => expect(isListed()).toBe(true), { timeout: 3000 })
  }
})
