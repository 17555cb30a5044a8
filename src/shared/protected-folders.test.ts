/*
 * Checks which folders must stay where they are, and that their neighbours and contents stay free.
 * The operating system is passed along with each path, so the rules for Mac, Windows and Linux are
 * tested side by side. The tests begin with the system's own folders, then add facts that differ
 * between computers: mounted disks, relocated document folders, the workspace and the folders in
 * which chats work.
 */
import { expect, test } from 'vitest'
import type { OperatingSystem } from './os-conventions.ts'
import { keptInPlaceReason } from './kept-in-place.ts'
import { normalized } from './normalized-path.ts'
import { isProtectedFolder } from './protected-folders.ts'
import { chatWorkFolderIn, tesselwickFolderOf } from './tesselwick-folders.ts'

const listOf = (names: string) => names.split(', ')
const HOMES = { mac: '/Users/ada', windows: 'C:\\Users\\ada', linux: '/home/ada' }

// Each row holds a system, paths that must be protected and paths that must not be. The free ones
// are near misses: `D:\Windows.old` merely begins like a system folder, and `/media/ada/DISK/a` is
// three levels below `/media`, where protection ends at two.
test.each<[OperatingSystem, string[], string[]]>([
  [
    'mac',
    listOf(
      '/, /users/ADA/, /System/Volumes/Data, /System/Volumes/Data/Users/ada, /System/Library/Fonts/a.ttf, ' +
        '/Users/ada/Documents/../Desktop, /Volumes/Disk, /Users/ada/Library/CloudStorage/Box',
    ),
    ['/Users/ada/Notes', '/Volumes/Disk/a', '/Users/ada/Desktop/a', '/System/Volumes/Data/Users/ada/a', '/Applications/A.app'],
  ],
  [
    'windows',
    listOf(
      'D:\\, c:/users/ADA. ., \\\\?\\C:\\Users\\ada\\desktop, \\\\nas\\team, D:\\Windows\\a.dll, ' +
        'E:\\program files, C:\\Users\\ada\\OneDrive - Firm',
    ),
    ['\\\\nas\\team\\a', 'C:\\Users\\ada\\OneDrive - Firm\\a', 'C:\\Users\\ada\\Notes', 'D:\\Windows.old', 'C:\\Users\\ada\\OneDriver'],
  ],
  [
    'linux',
    ['/', '/home/ada/', '/home/ada/a/../Music', '/etc/fstab', '/media/ada/DISK', '/mnt/disk', '/run/user/1000/gvfs/smb-share'],
    ['/home/ada/music', '/home/Ada', '/media/ada/DISK/a', '/mnt/disk/a', '/tmp/a', '/etcetera'],
  ],
])('on %s, the system’s folders cannot be moved, however they are spelled', (os, kept, free) => {
  const facts = { home: HOMES[os], os }
  // Filtering for the wrong results makes a failure list the paths concerned.
  expect(kept.filter((path) => !isProtectedFolder(path, facts))).toEqual([])
  expect(free.filter((path) => isProtectedFolder(path, facts))).toEqual([])
})

test('on Linux, the mount table tells which folders are disks, hold one, or are in one', () => {
  // `/media/data` is itself a mount, so `/media/data/Music` is content of a disk and free,
  // although it is two levels below `/media`. No mount covers `/media/ada/OLD`, so it stays
  // protected.
  const mounts = ['/', '/home/ada/Photos/Server', '/media/data', '/run/user/1000', '/run/user/1000/gvfs']
  const reasonOf = (path: string) => keptInPlaceReason(path, { home: '/home/ada', mounts, os: 'linux' })
  expect(reasonOf('/home/ada/Photos')).toBe('The disk “Server” is mounted in this folder, so you can’t rename or delete it.')
  const kept = ['/media/data', '/media/ada', '/media/ada/OLD', '/home/ada/Photos/Server', '/run/user/1000/gvfs/smb-share']
  expect(kept.filter((path) => !reasonOf(path))).toEqual([])
  const free = ['/media/data/Music', '/home/ada/Photos/Server/a', '/home/ada/Photos/Serve']
  expect(free.filter((path) => reasonOf(path))).toEqual([])
})

test('a folder for documents cannot be moved wherever the computer keeps it, but what is in it can', () => {
  // The last path below has the same name, but isn't the known folder and isn't a standard name,
  // so it is free.
  const facts = { home: 'C:\\Users\\ada', knownFolders: ['C:\\Users\\ada\\OneDrive\\Dokumente'], os: 'windows' } as const
  const paths = ['c:\\users\\ada\\onedrive\\DOKUMENTE', 'C:\\Users\\ada\\OneDrive\\Dokumente\\a', 'C:\\Users\\ada\\Dokumente']
  expect(paths.map((path) => isProtectedFolder(path, facts))).toEqual([true, false, false])
})

test('the workspace, its records, its key folders and their parents are recognised', () => {
  const kindOf = (path: string, os: OperatingSystem = 'mac') => {
    const folder = tesselwickFolderOf(path, { os, workspace: '/Users/ada/Work' })
    return folder?.kind === 'key' ? folder.name : folder?.kind
  }
  const rows = ['/users/ada/work/', '/', '/Users', '/Users/ada/Work/.tesselwick', '/Users/ada/Work/skills', '/Users/ada/Work/Notes']
  expect(rows.map((path) => kindOf(path))).toEqual(['workspace', 'around', 'around', 'private', 'Skills', undefined])
  expect(kindOf('/Users/ada/Work/sub/.tesselwick')).toBeUndefined()
  // Case counts on Linux, whereas the Mac row above accepts `skills` for the same folder.
  expect([kindOf('/Users/ada/Work/skills', 'linux'), kindOf('/Users/ada/Work/Skills', 'linux')]).toEqual([undefined, 'Skills'])
  expect(normalized('a/./b//../c', 'linux')).toBe('/a/c')

  // The home folder also contains this workspace, but the reason about the computer takes
  // precedence.
  const facts = { home: '/home/ada', os: 'linux', workspace: '/home/ada/Big/Work' } as const
  expect(keptInPlaceReason('/home/ada/Big', facts)).toContain('Your Tesselwick workspace is in this folder')
  expect(keptInPlaceReason('/home/ada', facts)).toContain('belongs to your computer')
  expect(keptInPlaceReason('/home/ada/Big/a', facts)).toBeUndefined()
})

test('the folders in which chats work cannot be moved, but what is in them and beside them can', () => {
  const home = 'C:\\Users\\ada'
  // Here a chat's folder is one whose path ends in `tour`. The folders above it are kept too, but
  // not `own` beside it.
  const chatWork = { folders: [chatWorkFolderIn(home)], isOfChat: (folder: string) => folder.endsWith('tour') }
  const reasonOf = (path: string) => keptInPlaceReason(`${home}\\.tesselwick\\${path}`, { chatWork, home, os: 'windows' })
  for (const kept of ['work', 'WORK\\choir', 'work\\choir\\tour']) expect(reasonOf(kept)).toContain('A chat works in this folder')
  for (const free of ['work\\choir\\own', 'work\\choir\\tour\\a.txt']) expect(reasonOf(free)).toBeUndefined()
})
