/*
 * Runs shell commands on disks mounted for the test, inside a watched chat, and compares the noted
 * changes with what the commands did. The order matters: mount, grant and create the files first,
 * then run, then ask for the notes. The first test also takes everything back and compares the
 * texts.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { chat, grant } from '../../file-system/chat-disk.fixture.ts'
import { DISKS, mountDisk, sh } from './disks.fixture.ts'
import { takeBack } from './take-back.fixture.ts'
import { createWatchedChat, inWords } from './watched.fixture.ts'

/**
 * Maps the relative path of each file to its text, without the trash. Empty folders don't show up,
 * so a difference in them goes unnoticed.
 */
const textsIn = (folder: string) =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && !entry.parentPath.includes('.Trash'))
      .map(({ name, parentPath }) => [
        path.relative(folder, path.join(parentPath, name)),
        readFileSync(path.join(parentPath, name), 'utf8'),
      ]),
  )

// On btrfs, `one` and `two` are subvolumes, between which nothing can be renamed. There `mv`
// copies and deletes instead, so no move to `two` is expected. The pattern skips the temporary
// file that `sed -i` renames over `one/1`, but keeps whatever was missed, which then fails the
// test.
test.each(Object.keys(DISKS) as (keyof typeof DISKS)[])(
  'what programs do on a disk with %s can be taken back',
  { tags: 'as-root' },
  async (kind) => {
    const { disk, noted, run } = await createWatchedChat()
    const at = disk.at('Disk')
    mountDisk(kind, at)
    disk.set(chat({ grants: [grant(at)] }))
    if (kind === 'btrfs') sh('btrfs subvolume create one; btrfs subvolume create two', at)
    else sh('mkdir one two', at)
    sh('for i in 1 2 3 4 5 6 7 8; do echo $i > one/$i; done; mkdir one/folder; echo 9 > one/folder/9', at)
    const before = textsIn(at)
    const commands = `sed -i s/1/one/ one/1; mv one/2 one/new; mv one/3 one/4; mv one/5 two; mv one/folder two; rm one/6; echo > two/more`
    expect(await run(`cd ${at}; ${commands}`)).toEqual({ exitCode: 0, said: '' })
    const changes = await noted()
    const moves = inWords(changes, at).filter((words) => /^(?:moved one\/(?!sed)|missed)/.test(words))
    const betweenFolders = ['moved one/5 to two/5', 'moved one/folder to two/folder']
    expect(moves).toEqual(['moved one/2 to one/new', 'moved one/3 to one/4', ...(kind === 'btrfs' ? [] : betweenFolders)])
    takeBack(changes)
    expect(textsIn(at)).toEqual(before)
  },
)

// The kept film must have the inode number from before `rm`: it is still the same file, not a
// second one with its content.
test(
  'what is mounted at two places is noted where the person knows it, and a film that is removed from another disk isn’t copied',
  { tags: 'as-root' },
  async () => {
    const { disk, noted, run } = await createWatchedChat()
    const [data, documents] = [disk.at('Disk'), disk.at('Documents')]
    mountDisk('ext4', data)
    mkdirSync(path.join(data, 'Documents'), { recursive: true })
    mkdirSync(documents)
    sh(`mount --bind ${data}/Documents ${documents}`)
    onTestFinished(() => void spawnSync('umount', ['-l', documents]))
    disk.set(chat({ grants: [grant(documents)] }))
    sh('echo A > letter; echo film > film', documents)
    const { ino } = statSync(path.join(documents, 'film'))
    expect(await run(`cd ${documents}; echo x > letter; rm film`)).toEqual({ exitCode: 0, said: '' })
    const changes = await noted()
    expect(inWords(changes, documents)).toEqual(['changed letter: A', 'removed film: film'])
    const copies = changes.flatMap((change) => ('removed' in change ? statSync(change.original.copy!).ino : []))
    expect(copies).toEqual([ino])
  },
)
