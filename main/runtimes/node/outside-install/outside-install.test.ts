/*
 * Checks how an install by pnpm is judged fit to leave the sandbox, from the single checks up to
 * the whole plan. `projectReason` runs on real temporary folders, since it looks at files, links
 * and parent folders on disk. `outsideArgs` judges the command line alone. `outsidePlan` joins
 * both with the chat's write rules, so its test needs a chat disk and a workspace config that
 * names pnpm.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../../base/workspace-config.ts'
import { createChatDisk, rule } from '../../../shell/file-system/chat-disk.fixture.ts'
import { PNPM_SCRIPT } from '../../../shell/environment/pnpm-script.ts'
import { modulesRecord } from '../project/modules-record.ts'
import { outsideArgs } from './outside-args.ts'
import { outsidePlan } from './outside-plan.ts'
import { projectReason } from './project-reason.ts'

/**
 * Passes the lockfile checks as it stands. Cases below spoil it with `replace`, which changes the
 * first match only: `version: 1.0.0` hits the importer's entry, `2.0.0` the dependency in the
 * snapshot. If such a string no longer matched, the lockfile would stay acceptable and the case
 * would fail for want of a reason.
 */
const LOCKFILE = `lockfileVersion: '9.0'
importers:
  .:
    dependencies:
      left: { specifier: ^1.0.0, version: 1.0.0 }
packages:
  left@1.0.0: { resolution: { integrity: sha512-abc } }
snapshots:
  left@1.0.0: { dependencies: { right: 2.0.0 } }
`

function makeFolder() {
  // The real path matters because `projectReason` compares the real targets of links with the
  // project's path. If the temporary folder were itself reached through a link, links that stay
  // inside would seem to lead out.
  const top = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'outside-install-')))
  onTestFinished(() => rmSync(top, { recursive: true, force: true }))
  // Names are relative to `top`, not to the project, so that a test can also put files above the
  // project.
  const put = (name: string, text: string) => {
    mkdirSync(path.dirname(path.join(top, name)), { recursive: true })
    writeFileSync(path.join(top, name), text)
  }
  mkdirSync(path.join(top, 'project'))
  return { top, put, project: path.join(top, 'project') }
}

// A case without a third element expects `undefined`, so the install may go outside. The other
// cases each spoil one thing, because `projectReason` stops at the first reason. An empty `.npmrc`
// is enough, as its presence alone counts. A lockfile may have several documents, and each is
// checked, whereas `pnpm-workspace.yaml` is refused as soon as it has two.
test.each<[string, Record<string, string>, string?]>([
  ['an empty folder', {}],
  ['plain packages', { 'package.json': '{"dependencies":{"left":"^1 || 2.x","@a/b":"latest"}}', 'pnpm-lock.yaml': LOCKFILE }],
  ['settings of its own', { 'pnpm-workspace.yaml': 'allowBuilds:\n  left: true\n' }],
  ['an npmrc', { '.npmrc': '' }, 'the project has .npmrc'],
  ['a pnpmfile', { '.pnpmfile.cjs': '' }, 'the project has .pnpmfile.cjs'],
  ['no JSON', { 'package.json': '{' }, 'package.json does not parse'],
  ['a list', { 'package.json': '[]' }, 'package.json is not an object'],
  ['a runtime', { 'package.json': '{"engines":{"runtime":{}}}' }, 'package.json names a runtime'],
  ['another pnpm', { 'package.json': '{"packageManager":"pnpm@1.0.0"}' }, 'package.json names a package manager'],
  ['odd dependencies', { 'package.json': '{"dependencies":[]}' }, 'package.json dependencies is not an object'],
  ...['file:../x', 'link:../x', '../x', '..', './x.tgz', 'x.tgz', 'me/repository', 'git+ssh://a/b', 'workspace:*', '~/x', 'C:\\x'].map(
    (range): [string, Record<string, string>, string] => [
      range,
      { 'package.json': JSON.stringify({ devDependencies: { left: range } }) },
      'package.json devDependencies names left',
    ],
  ),
  ['an override', { 'package.json': '{"resolutions":{"left":"link:/etc"}}' }, 'package.json resolutions names left'],
  ['an alias', { 'pnpm-lock.yaml': 'packages: &a {}\nsnapshots: *a\n' }, 'pnpm-lock.yaml does not parse'],
  ['merged keys', { 'pnpm-lock.yaml': 'snapshots: { a@1: { <<: { dependencies: { b: "link:x" } } } }' }, 'pnpm-lock.yaml does not parse'],
  ['a key twice', { 'pnpm-lock.yaml': 'packages: {}\npackages: {}\n' }, 'pnpm-lock.yaml does not parse'],
  ['an unknown key', { 'pnpm-lock.yaml': 'overrides: {}' }, 'pnpm-lock.yaml has overrides'],
  ['a second document', { 'pnpm-lock.yaml': `${LOCKFILE}---\npatchedDependencies: {}\n` }, 'pnpm-lock.yaml has patchedDependencies'],
  ['a list of packages', { 'pnpm-lock.yaml': 'packages: []' }, 'pnpm-lock.yaml is malformed'],
  ['another importer', { 'pnpm-lock.yaml': 'importers: { ../x: {} }' }, 'pnpm-lock.yaml has the importer ../x'],
  ['a linked dependency', { 'pnpm-lock.yaml': LOCKFILE.replace('version: 1.0.0', 'version: "link:../x"') }, 'pnpm-lock.yaml names left'],
  [
    'a dependency’s dependency in a folder',
    { 'pnpm-lock.yaml': `${LOCKFILE}`.replace('{ integrity: sha512-abc }', '{ directory: ../x, type: directory }') },
    'pnpm-lock.yaml resolves left@1.0.0 off the registry',
  ],
  [
    'an archive from elsewhere',
    { 'pnpm-lock.yaml': LOCKFILE.replace('sha512-abc', 'sha512-abc, tarball: "https://a.test/x.tgz"') },
    'pnpm-lock.yaml resolves left@1.0.0 off the registry',
  ],
  [
    'a link between packages',
    { 'pnpm-lock.yaml': LOCKFILE.replace('2.0.0', '"link:../x"') },
    'pnpm-lock.yaml snapshot left@1.0.0 links off the registry',
  ],
  [
    'a name that leads elsewhere',
    { 'pnpm-lock.yaml': LOCKFILE.replace('{ right: 2.0.0 }', '{ ../../../../x: 2.0.0 }') },
    'pnpm-lock.yaml snapshot left@1.0.0 links off the registry',
  ],
  [
    'its modules in order',
    { 'node_modules/.pnpm/lock.yaml': LOCKFILE, 'node_modules/.modules.yaml': '{"hoistedDependencies":{"a@1":{"a":"private"}}}' },
  ],
  [
    'modules to remove elsewhere',
    { 'node_modules/.pnpm/lock.yaml': LOCKFILE.replace('left: {', '../../x: {') },
    'node_modules/.pnpm/lock.yaml names ../../x',
  ],
  [
    'lifted modules to remove elsewhere',
    { 'node_modules/.modules.yaml': '{"hoistedDependencies":{"a@1":{"../../x":"public"}}}' },
    'node_modules/.modules.yaml is malformed',
  ],
  ['a store elsewhere', { 'pnpm-workspace.yaml': 'storeDir: /x' }, 'pnpm-workspace.yaml sets storeDir'],
  ['two documents', { 'pnpm-workspace.yaml': 'allowBuilds: {}\n---\nstoreDir: /x\n' }, 'pnpm-workspace.yaml does not parse'],
  ['a file for modules', { node_modules: '' }, 'node_modules is not a folder'],
])('a project with %s', (_, files, reason) => {
  const { project, put } = makeFolder()
  for (const [name, text] of Object.entries(files)) put(`project/${name}`, text)
  expect(projectReason(project)).toBe(reason)
})

test('links and workspaces around a project keep its installations inside the sandbox', () => {
  const { project, put, top } = makeFolder()
  put('project/node_modules/a/b/c/file', '')
  // The target resolves to `node_modules/a`, a folder that contains the link. This stays in the
  // project, and the walk doesn't loop because it checks links without descending into them.
  symlinkSync('../../a', path.join(project, 'node_modules/a/b/own'))
  expect(projectReason(project)).toBeUndefined()
  // Lies several folders deep, so it is only found if the walk goes down through `a/b/c`.
  const leading = path.join(project, 'node_modules/a/b/c/out')
  symlinkSync(top, leading)
  expect(projectReason(project)).toBe(`${leading} leads out of the project`)
  // Removes the link itself, not `top`. If it stayed, the check further down that expects no
  // reason would fail.
  rmSync(leading)

  const above = path.join(top, 'pnpm-workspace.yaml')
  // The project has no `package.json` yet, so the manifest above counts whatever it contains.
  put('pnpm-workspace.yaml', 'allowBuilds: {}\n')
  expect(projectReason(project)).toBe(`${above} is above the project`)
  // From here on the manifest's content decides: without `packages` it covers only its own folder,
  // and with a list it counts, whether or not the patterns match the project.
  put('project/package.json', '{}')
  expect(projectReason(project)).toBeUndefined()
  put('pnpm-workspace.yaml', 'packages: ["*"]\n')
  expect(projectReason(project)).toBe(`${above} is above the project`)

  rmSync(path.join(project, 'package.json'))
  // The target is a plain file, but the link isn't followed when the kind is determined. This
  // reason comes before the one about the workspace above, which still holds.
  symlinkSync(above, path.join(project, 'package.json'))
  expect(projectReason(project)).toBe('package.json is not a plain file')
})

test('only simple installations of registry packages can run outside', () => {
  // `/p` need not exist, because no file is looked at. Splitting at spaces makes each word one
  // argument.
  const outside = (line: string) => outsideArgs(line.split(' '), '/p')?.join(' ')
  expect(outside('add -D left @a/b@^2')).toBe('add -D left @a/b@^2 --ignore-scripts --ignore-pnpmfile --dir /p')
  expect(outside('i --prod')).toBe('i --prod --ignore-scripts --ignore-pnpmfile --config.confirm-modules-purge=false --dir /p')
  expect(outside('update')).toBe('update --ignore-scripts --ignore-pnpmfile --dir /p')
  expect(outside('rm left')).toBe('rm left --dir /p')
  // Refused for different causes: `add` and `remove` name no package, `install left` names one,
  // `--store-dir=/x` is not a listed flag, and `run` is no kind of install.
  for (const line of [
    'add',
    'remove',
    'install left',
    'add left --store-dir=/x',
    'add ../x',
    'add x.tgz',
    'add a/b',
    'add a@npm:b',
    'run x',
  ])
    expect([line, outside(line)]).toEqual([line, undefined])
})

test('an installation only runs outside if the sandbox cannot create links, and the chat may write everything that it changes', async () => {
  const disk = createChatDisk()
  // Without a pnpm path that resolves, `outsidePlan` would refuse everything, and the refusals
  // below would prove nothing.
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { pnpmBinPath: PNPM_SCRIPT }))
  const plan = async (cwd: string, more = {}) =>
    outsidePlan({ args: ['add', 'left'], cwd, layout: await disk.layout(), sandboxMakesLinks: false, ...more })
  expect(await plan(disk.work)).toMatchObject({ project: disk.work })
  // An explicit `undefined` replaces the `false` from the helper, and the parameter's default then
  // turns it into `true`. An unknown answer thus keeps the install inside.
  expect(await plan(disk.work, { sandboxMakesLinks: undefined })).toBeUndefined()
  expect(await plan(disk.at('Documents'))).toBeUndefined()
  // The link lies in a writable folder but leads to the home folder. The rules are applied to the
  // real path, so the link's own place doesn't help.
  symlinkSync(disk.home, path.join(disk.work, 'link'))
  expect(await plan(path.join(disk.work, 'link'))).toBeUndefined()
  // Two levels above the script is the folder that `outsidePlan` requires to be closed to the
  // chat's writes. The same call for `disk.work` gave a plan before.
  disk.set({ folders: [rule(path.dirname(path.dirname(PNPM_SCRIPT ?? '')), 'allow')] })
  expect(await plan(disk.work)).toBeUndefined()
})

test('pnpm’s information about the modules is read if it is simple enough', () => {
  const { project, put } = makeFolder()
  expect(modulesRecord(project)).toEqual({ ignoredBuilds: [], pendingBuilds: [] })
  // The number in the list is dropped and the valid name next to it kept.
  put('project/node_modules/.modules.yaml', '{"ignoredBuilds":["a@1",2],"storeDir":"/store"}')
  expect(modulesRecord(project)).toEqual({ ignoredBuilds: ['a@1'], pendingBuilds: [], storeDir: '/store' })
})
