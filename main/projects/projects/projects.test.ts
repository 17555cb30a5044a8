import fs, {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
  cpSync,
} from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import os from 'node:os'
import path from 'node:path'
import { holdWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { applySyncedOps } from '@tesselwick/workspace/lib/synced/synced-files.ts'
import { projectOfLink } from '@tesselwick/shared/project-names.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { parseProjectFile, withoutFrontMatterKeys, writeInstructionsSync } from './agents-file.ts'
import { followMoves } from '../../base/files/moves.ts'
import { createProjectNow, followingRename, ProjectNameError, unusedProjectName, updateProjectNow } from './change-projects.ts'
import { readProjectRecordsNow } from './project-records.ts'
import { readProjects } from './read-projects.ts'

let root: string
const devices = [newDeviceId(), newDeviceId()]
const as = (deviceId: string) => setWorkspaceConfig({ deviceId, rootDir: root } as unknown as WorkspaceConfig)

beforeEach(() => {
  root = mkdtempSync(path.join(os.tmpdir(), 'projects-'))
  mkdirSync(path.join(root, '.tesselwick'))
  as(devices[0])
})
afterEach(() => {
  setWorkspaceConfig(undefined)
  rmSync(root, { recursive: true, force: true })
})

const at = (...names: string[]) => path.join(root, 'Projects', ...names)
const put = (file: string, text: string) => {
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, text)
}
const list = async () => (await readProjects(root)).map(({ id, name, retired }) => `${id}: ${name}${retired ? ' (retired)' : ''}`)
const moment = new Date(2026, 1, 1)

test('a project is its folder, and keeps its id when that is renamed, copied or moved away and back', async () => {
  createProjectNow({ name: 'Trips', about: 'Where to', instructions: 'Be brief.' })
  renameSync(at('Trips'), at('Travel'))
  cpSync(at('Travel'), at('Travel copy'), { recursive: true })
  expect(await list()).toEqual(['trips: Travel', 'travel-copy: Travel copy'])
  renameSync(at('Travel'), path.join(root, 'elsewhere'))
  // For now, the copy could also be the project itself, renamed on another computer.
  expect(await list()).toEqual(['trips: Travel copy'])
  renameSync(path.join(root, 'elsewhere'), at('Travel'))
  expect(await list()).toEqual(['trips: Travel', 'travel-copy: Travel copy'])
  expect((await readProjects(root))[0]).toMatchObject({ about: 'Where to', id: 'trips', instructions: 'Be brief.', name: 'Travel' })
})

test('what a sync service leaves at a renamed project’s former name, since it was changed there, belongs to that project', async () => {
  createProjectNow({ name: 'Trips', instructions: 'Be brief.' })
  cpSync(at('Trips'), at('Voyages'), { recursive: true })
  expect(await list()).toEqual(['trips: Trips', 'voyages: Voyages'])
  const value = { from: ['Projects', 'Trips'], to: ['Projects', 'Voyages'] }
  const devicesDir = path.join(root, '.tesselwick/devices')
  applySyncedOps({ device: devices[1], devicesDir, domain: 'moves', ops: [{ t: 'set', key: `${devices[1]}/1`, value }] })
  expect(await readProjects(root)).toMatchObject([{ id: 'trips', name: 'Voyages', leftAt: [at('Trips')] }])
  rmSync(at('Trips', '.tesselwick-project'))
  expect(await list()).toEqual(['trips: Voyages'])
  // Another project that gets this name is one of its own.
  createProjectNow({ name: 'Trips' })
  expect(await list()).toHaveLength(2)
})

test('a record that a cloud service has not downloaded yet only delays listing the projects', async () => {
  createProjectNow({ name: 'Trips', about: 'Where to' })
  const halting = vi.spyOn(fs, 'readFileSync')
  syncBuiltinESMExports()
  try {
    expect(await readProjects(root)).toMatchObject([{ about: 'Where to' }])
    expect(halting).not.toHaveBeenCalled()
  } finally {
    halting.mockRestore()
    syncBuiltinESMExports()
  }
})

test('a project whose creation was interrupted by a crash does not exist, and leaves nothing for the next one', async () => {
  put(at('.~new project', '.tesselwick-project'), '')
  put(at('.~new project', 'notes.md'), 'Half')
  expect(await list()).toEqual([])
  createProjectNow({ name: 'Trips', emoji: '🌊' })
  expect(readdirSync(at())).toEqual(['Trips'])
  expect(readdirSync(at('Trips'))).toEqual(['.tesselwick-project'])
})

test('one of the person’s folders can become a project, even one left by an older build', async () => {
  mkdirSync(at('Garden'), { recursive: true })
  put(at('Older', 'AGENTS.md'), '---\nid: p-17\nabout: Roses\nretired: "true"\nother: 1.10 # kept\n---\n\nWater them.\n')
  put(at('.hidden', 'AGENTS.md'), 'Nothing')
  expect((await list()).toSorted()).toEqual(['garden: Garden', 'p-17: Older'])
  expect(readFileSync(at('Older', '.tesselwick-project'), 'utf8').trim()).toBe('p-17')
  expect(readProjectRecordsNow(root).get('p-17')).toMatchObject({ about: 'Roses' })
  updateProjectNow('p-17', { instructions: 'Water them twice.' })
  expect(readFileSync(at('Older', 'AGENTS.md'), 'utf8')).toBe('---\nother: 1.10 # kept\n---\n\nWater them twice.\n')
})

test.each([devices, devices.toReversed()])(
  'an older build’s information about a project is kept, even if another computer saw the folder before it arrived',
  async (first, second) => {
    const [stores, away] = ['.tesselwick/devices', 'away'].map((name) => path.join(root, name))
    as(first)
    put(at('Older', 'AGENTS.md'), '---\nid: p-17\nabout: Roses\n---\n\nWater them.\n')
    await list()
    renameSync(stores, away)
    as(second)
    put(at('Older', 'AGENTS.md'), 'Water them.\n')
    expect(await list()).toEqual(['p-17: Older'])
    renameSync(path.join(away, first), path.join(stores, first))
    expect(await readProjects(root)).toMatchObject([{ about: 'Roses', id: 'p-17' }])
  },
)

test('an id is written into the project’s own folder, even if a link has replaced it', async () => {
  const elsewhere = path.join(root, 'elsewhere')
  put(at('Trap', 'AGENTS.md'), '---\nid: "[Desktop Entry]"\n---\n')
  symlinkSync(elsewhere, at('Trap', '.tesselwick-project'))
  expect(await list()).toEqual(['[Desktop Entry]: Trap'])
  expect([existsSync(elsewhere), readFileSync(at('Trap', '.tesselwick-project'), 'utf8')]).toEqual([false, '[Desktop Entry]\n'])
})

test('a folder with unreadable files keeps its id, and nothing is written for it', async () => {
  createProjectNow({ name: 'Trips' })
  rmSync(at('Trips', '.tesselwick-project'))
  mkdirSync(at('Trips', '.tesselwick-project'))
  expect(await list()).toEqual([])
  rmSync(at('Trips', '.tesselwick-project'), { recursive: true })
  writeFileSync(at('Trips', '.tesselwick-project'), 'trips')
  expect(await list()).toEqual(['trips: Trips'])
})

test('if two computers change a project, the later change counts', async () => {
  createProjectNow({ name: 'Trips', color: 'red' })
  as(devices[1])
  updateProjectNow('trips', { color: 'blue' })
  as(devices[0])
  updateProjectNow('trips', { about: 'Where to' })
  expect((await readProjects(root))[0]).toMatchObject({ about: 'Where to', color: 'blue' })
})

test('a removed project comes back by its name', async () => {
  createProjectNow({ name: 'notes', emoji: '🎒', instructions: 'Old words' })
  updateProjectNow('notes', { retired: true })
  const again = createProjectNow({ name: 'Notes', icon: 'leaf' })
  expect(again).toMatchObject({ was: 'retired', project: { id: 'notes', name: 'notes', icon: 'leaf', instructions: 'Old words' } })
  expect((await readProjects(root))[0]).not.toHaveProperty('emoji')
  expect(createProjectNow({ name: 'NOTES' }).was).toBe('in use')
})

test.each([
  ['', "Project name can't be empty"],
  ['..', "A project name can't start or end with a period"],
  ['../Skills', "A project name can't contain “/”"],
  ['Spring:\ttour?', "A project name can't contain “:”"],
  ['Spring\ttour', "A project name can't contain tabs, line breaks or hidden characters"],
  ['nul.txt', '"nul.txt" is a reserved name and can\'t be used'],
  ['PLANS', 'There is already a project called “Plans”'],
  ['Cafe\u0301', 'There is already a project called “Café”'],
])('the name %j is refused', (name, why) => {
  createProjectNow({ name: 'Plans' })
  createProjectNow({ name: 'Café' })
  createProjectNow({ name: 'Other' })
  expect(() => updateProjectNow('other', { name })).toThrow(new ProjectNameError(why))
})

test('those who follow moves learn of a project’s new name, and of one that was refused', async () => {
  createProjectNow({ name: 'Plans' })
  const told: string[] = []
  const end = followMoves({
    after: ({ from, to }, undone) => told.push(`${path.basename(from)} > ${path.basename(to)}${undone ? ', undone' : ''}`),
  })
  onTestFinished(end)
  const rename = (name: string) => followingRename('plans', name, () => updateProjectNow('plans', { name }))
  await rename('Ideas')
  put(at('Notes'), 'taken')
  await expect(rename('Notes')).rejects.toThrow(ProjectNameError)
  await expect(rename('a/b')).rejects.toThrow(ProjectNameError)
  expect(told).toEqual(['Plans > Ideas', 'Ideas > Notes, undone'])
})

test('a retired project gives up its name to one that is renamed, and keeps all else', async () => {
  createProjectNow({ name: 'Trips', instructions: 'Old words' })
  updateProjectNow('trips', { retired: true })
  createProjectNow({ name: 'Plans' })
  await followingRename('plans', 'trips', () => updateProjectNow('plans', { name: 'trips' }))
  expect(await list()).toEqual(['plans: trips', 'trips: Trips 2 (retired)'])
  expect(createProjectNow({ name: 'Trips 2' })).toMatchObject({ was: 'retired', project: { id: 'trips', instructions: 'Old words' } })
})

test('a change of case renames the folder, and a name from elsewhere is adapted', () => {
  createProjectNow({ name: 'plans' })
  expect(updateProjectNow('plans', { name: 'Plans' })).toBe(true)
  expect(readdirSync(at())).toEqual(['Plans'])
  expect(updateProjectNow('gone', { name: 'x' })).toBe(false)
  expect(unusedProjectName('abcdefghijklmnopqrstuvwx', ['ABCDEFGHIJKLMNOPQRSTUVWX'])).toBe('abcdefghijklmnopqrstuv 2')
  expect(unusedProjectName(' a/b: ', ['a b', 'A B 2'])).toBe('a b 3')
  expect(unusedProjectName('..', [])).toBe('Project')
})

test.each([
  ['---\nnever closed\n', { instructions: '---\nnever closed' }],
  ['---\n- a list\n---\nWords', { instructions: '---\n- a list\n---\nWords' }],
  [
    '---\r\nid: a\r\ncreated: 2026-03-01T10:00:00.9Z\r\nretired: true\r\n---\r\nOne\r\ntwo',
    { created: new Date('2026-03-01T10:00:00Z'), instructions: 'One\ntwo', retired: true },
  ],
  ['---\ncreated: 2026-03-01\nretired: true\n---\nOf another program', { created: moment, instructions: 'Of another program' }],
])('%j is read as the person wrote it', (text, project) => {
  expect(parseProjectFile(text, moment)).toMatchObject(project)
})

test('a folder named on a system that stores accents separately still belongs to its project', async () => {
  const name = 'Café'.normalize('NFD')
  put(at(name, 'notes.md'), 'Tables')
  const [before] = await readProjects(root)
  expect(updateProjectNow(before!.id, { about: 'Lunch', instructions: 'Be brief.' })).toBe(true)
  expect(createProjectNow({ name: 'Café' })).toMatchObject({ was: 'in use', project: { id: before!.id, about: 'Lunch', name } })
  expect([readdirSync(at()), readdirSync(at(name)).toSorted()]).toEqual([[name], ['.tesselwick-project', 'AGENTS.md', 'notes.md']])
  expect(projectOfLink(await readProjects(root), 'Café')?.id).toBe(before!.id)
})

test('if a folder’s instructions are a link to another program’s file beside it, they stay one', () => {
  setWorkspaceConfig(undefined)
  const folder = at('A')
  put(path.join(folder, 'CLAUDE.md'), 'Words')
  symlinkSync('./CLAUDE.md', path.join(folder, 'AGENTS.md'))
  using held = holdWithin(folder, folder)
  for (const words of ['Other words', '', 'Words']) {
    writeInstructionsSync(held, words)
    expect(readlinkSync(path.join(folder, 'AGENTS.md'))).toBe('./CLAUDE.md')
    expect(readFileSync(path.join(folder, 'CLAUDE.md'), 'utf8').trim()).toBe(words)
  }
})

test('instructions keep what other programs wrote, and leave no empty file', () => {
  const folder = at('A')
  put(path.join(folder, 'AGENTS.md'), '---\nmodel: x\nid: old\n---\nWords')
  using held = holdWithin(folder, folder)
  writeInstructionsSync(held, '')
  expect(readFileSync(path.join(folder, 'AGENTS.md'), 'utf8')).toBe('---\nmodel: x\n---\n')
  put(path.join(folder, 'AGENTS.md'), 'Words')
  writeInstructionsSync(held, ' ')
  expect(readdirSync(folder)).toEqual([])
  expect(withoutFrontMatterKeys('---\nid: a\n---\n')).toBe('')
  for (const foreign of ['model: x', 'icon: star\ncreated: 2026-01-01'])
    expect(withoutFrontMatterKeys(`---\n${foreign}\n---\nWords`)).toBeUndefined()
})
