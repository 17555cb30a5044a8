/*
 * Tests how skills are discovered, fingerprinted, checked, deleted and restored, on real files in
 * a temporary home folder made anew for each test. Small helpers write skills and links below that
 * home, and the lookups use sources derived from it, so the person's own skills are not involved.
 * Much of it is about hostile or slow input: links that lead outside, named pipes, huge files,
 * costly ignore patterns and places that don't answer.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { NoTrashError } from '@tesselwick/shared/no-trash.ts'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { trashIn } from '../../../files/actions/trash/system-trash.fixture.ts'
import { findBrokenSkills } from '../check/broken-skills.ts'
import { deleteSkill, putSkillBack } from '../delete-skill.ts'
import { getSkillPackageFingerprint } from '../package/package-fingerprint.ts'
import { getSkillRuntime } from '../runtime-needs.ts'
import { listSkillFiles } from '../skill-content.ts'
import { getSkillSources } from '../../../base/skills/skill-sources.ts'
import { findSkills, lookForSkills } from './find-skills.ts'
import { readSkillFile } from './find-skills-in-dir.ts'
import { loadedFolders, loadSkillFolder, setSkillFolderLoaded } from './guarded-folders.ts'
import { lookWithin } from './patient-look.ts'
import { realPathByLinks } from './real-path-by-links.ts'

/**
 * Set before each test. The helpers below read it when they are called, so they must not be used
 * while the module loads.
 */
let home = ''
const at = (...names: string[]) => path.join(home, ...names)
const write = (file: string, text = '') => {
  mkdirSync(path.dirname(at(file)), { recursive: true })
  writeFileSync(at(file), text)
}
/**
 * Extra front matter in `more` has to end with a newline, or the closing "---" would land on its
 * last line.
 */
const skill = (folder: string, description = 'Works on files', more = '') =>
  write(`${folder}/SKILL.md`, `---\ndescription: ${description}\n${more}---\nDo it.`)
const link = (target: string, from: string) => {
  mkdirSync(path.dirname(at(from)), { recursive: true })
  symlinkSync(target, at(from))
}
const places = () => ({ registryDir: at('app'), rootDir: at('Tesselwick'), systemSkillsDir: at('app/skills') })
const sources = () => getSkillSources(places(), home)
/**
 * Gives one row per skill: the name it is addressed by, followed by all its aliases.
 */
const look = async () => (await findSkills(sources())).map(({ aliases, qualifiedName }) => [qualifiedName, ...aliases])

beforeEach(() => {
  // The temporary folder can itself be reached through a link, as on macOS. Its real path is
  // needed because found skills have resolved paths, which the tests compare with `at`.
  home = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'skills-')))
  const homedir = vi.spyOn(os, 'homedir').mockReturnValue(home)
  setWorkspaceConfig({ ...places(), workspaceMachineDir: at('machine') } as WorkspaceConfig)
  // Registered in the hook, so the cleanup also runs when a test fails and no state leaks into the
  // next one.
  onTestFinished(() => {
    homedir.mockRestore()
    setWorkspaceConfig(undefined)
    rmSync(home, { recursive: true, force: true })
  })
})

test('skills from all sources are found once each, with every name that they had', async () => {
  skill('app/skills/guide', 'Knows the app', 'user-invocable: true\n')
  skill('shared/pdf')
  // Both links lead to the same folder, one by an absolute and one by a relative target, so "pdf"
  // must come out once with two aliases.
  link(at('shared'), '.claude/skills')
  link('../shared', '.codex/skills')
  // The copies under .cursor and .kiro are identical and merge into one skill. The extra file in
  // the goose copy makes it a different one, so the shared name needs a source prefix. The folder
  // .goose-is-elsewhere belongs to no source.
  for (const folder of ['.cursor/skills/same', '.kiro/skills/same', '.goose-is-elsewhere/same', '.config/goose/skills/same']) skill(folder)
  write('.config/goose/skills/same/more.txt')
  skill('Tesselwick/Skills/report')
  // None of these may appear: the first has a reserved name, the second lies beside the skills
  // folder, and the third is dropped although the workspace's own skill of that name is kept.
  for (const dropped of ['Tesselwick/Skills/agent-browser', '.codex/more', '.cursor/skills/update-config']) skill(dropped)
  skill('Tesselwick/Skills/update-config')
  write('.cursor/skills/none/README.md')
  // Has front matter but no description, so it isn't a skill.
  write('.cursor/skills/damaged/SKILL.md', '---\nname: a\n---\n')
  write('.cursor/skills/file')
  expect(await look()).toEqual([
    ['guide', 'system:guide', 'tesselwick:guide'],
    ['pdf', 'claude:pdf', 'codex:pdf'],
    ['cursor:same', 'cursor:same', 'kiro:same'],
    ['goose:same', 'goose:same'],
    ['report', 'workspace:report'],
    ['update-config', 'workspace:update-config'],
  ])
  const [guide, pdf] = await findSkills(sources())
  expect([guide.userInvocable, pdf.userInvocable, pdf.skillDir]).toEqual([false, true, at('shared/pdf')])
})

test('a link opens nothing outside its skill, and cannot block anybody', async () => {
  write('closed/diary.md', '---\ndescription: My secrets\n---\nDear diary')
  link(at('closed/diary.md'), 'Tesselwick/Skills/spy/SKILL.md')
  // Leads from the skills folder up to Tesselwick, which gets a SKILL.md of its own below. Even so
  // it must not be found as a skill.
  link('..', 'Tesselwick/Skills/all')
  // A link to itself, which can never be resolved.
  link('round', 'Tesselwick/Skills/round')
  skill('Tesselwick')
  write('Tesselwick/Skills/inside/docs/real.md', '---\ndescription: Linked inside\n---\n')
  // A linked SKILL.md is fine as long as its target stays inside the skill's folder.
  link('docs/real.md', 'Tesselwick/Skills/inside/SKILL.md')
  mkdirSync(at('Tesselwick/Skills/pipe'))
  // Opening a named pipe for reading normally waits for a writer, so a plain read of this SKILL.md
  // would hang.
  if (process.platform !== 'win32') execFileSync('mkfifo', [at('Tesselwick/Skills/pipe/SKILL.md')])
  expect(await look()).toEqual([['inside', 'workspace:inside']])
  // An agent's program swaps the skill's folder after its path was looked up.
  write('closed/SKILL.md', '---\ndescription: My secrets\n---\n')
  link(at('closed'), 'Tesselwick/Skills/swapped')
  // Discovery has already passed at this point, so the reading function must do its own check of
  // where the path leads.
  await expect(readSkillFile(at('Tesselwick/Skills/swapped'))).rejects.toThrow('leads out of the skill')
  rmSync(at('Tesselwick/Skills/swapped'))
  // An endless link gives the path back as it was, without an error or a loop.
  expect(await realPathByLinks(at('Tesselwick/Skills/round/x'))).toBe(at('Tesselwick/Skills/round/x'))
})

test('neither endless files nor endless patterns can block anybody', async () => {
  for (const folder of ['.cursor/skills/a', '.kiro/skills/a']) {
    skill(folder)
    // Against a name of 200 times "a", a backtracking matcher would try a vast number of ways to
    // split it among twenty wildcards before it learned that the final "b" is missing.
    write(`${folder}/.gitignore`, `${'*a'.repeat(20)}b\n*.log`)
    for (const name of ['a'.repeat(200), 'x.log']) write(`${folder}/${name}`, name)
  }
  expect(await look()).toEqual([['a', 'cursor:a', 'kiro:a']])
  write('.kiro/skills/a/huge')
  // Extends the file to 2 GiB without writing any content, so the test stays quick. The copy that
  // has it is no longer merged with the other, hence two skills.
  truncateSync(at('.kiro/skills/a/huge'), 2 ** 31)
  expect(await look()).toHaveLength(2)
  if (process.platform === 'win32') return
  mkdirSync(at('pipes'))
  execFileSync('mkfifo', [at('pipes/package.json'), at('pipes/.gitignore')])
  // The pipe is reported as an invalid package.json at once, where reading it would wait forever.
  expect(await getSkillRuntime(at('pipes'), 'a')).toEqual({ error: 'Skill "a" has an invalid package.json.' })
  expect(await listSkillFiles(at('pipes'))).toEqual({ files: ['package.json'], truncated: false })
})

test('nobody waits for a place that does not answer, and the second time there is no wait at all', async () => {
  const answer = Promise.withResolvers<string>()
  const asked = vi.fn<() => Promise<string>>(() => answer.promise)
  expect(await lookWithin('gone', 5, asked)).toEqual({ kind: 'late' })
  // The first question is still open, so this call returns at once despite its limit of a minute
  // and doesn't ask again.
  expect(await lookWithin('gone', 60_000, asked)).toEqual({ kind: 'late' })
  answer.resolve('back')
  // Polled, because the place counts as late until the first answer has been taken in. The find
  // then comes from a new question, which makes two in total.
  await vi.waitFor(async () => expect(await lookWithin('gone', 60_000, asked)).toEqual({ kind: 'found', found: 'back' }))
  expect(asked).toHaveBeenCalledTimes(2)
})

test('on a Mac, folders about which the system would ask wait for the person', async () => {
  skill('Documents/skills/pdf')
  skill('Documents/own/one')
  skill('.cursor/skills/near')
  link(at('Documents/skills'), '.claude/skills')
  link(at('Documents/own/one'), '.cursor/skills/one')
  // The platform is given, so the macOS rules are tested on every system. The allowed folders are
  // read anew on each call, and changes made during the test take effect.
  const guard = async () => ({ home, platform: 'darwin' as const, open: Array.from(await loadedFolders()) })
  const found = async () => {
    const { skills, skipped } = await lookForSkills(sources(), await guard())
    return [skills.map(({ id }) => id), skipped.map(({ folder }) => path.relative(home, folder))]
  }
  // A link from an ordinary place doesn't get around the guard. For a linked skill the folder that
  // holds it is reported, here Documents/own, not the skill itself.
  expect(await found()).toEqual([['cursor:near'], ['Documents/own', 'Documents/skills']])
  // Two changes at the same time must not overwrite each other. The file below holds both, in
  // sorted order.
  await Promise.all([setSkillFolderLoaded(at('Documents/skills'), true), setSkillFolderLoaded(at('Documents/a'), true)])
  expect(JSON.parse(readFileSync(at('machine/skill-folders.json'), 'utf8'))).toEqual({
    loaded: [at('Documents/a'), at('Documents/skills')],
  })
  expect(await found()).toEqual([['claude:pdf', 'cursor:near'], ['Documents/own']])

  const answer = Promise.withResolvers<void>()
  const loading = loadSkillFolder(at('Documents/own'), () => answer.promise)
  // While the first look is unanswered, the folder still counts as skipped.
  expect(await found()).toEqual([['claude:pdf', 'cursor:near'], ['Documents/own']])
  answer.resolve()
  // The two awaits run in order, so the search starts only after loading has finished.
  expect([await loading, await found()]).toEqual(['loaded', [['claude:pdf', 'cursor:near', 'cursor:one'], []]])
  // Imitates the error for a folder to which access is denied. Such a folder must not be
  // remembered as loaded.
  const refuse = () => Promise.reject(Object.assign(new Error('Operation not permitted'), { code: 'EPERM' }))
  expect(await loadSkillFolder(at('Documents/b'), refuse)).toBe('refused')
  expect(await loadedFolders()).not.toContain(at('Documents/b'))
})

test('500 skills are found and named', async () => {
  // Different descriptions keep the skills from being merged as copies of one another.
  for (let number = 0; number < 500; number++) skill(`.claude/skills/skill-${number}`, `Number ${number}`)
  const names = await look()
  expect(names).toHaveLength(500)
  expect(new Set(names.map(([name]) => name)).size).toBe(500)
})

test('a fingerprint covers what the author wrote', async () => {
  const print = () => getSkillPackageFingerprint(at('a'))
  skill('a')
  write('a/.gitignore', '*.log')
  const first = await print()
  expect(first).toMatch(/^[\da-f]{64}$/)
  // Repository data, installed packages, ignored logs and tests don't count as the skill's
  // content, and neither does the modification time changed below.
  for (const left of ['.git/HEAD', '.venv/pyvenv.cfg', 'debug.log', 'node_modules/x/index.js', 'tests/a.test.ts']) write(`a/${left}`, 'x')
  utimesSync(at('a/SKILL.md'), 1, 1)
  expect(await print()).toBe(first)
  // The changes add up, and each has to give a print not seen before: a new file, other content at
  // the same path, an empty folder, and a link whose target doesn't exist.
  const changes = [
    () => write('a/run.sh', 'one'),
    () => write('a/run.sh', 'two'),
    () => mkdirSync(at('a/empty')),
    () => link('gone', 'a/link'),
  ]
  const prints = [first]
  for (const change of changes) {
    change()
    prints.push(await print())
  }
  // The set is as large as the list only if no two prints are equal.
  expect(new Set(prints).size).toBe(prints.length)
  expect(await listSkillFiles(at('a'))).toEqual({ files: expect.arrayContaining(['run.sh', 'link', 'SKILL.md']), truncated: false })
})

test('only the workspace’s own skills can be deleted, and come back from the trash', async () => {
  setWorkspaceConfig({ ...places(), trashItem: trashIn(home) } as unknown as WorkspaceConfig)
  skill('Tesselwick/Skills/old')
  skill('.claude/skills/theirs')
  skill('project/linked')
  // The link lies in the workspace's folder but the skill's real folder doesn't, so deleting it
  // must be refused.
  link(at('project/linked'), 'Tesselwick/Skills/linked')
  const outcome = async (name: string) => {
    const deleted = await deleteSkill(places(), name)
    return deleted.ok || deleted.error.type
  }
  expect(await Promise.all(['theirs', 'linked', 'none'].map(outcome))).toEqual([
    'workspace-invalid-input-error',
    'workspace-invalid-input-error',
    'workspace-not-found-error',
  ])
  // Checked after each step, to show that the refused skills stay untouched throughout.
  const there = () => ['Tesselwick/Skills/old', 'project/linked', '.claude/skills/theirs'].map((one) => existsSync(at(one)))
  const deleted = await deleteSkill(places(), 'old')
  if (!deleted.ok || !deleted.value) throw new Error('It wasn’t deleted')
  expect(there()).toEqual([false, true, true])
  // A folder outside the workspace's skills is refused even with a valid identity, and the item
  // stays in the trash for the next call.
  expect(await putSkillBack(places(), { ...deleted.value, folder: at('elsewhere') })).toBe(false)
  expect(await putSkillBack(places(), deleted.value)).toBe(true)
  expect(there()).toEqual([true, true, true])
  // A disk without a trash gives an error of its own type and leaves the skill in place. Only
  // `forGood` then deletes it.
  const refuse = () => Promise.reject(new NoTrashError('the disk it is on has no trash'))
  setWorkspaceConfig({ ...places(), trashItem: refuse } as unknown as WorkspaceConfig)
  expect(await outcome('old')).toBe('workspace-no-trash-error')
  expect(await deleteSkill(places(), 'old', { forGood: true })).toMatchObject({ ok: true })
  expect(there()).toEqual([false, true, true])
})

test('skills of the workspace that nobody finds are listed with their mistake', async () => {
  skill('Tesselwick/Skills/fine')
  skill('.claude/skills/same')
  // An identical copy is merged with the one in .claude, but its workspace alias remains, so it
  // must not be listed as broken.
  skill('Tesselwick/Skills/same')
  // Just as broken as "plain" below, but not the workspace's own, so it isn't listed.
  write('.claude/skills/theirs/SKILL.md', 'No front matter')
  write('Tesselwick/Skills/plain/SKILL.md', 'No front matter')
  write('Tesselwick/Skills/empty/notes.md')
  // A plain file among the skill folders is passed over.
  write('Tesselwick/Skills/README.md')
  expect(await findBrokenSkills(places())).toEqual([
    { name: 'empty', path: at('Tesselwick/Skills/empty'), reason: 'It has no SKILL.md.' },
    { name: 'plain', path: at('Tesselwick/Skills/plain'), reason: expect.stringContaining('SKILL.md has to begin with front matter') },
  ])
})

// Development dependencies and an empty list need no Node.js. An empty pyproject.toml already asks
// for Python, and then uv.lock must be there. A version that is a number, or a package.json that
// holds an array, is valid JSON but still rejected.
test.each([
  [{ 'package.json': '{"devDependencies":{"a":"1"},"optionalDependencies":{}}' }, { node: false, python: false }],
  [
    { 'package.json': '{"dependencies":{"a":"1"}}', 'pyproject.toml': '', 'uv.lock': '' },
    { node: true, python: true },
  ],
  [{ 'package.json': '{"dependencies":{"a":1}}' }, { error: 'Skill "a" has an invalid dependencies field in package.json.' }],
  [{ 'package.json': '[]' }, { error: 'Skill "a" has an invalid package.json.' }],
  [{ 'pyproject.toml': '' }, { error: 'Skill "a" is missing uv.lock for its Python dependencies.' }],
])('what a skill needs: %j', async (files, needs) => {
  for (const [name, text] of Object.entries(files)) write(`a/${name}`, text)
  expect(await getSkillRuntime(at('a'), 'a')).toEqual(needs)
})
