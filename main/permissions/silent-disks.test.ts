/*
 * Checks with real mounts that permissions hold while a disk is silent or gone. Both tests need
 * root and plug `findOnDisk` into the disk lookup until they finish. The first opens folders on a
 * silent mount and follows them through places, reach, rules, file tools and a settings change.
 * The second mounts and unmounts an image at one folder, and compares the level that the rules
 * give with what a save really does.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { mountSilent } from '../base/disks/mount-silent.fixture.ts'
import { hearDisks, lookingAtDisks } from '../base/disks/silent-disks.ts'
import { createDisk } from '../files/disk/disk.ts'
import { findOnDisk } from '../files/disk/find-on-disk.ts'
import { writeText } from '../files/text/text-files.ts'
import { chat, CHAT, createChatDisk, grant, rule } from '../shell/file-system/chat-disk.fixture.ts'
import { toolFs } from '../shell/file-system/tool-fs.ts'
import { withFolderLevel } from './folder-level.ts'
import { folderReach } from './grants/folder-reach.ts'
import { placePaths } from './places/places.ts'
import { folderAsk } from './rules/folder-refusals.ts'
import { reachOf } from './rules/reach.ts'
import { updatePermissionSettings } from './settings.ts'

test('a disk that never answers is left out, keeps its rules, and holds nobody up', { tags: 'as-root' }, async () => {
  const disk = createChatDisk()
  onTestFinished(lookingAtDisks.from(findOnDisk).give())
  const [server, linked, fine] = ['Server', 'Linked', 'Fine'].map((name) => disk.at(name))
  mkdirSync(fine)
  mountSilent(server)
  const work = path.join(server, 'Work')
  // Making a link only stores its target, so this returns even though the target's disk is silent.
  symlinkSync(work, linked)
  const folders = [work, linked, fine].map((folder) => rule(folder, 'allow'))
  // `linked` has a rule but no grant, so both ways of opening a folder meet the silent disk.
  disk.set({ ...chat({ grants: [work, fine].map((folder) => grant(folder)) }), folders })

  expect(placePaths().find(({ id }) => id === 'drives')?.paths).toContain(server)
  const reach = Object.keys(await folderReach(CHAT))
  expect([work, linked, fine].map((folder) => reach.includes(folder))).toEqual([false, false, true])
  const layout = await disk.layout()
  const { rules } = layout
  // All three folders are set to 'allow', so a 'never' here can only come from the silent disk.
  const levels = [work, linked, fine].map((folder) => reachOf(rules, path.join(folder, 'a.txt'), 'read').level)
  expect(levels).toEqual(['never', 'never', 'allow'])
  expect(folderAsk({ hostPath: work, rules, shown: String })).toMatchObject({ why: expect.stringContaining('isn’t answering') })
  const tools = await toolFs(layout)
  symlinkSync(server, path.join(disk.work, 'server'))
  const file = path.posix.join(layout.chat.shellRoot, 'server/a.txt')
  expect(await tools.fs.readFile(file).catch((error: unknown) => tools.failure(error, file))).toMatchObject({
    error: { message: expect.stringContaining("doesn't answer at the moment") },
  })
  // Closes a folder while its disk is silent. The other two rules must survive in their order,
  // including the one for `work`.
  const changed = await updatePermissionSettings((settings) => withFolderLevel(settings, linked, 'never'))
  expect(changed.folders.map(({ level }) => level)).toEqual(['allow', 'never', 'allow'])

  // A command can move thousands of files, and each waits for this.
  const start = performance.now()
  // Twenty calls in under 2000 ms leave less than 100 ms for each on average.
  for (let times = 0; times < 20; times++) await hearDisks()
  expect(performance.now() - start).toBeLessThan(2000)
})

test(
  'nobody writes into the empty folder that an unplugged disk leaves, and everybody on the disk once it is back',
  { tags: 'as-root' },
  async () => {
    const disk = createChatDisk()
    onTestFinished(lookingAtDisks.from(findOnDisk).give())
    const [image, server] = [disk.at('image'), disk.at('Server')]
    execFileSync('truncate', ['-s', '16M', image])
    execFileSync('mkfs.ext4', ['-q', image])
    mkdirSync(server)
    const plug = () => execFileSync('mount', ['-o', 'loop', image, server])
    // Unlike `execFileSync`, `spawnSync` doesn't throw when the command fails, so a disk that is
    // already unmounted doesn't break the cleanup.
    onTestFinished(() => void spawnSync('umount', [server]))
    disk.set(chat({ grants: [grant(server)] }))
    // Fetches the layout on every call, because rules kept from an earlier call would still
    // describe the earlier mounts.
    const level = async () => {
      await folderReach(CHAT)
      return reachOf((await disk.layout()).rules, path.join(server, 'Letters/a.md'), 'write').level
    }
    const looks = createDisk()
    onTestFinished(looks.end)
    const services = { disk: looks, platform: process.platform, viewRule: () => ({ refused: [], viewable: [], work: [] }) }
    const save = () => writeText({ path: path.join(server, 'a.md'), content: 'Dear Ann' }, services)
    plug()
    // On a busy computer, the disk may seem silent at first.
    await expect.poll(level, { timeout: 20_000 }).toBe('allow')
    execFileSync('umount', [server])
    expect(await level()).toBe('never')
    await expect(save()).rejects.toMatchObject({ code: 'ENODEV' })
    // With the disk unmounted, this lists the bare folder beneath, where a stray `a.md` would
    // show.
    expect(readdirSync(server)).toEqual([])
    plug()
    expect(await save()).toMatchObject({ ok: true })
    // Nothing was granted again, so the old grant has to count once more.
    await expect.poll(level, { timeout: 20_000 }).toBe('allow')
  },
)
