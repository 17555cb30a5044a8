import { cpSync, mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createLocalFiles } from '@tesselwick/desktop/chromium/partitions/local-files.ts'
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { expect, onTestFinished, test } from 'vitest'
import { openPageNames } from './page-names.ts'

const SECRET = Buffer.alloc(32, 'a')

/** A home folder with pages, and the origins under which a browser would keep what they store. */
function openHome() {
  const root = realpathSync(mkdtempSync(path.join(tmpdir(), 'page-names-')))
  onTestFinished(() => rmSync(root, { recursive: true, force: true }))
  const at = (name: string) => path.join(root, 'home', name)
  const downloads = at('Downloads')
  const write = (...names: string[]) => {
    for (const name of names) {
      mkdirSync(path.dirname(at(name)), { recursive: true })
      writeFileSync(at(name), name)
    }
  }
  const originIn = (files: ReturnType<typeof createLocalFiles>, name: string) => new URL(files.loadedAddress(fileUrlOf(at(name)))).origin
  const start = (profile = 'profile') => {
    const names = openPageNames(path.join(root, profile, 'local-pages.json'))
    const files = createLocalFiles(SECRET, downloads, names.nameOf)
    return { ...names, files, originOf: (name: string) => originIn(files, name) }
  }
  const plain = createLocalFiles(SECRET, downloads)
  return {
    at,
    move: (from: string, to: string) => renameSync(at(from), at(to)),
    root,
    start,
    write,
    firstOrigin: (name: string) => originIn(plain, name),
  }
}

test('a folder’s pages keep what they stored when it or a folder above is renamed, and no other folder ever gets that', () => {
  const { at, firstOrigin, move, start, write } = openHome()
  write('Plans/Büro 1/a.html', 'Plans/Other/a.html')
  const { files, originOf } = start()
  const first = originOf('Plans/Büro 1/a.html')
  expect(first).toBe(firstOrigin('Plans/Büro 1/a.html'))
  move('Plans/Büro 1', 'Plans/Home')
  // Another folder gets the name before anybody has opened the first one again.
  move('Plans/Other', 'Plans/Büro 1')
  const second = originOf('Plans/Büro 1/a.html')
  expect(originOf('Plans/Home/a.html')).toBe(first)
  move('Plans', 'Mine')
  const again = start()
  expect(['Home', 'Büro 1'].map((name) => again.originOf(`Mine/${name}/a.html`))).toEqual([first, second])
  write('Plans/Büro 1/a.html')
  expect(new Set([first, second, again.originOf('Plans/Büro 1/a.html')]).size).toBe(3)
  const loaded = files.loadedAddress(fileUrlOf(at('Mine/Büro 1/a.html')))
  expect(
    [loaded, loaded.replace('/a.html', '/b/c.js'), loaded.replace('a.html', '../c.js')].map((one) => files.isWithinReach(one)),
  ).toEqual([true, true, false])
})

test('pages keep what they stored when their folder is built anew, also if the first one then comes back', () => {
  const { at, firstOrigin, move, start, write } = openHome()
  write('App/dist/a.html')
  const { originOf } = start()
  const first = originOf('App/dist/a.html')
  move('App/dist', '../trashed')
  for (let build = 0; build < 3; build++) {
    write('App/dist/a.html')
    expect(originOf('App/dist/a.html')).toBe(first)
    rmSync(at('App/dist'), { recursive: true })
  }
  move('../trashed', 'App/dist')
  expect([originOf('App/dist/a.html'), first]).toEqual([first, firstOrigin('App/dist/a.html')])
})

test('pages in Downloads keep an address each, also when they are renamed or saved anew', () => {
  const { at, firstOrigin, move, start, write } = openHome()
  write('Downloads/a.html', 'Downloads/b.html')
  const { originOf } = start()
  const [a, b] = ['Downloads/a.html', 'Downloads/b.html'].map(originOf)
  expect([a, b]).toEqual(['Downloads/a.html', 'Downloads/b.html'].map(firstOrigin))
  write('Downloads/new')
  move('Downloads/new', 'Downloads/a.html')
  expect(originOf('Downloads/a.html')).toBe(a)
  move('Downloads/a.html', 'Downloads/c.html')
  write('Downloads/a.html')
  const other = originOf('Downloads/a.html')
  expect([originOf('Downloads/c.html'), new Set([a, b, other]).size]).toEqual([a, 3])
  rmSync(at('Downloads/b.html'))
})

test('what pages stored is still theirs after the app moved them to another disk, and on a new computer', () => {
  const { at, root, start, write } = openHome()
  write('Plans/a.html')
  const { follow, originOf } = start()
  const first = originOf('Plans/a.html')
  // Between disks, only a copy can go.
  cpSync(at('Plans'), at('Disk'), { recursive: true })
  rmSync(at('Plans'), { recursive: true })
  follow(at('Plans'), at('Disk'))
  write('Plans/a.html')
  expect(originOf('Disk/a.html')).toBe(first)
  const second = originOf('Plans/a.html')
  expect(second).not.toBe(first)

  cpSync(path.join(root, 'home'), path.join(root, 'copy'), { recursive: true })
  rmSync(path.join(root, 'home'), { recursive: true })
  renameSync(path.join(root, 'copy'), path.join(root, 'home'))
  cpSync(path.join(root, 'profile'), path.join(root, 'copied'), { recursive: true })
  const copied = start('copied')
  expect(['Disk/a.html', 'Plans/a.html'].map(copied.originOf)).toEqual([first, second])
})
