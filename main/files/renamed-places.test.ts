import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { identityOf, keepingTrack } from '../base/files/identity.ts'
import { createRenamedPlaces } from './renamed-places.ts'

test('a folder is found by its new name, whatever has taken the old one, unless it is deleted', async () => {
  const home = await mkdtemp(path.join(tmpdir(), 'renamed-'))
  onTestFinished(() => rm(home, { recursive: true }))
  const [tour, letters] = [path.join(home, 'Tour'), path.join(home, 'Tour/Letters')]
  await mkdir(letters, { recursive: true })
  const file = path.join(letters, 'one.md')
  await writeFile(file, 'Dear all')
  const folders = createRenamedPlaces()
  await folders.remember(file)
  expect(await folders.find(file)).toBe(null)

  const spring = path.join(home, 'Spring tour')
  await rename(tour, spring)
  // Looking at the old path doesn't forget anything.
  await folders.remember(file)
  for (const at of [file, letters, tour]) expect(await folders.find(at)).toEqual({ from: tour, to: spring })
  await mkdir(letters, { recursive: true })
  expect(await folders.find(file)).toEqual({ from: tour, to: spring })

  await rm(spring, { recursive: true })
  expect(await folders.find(file)).toBe(null)
})

test('a file is found by its new name, also after the app has saved it', async () => {
  const home = await mkdtemp(path.join(tmpdir(), 'renamed-'))
  onTestFinished(() => rm(home, { recursive: true }))
  const [file, next, renamed] = ['plan.md', 'plan.md.new', 'summer.md'].map((name) => path.join(home, name))
  await writeFile(file, 'Friday')
  const folders = createRenamedPlaces()
  await folders.remember(file)
  await writeFile(next, 'Friday at six')
  await keepingTrack(file, () => rename(next, file))
  await rename(file, renamed)
  expect(await folders.find(file)).toEqual({ from: file, to: renamed })
})

test.each([
  ['its name is taken by another one', 'summer.md', false, true],
  ['it is kept beside its next version', 'plan.md~', false, false],
  ['it is put aside until its next version is there', 'b7c1.tmp', true, false],
  ['a sync service has set it aside, and brings its next version later', 'plan (Ann’s conflicted copy).md', false, false],
])('an open file is found elsewhere only if it has moved: %s', async (_, aside, isRemoved, hasMoved) => {
  const home = await mkdtemp(path.join(tmpdir(), 'renamed-'))
  onTestFinished(() => rm(home, { recursive: true }))
  const [file, to] = ['plan.md', aside].map((name) => path.join(home, name))
  await writeFile(file, 'Friday')
  const open = (await identityOf(file)) ?? undefined
  await rename(file, to)
  const found = createRenamedPlaces().find(file, open)
  await writeFile(file, 'Saturday')
  if (isRemoved) await rm(to)
  expect(await found).toEqual(hasMoved ? { from: file, to } : null)
})
