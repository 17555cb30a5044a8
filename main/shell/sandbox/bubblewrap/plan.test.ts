/*
 * Checks the mount planner against disks that exist only in memory, so a test never touches real
 * files or starts a program. Paths become a `DiskView` through `diskOf`, `plan` fills in what a
 * test leaves out, and `told` shortens the resulting mounts to strings. These are mostly compared
 * as whole lists, so the order of mounts counts as much as their access. The larger cases push the
 * planner past its limits, to see what it gives up first and what it reports as narrowed.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import type { HeldPlace } from '../held-places.ts'
import { planMounts, type DiskView, type Mount, type PlaceKind, type Told } from './plan.ts'

/** A disk with these files and the folders around them. A path that ends with a slash is a folder. */
function diskOf(places: Record<string, PlaceKind> | string[]): DiskView {
  // The order of insertion matters, since `usedAt` takes it for time. Setting a key again changes
  // its kind but keeps its position, so a folder is as old as the first path that brought it in.
  const kinds = new Map<string, PlaceKind>([['/', 'folder']])
  for (const [given, kind] of Array.isArray(places) ? places.map((place) => [place, 'file'] as const) : Object.entries(places)) {
    const place = given.replace(/\/$/, '')
    kinds.set(place, given.endsWith('/') ? 'folder' : kind)
    for (let folder = path.dirname(place); folder !== '/'; folder = path.dirname(folder)) kinds.set(folder, 'folder')
  }
  // The root is its own `dirname` and so lands in its own group. `list` has to drop it there, or
  // the root would contain itself.
  const inFolder = Map.groupBy(kinds, ([place]) => path.dirname(place))
  return {
    kindAt: (place) => kinds.get(place),
    list: (folder) =>
      (inFolder.get(folder) ?? []).flatMap(([place, kind]) => (place === '/' ? [] : [{ name: path.basename(place), kind }])),
    // Only folders from here down can become `listed`. `/home` and the root never do, which keeps
    // them out of the expected mounts.
    isReplaceable: (folder) => folder.startsWith('/home/me'),
    // Later ones were used later.
    usedAt: (place) => Array.from(kinds.keys()).indexOf(place),
  }
}

/**
 * `others` comes after the spread, so its empty lists stand in for whatever a test doesn't give.
 */
const plan = (told: Partial<Told> & Pick<Told, 'disk'>) =>
  planMounts({ places: [], ...told, others: { folders: [], own: [], sockets: [], ...told.others } })
const place = (access: HeldPlace['access'], at: string): HeldPlace => ({ path: at, access })
const told = (mounts: Mount[]) =>
  mounts.map((mount) =>
    mount.access === 'listed'
      ? `${mount.at} listed`
      : mount.access === 'closed'
        ? `${mount.at} ${mount.as}`
        : `${mount.at} ${mount.access}${mount.from === mount.at ? '' : ` ${mount.from}`}`,
  )

test('each place gets its access with the fewest mounts, and the folders above it cannot be moved away', () => {
  const disk = diskOf(['/home/me/work/deep/closed/a', '/home/me/.ssh/id', '/home/me/data/open/b', '/home/me/data/key'])
  const places = [
    place('read', '/home/me'),
    place('write', '/home/me/work'),
    place('closed', '/home/me/work/deep/closed'),
    place('closed', '/home/me/.ssh'),
    place('closed', '/home/me/data'),
    place('closed', '/home/me/data/key'),
    place('read', '/home/me/data/open'),
    place('write', '/home/me/gone'),
  ]
  // `data/key` needs no mount because `data` around it is closed already, and `gone` gets none
  // because nothing lies there. `work/deep` is mounted on itself since `work` is writable:
  // otherwise a program could move it, and the closed folder with it.
  expect(told(plan({ disk, places }).mounts)).toEqual([
    '/home/me listed',
    '/home/me/work write',
    '/home/me/.ssh folder',
    '/home/me/data passage',
    '/home/me/data/open read',
    '/home/me/work/deep write',
    '/home/me/work/deep/closed folder',
  ])
})

test('instead of /tmp, a program has the chat’s own folder with its kept files, and nothing of other programs', () => {
  const disk = diskOf({
    '/data/temp/': 'folder',
    '/var/tmp/': 'folder',
    '/data/temp/taken': 'link',
    '/tmp/given/file': 'file',
    '/tmp/given/closed/file': 'file',
    '/tmp/one.pdf': 'file',
    '/tmp/taken/file': 'file',
    '/tmp/other/secret': 'file',
    '/tmp/agent/1.sock': 'socket',
    '/srv/db/socket': 'socket',
  })
  const temp = {
    folder: '/data/temp',
    standsFor: ['/tmp', '/var/tmp'],
    kept: [place('write', '/tmp/given'), place('read', '/tmp/one.pdf'), place('read', '/tmp/taken/file')],
  }
  const places = [place('closed', '/data'), place('closed', '/tmp/given/closed'), place('closed', '/tmp/other')]
  const { mountPoints, mounts } = plan({
    disk,
    places,
    temp,
    others: { sockets: ['/tmp/agent/1.sock', '/srv/db/socket'], folders: [], own: [] },
  })
  // `/tmp/other` and the agent socket need no mounts: once `/data/temp` stands at `/tmp`, the
  // computer's own entries there are out of sight. `/srv/db` holds only a socket, so the whole
  // folder is replaced by an empty one.
  expect(told(mounts)).toEqual([
    '/data folder',
    '/tmp write /data/temp',
    '/var/tmp write /data/temp',
    '/tmp/given write',
    '/tmp/one.pdf read',
    '/srv/db empty',
    '/tmp/given/closed folder',
  ])
  // `/tmp/taken/file` has neither a mount nor a mount point, because a link already lies at
  // `/data/temp/taken` and is left as it is.
  expect(mountPoints).toEqual([
    { place: '/data/temp/given', isFolder: true },
    { place: '/data/temp/one.pdf', isFolder: false },
  ])
})

test('sockets of other programs are closed by all their names', () => {
  const disk = diskOf({
    '/home/me/app/main.sock': 'socket',
    '/home/me/app/settings': 'file',
    '/home/me/.run/agent': 'socket',
    '/home/me/shared/me@server': 'socket',
    '/home/me/shared/notes': 'file',
    '/home/me/closed/socket': 'socket',
    '/home/me/work/own.sock': 'socket',
  })
  const sockets = ['app/main.sock', '.run/agent', 'shared/me@server.x7Gq', 'closed/socket', 'work/own.sock', 'gone/x'].map(
    (name) => `/home/me/${name}`,
  )
  const places = [place('closed', '/home/me/closed'), place('write', '/home/me/work')]
  const { mounts } = plan({ disk, places, others: { sockets, folders: [], own: ['/home/me/work'] } })
  // `app` and `shared` are mounted because the closed folder makes `/home/me` listed, not because
  // of their sockets. Each also holds a file, so only the socket in it is closed, while `.run` is
  // closed as a whole.
  expect(told(mounts)).toEqual([
    '/home/me listed',
    '/home/me/closed folder',
    '/home/me/work write',
    '/home/me/.run empty',
    '/home/me/app read',
    '/home/me/shared read',
    '/home/me/app/main.sock socket',
    '/home/me/shared/me@server socket',
  ])
})

test.each([
  [300, 301, []],
  [4000, 1, [{ folder: '/work', access: 'read', because: { place: '/work/link', isLink: true } }]],
])('a folder with %i files that must keep a link needs %i mounts', (files, count, narrowed) => {
  const names = Array.from({ length: files }, (_name, index) => [`/work/${index}`, 'file'] as const)
  const disk = diskOf({ ...Object.fromEntries(names), '/work/link': 'link', '/work/own/file': 'file' })
  const places: HeldPlace[] = [place('write', '/work'), place('write', '/work/own'), { path: '/work/link', access: 'read', stays: 'link' }]
  // `/work` turns read-only, which needs no mount on a disk that is read-only anyway. Exactly 300
  // files still fit the limit for one folder, and with `/work/own` that makes 301 mounts. Of 4,000
  // files none is mounted, and only `/work/own` remains.
  const made = plan({ disk, places })
  expect(made.mounts).toHaveLength(count)
  expect(made.narrowed).toEqual(narrowed)
  expect(told(made.mounts)).toContain('/work/own write')
})

test('5,000 closed places stay closed, together with the folder around them if there are too many, and open places inside stay open', () => {
  const closed = Array.from({ length: 5000 }, (_name, index) => `/home/me/projects/${index}/.env`)
  const disk = diskOf([...closed, '/home/me/projects/chat/own', '/home/me/notes', '/home/me/.ssh/id'])
  const places = [...closed, '/home/me/.ssh'].map((at) => place('closed', at))
  // `/home/me` holds 5,001 closed places and `projects` 5,000, but the innermost crowded folder is
  // chosen, so `.ssh` and `notes` keep their own mounts.
  const { mounts, narrowed } = plan({ disk, places: [...places, place('write', '/home/me/projects/chat')] })
  expect(told(mounts)).toEqual([
    '/home/me listed',
    '/home/me/.ssh folder',
    '/home/me/projects passage',
    '/home/me/notes read',
    '/home/me/projects/chat write',
  ])
  expect(narrowed).toEqual([{ folder: '/home/me/projects', access: 'closed', because: { closedPlaces: 5000 } }])
})

test('of 5,000 files that were opened one by one, programs reach the latest, and a closed file among them stays closed', () => {
  const files = Array.from({ length: 5000 }, (_name, index) => `${index}.jpg`)
  const [photos, key] = ['/home/me/Photos', '/home/me/Photos/key']
  const all = files.map((name) => `${photos}/${name}`)
  const places = [place('read', '/home/me'), ...all.map((at) => place('write', at)), place('closed', key)]
  // Two listed folders, 5,000 files and the key make 5,003 mounts, 4,003 over the limit. The files
  // opened first give way, and 997 stay writable. The others could then be shown read-only, but no
  // room is left, so they are reported twice: as not writable and as missing.
  const { mounts, narrowed } = plan({ disk: diskOf([...all, key]), places })
  expect(told(mounts)).toEqual(['/home/me listed', `${photos} listed`, ...all.slice(4003).map((at) => `${at} write`), `${key} file`])
  expect(narrowed).toEqual([
    { folder: photos, access: 'read', because: { openedFiles: 4003 } },
    { folder: photos, access: 'missing', because: { missing: files.slice(0, 4003) } },
  ])
})

test('of crowded folders with closed places in them, programs see folders, then dot files, then what was used last', () => {
  const many = (count: number, name: (index: number) => string) => Array.from({ length: count }, (_name, index) => name(index))
  const disk = diskOf([
    ...many(400, (index) => `/home/me/old-${index}`),
    ...many(40, (index) => `/home/me/.dot-${index}`),
    ...many(60, (index) => `/home/me/folder-${index}/file`),
    '/home/me/.netrc',
  ])
  const places = [place('closed', '/home/me/.netrc')]
  // `/home/me` has 500 entries besides `.netrc`, and one folder shows at most 300. The 60 folders
  // and 40 dot files go first, which leaves 200 for the `old` files with the highest numbers.
  const one = plan({ disk, places })
  const seen = one.mounts.flatMap(({ at }) => at.match(/old-\d+|dot|folder/)?.[0] ?? [])
  expect([seen.filter((name) => name === 'dot').length, seen.filter((name) => name === 'folder').length]).toEqual([40, 60])
  // Sorting as text works here because all these numbers have three digits.
  expect(seen.filter((name) => name.startsWith('old')).toSorted()).toEqual(many(200, (index) => `old-${index + 200}`))
  expect(one.narrowed).toEqual([{ folder: '/home/me', access: 'missing', because: { missing: many(200, (index) => `old-${index}`) } }])
  // However many files the person has opened, and however many folders hold closed places, none is open as a whole.
  const folders = many(10, (index) => `/home/me/f${index}`)
  const files = folders.flatMap((folder) => many(200, (index) => `${folder}/${index}`))
  const opened = many(900, (index) => `/home/me/photos/${index}`)
  // Without entries there are 921 mounts: 11 listed folders, 10 keys and 900 opened files. That
  // leaves room for 79 entries where 300 are reserved, so 221 opened files give way.
  const all = plan({
    disk: diskOf([...files, ...opened, ...folders.map((folder) => `${folder}/key`)]),
    places: [...folders.map((folder) => place('closed', `${folder}/key`)), ...opened.map((at) => place('write', at))],
  })
  expect(all.mounts.length).toBe(1000)
  for (const folder of folders) {
    expect(told(all.mounts)).toContain(`${folder} listed`)
    // The 300 entries are dealt out in turns. `photos` takes one, and the ten folders share 299,
    // so each shows 29 or 30.
    expect(all.mounts.filter(({ access, at }) => access === 'read' && path.dirname(at) === folder).length).toBeGreaterThan(28)
  }
})
