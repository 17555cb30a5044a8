import { execFileSync, spawnSync } from 'node:child_process'
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { removeHeld } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { expect, onTestFinished, test } from 'vitest'
import { removeTree } from '../../base/files/remove-tree.ts'
import { createTestActions, fillFolder, temporaryFolder } from './file-actions.fixture.ts'

/** A stick with its own file system that can be unplugged. */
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

test('names and links that a stick can’t hold stay behind, and the rest of their folder is copied', { tags: 'as-root' }, async () => {
  const { actions, undo } = createTestActions()
  const at = fillFolder(temporaryFolder(), 'songs/a.txt', 'songs/b:c.txt', 'songs/in/what?/d.txt', 'songs/in/e.txt', '10:30.txt')
  symlinkSync('a.txt', at('songs/link'))
  const { at: on } = stick('exfat', at('Stick'))
  const { failure, stayed } = await actions.placeInto({ op: 'copy', folder: on(''), paths: [at('songs'), at('10:30.txt')] })
  expect(stayed).toContain('“b:c.txt” stayed behind: its disk can’t have “:” in a name.')
  expect(stayed).toContain('“what?” stayed behind: its disk can’t have “?” in a name.')
  expect(stayed).toContain('“link” stayed behind: its disk can’t hold links.')
  expect(failure).toContain('“10:30.txt” couldn’t be copied: its disk can’t have “:” in a name.')
  expect(readdirSync(on('songs'), { encoding: 'utf8', recursive: true }).toSorted()).toEqual(['a.txt', 'in', 'in/e.txt'])
  const unfit = { message: '“a:b” doesn’t work here: its disk can’t have “:” in a name.' }
  await expect(actions.rename({ path: on('songs'), name: 'a:b' })).rejects.toMatchObject(unfit)
  await expect(actions.newFolder({ folder: on(''), name: 'a:b' })).rejects.toMatchObject(unfit)
  await undo()
  expect(existsSync(on('songs'))).toBe(false)
})
