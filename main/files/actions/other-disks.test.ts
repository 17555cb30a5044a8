import { execFileSync, spawnSync } from 'node:child_process'
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { removeHeld } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { expect, onTestFinished, test } from 'vitest'
import { removeTree } from '../../base/files/remove-tree.ts'
import { createTestActions, fillFolder, temporaryFolder } from './file-actions.fixture.ts'

/** A stick with its own file system that can be unplugged. `exfat` needs the package `exfat-fuse`. */
function stick(kind: 'exfat' | 'ext4', at: string) {
  mkdirSync(at, { recursive: true })
  const image = path.join(temporaryFolder(), 'stick')
  writeFileSync(image, '')
  truncateSync(image, 64 * 1024 * 1024)
  execFileSync(`mkfs.${kind}`, kind === 'ext4' ? ['-q', image] : [image])
  const devices: string[] = []
  /** As another device each time. */
  const plug = () => {
    devices.unshift(execFileSync('losetup', ['--find', '--show', image], { encoding: 'utf8' }).trim())
    execFileSync('mount', ['-t', kind === 'ext4' ? kind : 'exfat-fuse', devices[0], at])
  }
  const unplug = () => execFileSync('umount', [at])
  onTestFinished(() => {
    spawnSync('umount', ['--lazy', at])
    for (const device of devices) spawnSync('losetup', ['--detach', device])
  })
  plug()
  return { at: (name: string) => path.join(at, name), plug, unplug }
}

test('a folder in which a disk is mounted is neither trashed nor deleted for good', { tags: 'as-root' }, async () => {
  const { actions } = createTestActions()
  const folder = temporaryFolder()
  const at = fillFolder(folder, 'Photos/a.jpg')
  const server = stick('ext4', at('Photos/Server'))
  writeFileSync(server.at('b.jpg'), 'b')
  const reason = 'The disk “Server” is mounted in this folder, so you can’t rename or delete it.'
  await expect(actions.trash({ path: at('Photos') })).rejects.toMatchObject({ code: 'PROTECTED', message: reason })
  expect(() => removeHeld(at('Photos'))).toThrow('the disk “Server” is mounted in it')
  await expect(removeTree(at('Photos'))).rejects.toThrow('the disk “Server” is mounted in it')
  expect([existsSync(at('Photos/a.jpg')), existsSync(server.at('b.jpg'))]).toEqual([true, true])
  await actions.trash({ path: server.at('b.jpg') })
  server.unplug()
  await actions.trash({ path: at('Photos') })
})

test.each(['exfat', 'ext4'] as const)(
  'what was done on an %s stick can be undone after it was unplugged',
  { tags: 'as-root' },
  async (kind) => {
    const { actions, undo } = createTestActions()
    const at = fillFolder(temporaryFolder(), 'a.txt', 'b.txt', 'songs/1.txt', 'songs/2.txt')
    const { at: on, plug, unplug } = stick(kind, at('Stick'))
    for (const name of ['old.txt', 'gone.txt', 'other.txt']) writeFileSync(on(name), name)
    mkdirSync(on('sub'))
    mkdirSync(on('folder'))
    await actions.rename({ path: on('old.txt'), name: 'new.txt' })
    await actions.trash({ path: on('gone.txt') })
    await actions.placeInto({ op: 'move', folder: on('sub'), paths: [on('other.txt'), on('folder')] })
    const copied = await actions.placeInto({ op: 'copy', folder: on('sub'), paths: [at('a.txt'), at('b.txt'), at('songs')] })
    unplug()
    const ofCopy = { journalId: copied.journalId! }
    await expect(undo(ofCopy)).rejects.toMatchObject({ message: 'Its disk isn’t connected.' })
    plug()
    appendFileSync(on('sub/songs/1.txt'), '!')
    expect(await undo(ofCopy)).toMatchObject({ kind: 'copy', stays: '“songs” has been changed since it was copied, so it stays.' })
    expect(readdirSync(on('sub')).toSorted()).toEqual(['folder', 'other.txt', 'songs'])
    expect((await undo()).paths).toEqual([on('other.txt'), on('folder')])
    await undo()
    expect(readFileSync(on('gone.txt'), 'utf8')).toBe('gone.txt')
    expect((await undo()).path).toBe(on('old.txt'))
  },
)
