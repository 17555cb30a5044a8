/*
 * Checks which files in the computer's `/tmp` a chat can reach, when each chat has a temporary
 * folder of its own under that name. Every test prepares a disk with `openChat`, changes rules or
 * names places, and then reads and writes through a file system from `fsOf`. Real files are
 * checked beside it with `disk` or `existsSync`, which shows whether a write reached the
 * computer's folder or stayed in the chat's.
 */
import { existsSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { expect, onTestFinished, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { chat, CHAT, createChatDisk, grant, rule } from '../file-system/chat-disk.fixture.ts'
import { shellFs } from '../file-system/shell-fs.ts'
import { hideNamedInTemp, keepMadeInTemp, keepNamedInTemp, placesNamed, showNamedInTemp } from './named-in-temp.ts'
import { chatNativeReach, sessionLayout } from './session-layout.ts'

/** A chat with its own temporary folder, and files of others in the computer's. */
function openChat() {
  // `chatsHaveOwnTemp` is false while `tempFolders` is set, so it is cleared to give chats their
  // own folder. Each call of `fsOf` builds a new layout, so call it again after a change of rules.
  const disk = createChatDisk()
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { tempFolders: undefined }))
  const computers = mkdtempSync('/tmp/others-')
  onTestFinished(() => rmSync(computers, { force: true, recursive: true }))
  const fsOf = async (chatId: ChatId) => (await shellFs(await sessionLayout({ chatId }))).fs
  return { computers, disk, fsOf, at: (name: string) => path.join(computers, name) }
}

test('no chat sees what other chats and programs have in /tmp', async () => {
  const { at, disk, fsOf } = openChat()
  writeFileSync(at('secret'), 'SECRET')
  // The process number keeps a file of another run from upsetting the last check, which looks in
  // the real `/tmp`.
  const mine = `mine-${process.pid}`
  const [one, other] = [await fsOf(CHAT), await fsOf('another-chat' as ChatId)]
  await one.writeFile(`/tmp/${mine}`, 'mine')
  expect(await one.readFile(`/var/tmp/${mine}`)).toBe('mine')
  const { ownTemp = '' } = await disk.layout()
  // The links try a detour through the work folder: one leads to the chat's own folder by its real
  // path, the other to a file in the computer's.
  symlinkSync(path.join(ownTemp, mine), path.join(disk.work, 'to-another'))
  symlinkSync(at('secret'), path.join(disk.work, 'to-computers'))
  for (const name of [`/tmp/${mine}`, path.join(ownTemp, mine), path.join(disk.work, 'to-another')])
    await expect(other.readFile(name)).rejects.toThrow(/ENOENT|EACCES/)
  for (const name of [at('secret'), path.join(disk.work, 'to-computers')]) await expect(one.readFile(name)).rejects.toThrow('ENOENT')
  expect(existsSync(`/tmp/${mine}`)).toBe(false)
})

test('a path that the person names in the computer’s own /tmp keeps working with its surroundings, and closed folders stay closed', async () => {
  const { at, disk, fsOf } = openChat()
  // Each file contains its own name, so that the results of reading can be compared with the list
  // of names.
  for (const name of ['project/src/main.c', 'project/Makefile', 'closed/plan.txt', 'two words.txt', 'shots/other.png'])
    disk.write(at(name), name)
  // The person names this link, but it leads to a key outside the temporary folder, so it must not
  // open the key.
  symlinkSync(disk.write(disk.at('.ssh/id_ed25519'), 'KEY'), at('link'))
  disk.set({ folders: [rule(at('closed'), 'never')] })
  const words = `Look at ${at('project/src/main.c')}:12, "${at('two words.txt')}" and ${at('link')}, not ${at('closed/plan.txt')}.`
  // The line number, quotes, comma and final period around the paths aren't part of them.
  expect(placesNamed(words)).toEqual(['project/src/main.c', 'two words.txt', 'link', 'closed/plan.txt'].map(at))
  await keepNamedInTemp(CHAT, placesNamed(words))
  // A server works for other chats too, and an agent can tell it what to answer.
  const running = await fsOf(CHAT)
  // The pause puts the files written so far clearly before `begunAt`. Of the three places in the
  // answer, only `shots/one.png` is newer and gets opened.
  await sleep(50)
  const begunAt = Date.now()
  disk.write(at('shots/one.png'), 'shots/one.png')
  await keepMadeInTemp(
    CHAT,
    JSON.stringify({ saved: `file://${at('shots/one.png')}`, others: [at('shots/other.png'), at('shots')] }),
    begunAt,
  )
  // `running` was opened before this file existed and must find it all the same.
  expect(await running.readFile(at('shots/one.png'))).toBe('shots/one.png')

  const fs = await fsOf(CHAT)
  const read = (name: string) => fs.readFile(at(name)).catch(() => 'nothing')
  const names = ['project/Makefile', 'two words.txt', 'shots/one.png', 'shots/other.png', 'link', 'closed/plan.txt']
  // Nobody named `project/Makefile`. It is readable because naming `project/src/main.c` opens the
  // whole `project` folder, whereas `shots/one.png` doesn't open its neighbor.
  expect(await Promise.all(names.map(read))).toEqual([...names.slice(0, 3), 'nothing', 'nothing', 'nothing'])
  expect((await chatNativeReach({ chatId: CHAT }))?.temp?.kept).toEqual(
    expect.arrayContaining(['project', 'two words.txt', 'shots/one.png'].map(at)),
  )
  await fs.writeFile(at('two words.txt'), 'changed')
  expect(disk.read(at('two words.txt'))).toBe('changed')
  // Nothing remains of a deleted file's name.
  rmSync(at('two words.txt'))
  expect(await (await fsOf(CHAT)).exists(at('two words.txt'))).toBe(false)
})

test('a chat that was given all of the computer’s /tmp works there', async () => {
  const { at, disk, fsOf } = openChat()
  disk.set(chat({ grants: [grant('/tmp')] }))
  await (await fsOf(CHAT)).writeFile(at('new.txt'), 'new')
  expect(disk.read(at('new.txt'))).toBe('new')
  // With all of `/tmp` granted, there is no separate folder to describe.
  expect((await chatNativeReach({ chatId: CHAT }))?.temp).toBeUndefined()
})

test('files that the person saves to /tmp are found there, and deleted with the chat', async () => {
  const { computers, disk, fsOf } = openChat()
  // Both files lie beside the `computers` folder, not in it, so its cleanup doesn't cover them.
  const [report, others] = [`${computers}.pdf`, `${computers}.txt`]
  onTestFinished(() => [report, others].forEach((file) => rmSync(file, { force: true })))
  // Neither file exists yet when it is named, so the agent's versions go to the chat's own folder.
  // That leaves the name `others` free for somebody else to take.
  await keepNamedInTemp(CHAT, [report, others])
  const fs = await fsOf(CHAT)
  for (const file of [report, others]) await fs.writeFile(file, 'by the agent')
  disk.write(others, 'by somebody else')
  showNamedInTemp(CHAT)
  // A name that is already taken in the computer's folder keeps its content.
  expect([report, others].map(disk.read)).toEqual(['by the agent', 'by somebody else'])
  // The file still belongs to the chat.
  await (await fsOf(CHAT)).writeFile(report, 'better')
  // The later write shows up without another call of `showNamedInTemp`, so what the person sees
  // can't be a copy made at that time.
  expect(disk.read(report)).toBe('better')
  hideNamedInTemp(CHAT)
  // Only the chat's own file disappears; the one by somebody else stays.
  expect([report, others].map((file) => existsSync(file))).toEqual([false, true])
})
