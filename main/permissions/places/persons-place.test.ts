import { mkdirSync, renameSync, rmSync, symlinkSync, utimesSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { chat, createChatDisk, grant } from '../../shell/file-system/chat-disk.fixture.ts'
import { atPersonsPlace, noteShown } from './persons-place.ts'

const save = (file: string) => atPersonsPlace(file, ({ at }) => writeFile(at, 'new'), { follow: true })

test('what the person saves goes through their own links, and through an agent’s only to what they have seen there', async () => {
  const disk = createChatDisk()
  disk.set(chat({ grants: [grant(disk.at('work'))] }))
  const [documents, work] = [disk.at('elsewhere/documents'), disk.at('work')]
  for (const folder of [documents, work, disk.at('Tesselwick/Files'), disk.at('other'), disk.at('.config/autostart')])
    mkdirSync(folder, { recursive: true })
  symlinkSync(documents, disk.at('Documents'))
  await save(disk.at('Documents/a.txt'))
  symlinkSync(disk.home, `${disk.root}/sam`)
  await save(`${disk.root}/sam/Documents/b.txt`)
  expect([disk.read(`${documents}/a.txt`), disk.read(`${documents}/b.txt`)]).toEqual(['new', 'new'])

  // Another chat's agent may write in this folder. The link is old, and only its folder is new.
  disk.write(disk.at('other/settings'), 'own')
  symlinkSync(disk.at('other/settings'), disk.at('made'))
  utimesSync(disk.at('other/settings'), 0, 0)
  renameSync(disk.at('made'), `${work}/notes.txt`)
  await expect(save(`${work}/notes.txt`)).rejects.toThrow('somewhere else')
  symlinkSync(disk.at('other'), `${work}/out`)
  await expect(save(`${work}/out/new.txt`)).rejects.toThrow('somewhere else')
  noteShown(`${work}/out`, disk.at('other'))
  await save(`${work}/out/settings`)
  expect(disk.read(disk.at('other/settings'))).toBe('new')

  // What was shown there was another place.
  rmSync(`${work}/out`)
  symlinkSync(documents, `${work}/out`)
  await expect(save(`${work}/out/a.txt`)).rejects.toThrow('somewhere else')
  noteShown(`${work}/out`, disk.at('.config/autostart'))
  rmSync(`${work}/out`)
  symlinkSync(disk.at('.config/autostart'), `${work}/out`)
  await expect(save(`${work}/out/a.desktop`)).rejects.toThrow('somewhere else')

  rmSync(`${work}/out`)
  symlinkSync(disk.at('Tesselwick/Files'), `${work}/out`)
  await save(`${work}/out/a.txt`)
  expect(disk.read(disk.at('Tesselwick/Files/a.txt'))).toBe('new')
})
