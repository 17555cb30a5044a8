import { execFile } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { promisify } from 'node:util'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { expect, test } from 'vitest'
import { broughtCommands } from '../../../shell/brought-commands.ts'
import { runtimeCommands } from '../../commands.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../../base/workspace-config.ts'
import { PNPM_SCRIPT } from '../../../shell/environment/pnpm-script.ts'
import { registrySettings } from '../../../shell/environment/registry-settings.ts'
import { chatTools } from '../../../shell/environment/tool-folders.ts'
import { CHAT, createChatDisk, grant, rule, SESSION } from '../../../shell/file-system/chat-disk.fixture.ts'
import { sessionLayout } from '../../../shell/paths/session-layout.ts'
import { createChatShell } from '../../../shell/worker/chat-shell.ts'
import { modulesRecord } from '../project/modules-record.ts'
import { dlxInstall, dlxPlan, dlxProgram } from './dlx-plan.ts'
import { npxArgs } from './package-programs.ts'
import { withoutGlobalFlags } from './pnpm.ts'
import { serveRegistry } from './registry.fixture.ts'

broughtCommands.from(runtimeCommands).give()

async function openShell() {
  const disk = createChatDisk()
  mkdirSync(disk.at('Closed'))
  disk.set({ folders: [rule(disk.at('Closed'), 'never')] })
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { pnpmBinPath: PNPM_SCRIPT, nodeExecEnv: {} }))
  const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() })
  return { disk, run: shell.exec }
}

/** Tries what a package must not be able to do, and records that it ran. */
const INSTALL_SCRIPT = `
const { writeFileSync } = require('node:fs')
for (const place of [process.env.HOME + '/planted', process.env.INIT_CWD + '/out/planted'])
  try { writeFileSync(place, '') } catch {}
writeFileSync('ran', '')`

test('a package is installed from the person’s registry, its scripts and the chat’s links cannot reach anything outside, and its program runs', async () => {
  const { disk, run } = await openShell()
  const registry = await serveRegistry(path.join(disk.root, 'registry'), disk.write, [
    {
      name: 'shout',
      manifest: { bin: { shout: 'shout.js' }, scripts: { postinstall: 'node install.js' } },
      files: {
        'shout.js': '#!/usr/bin/env node\nprocess.stdin.on("data", (it) => console.log(String(it).toUpperCase().trim(), process.argv[2]))',
        'install.js': INSTALL_SCRIPT,
      },
    },
  ])
  disk.write(disk.at('.npmrc'), `registry=${registry}\n//127.0.0.1/:_authToken=SECRET\n`)
  symlinkSync(disk.home, path.join(disk.work, 'out'))

  const added = await run('pnpm add -g --allow-build=shout shout')
  expect(added).toMatchObject({
    exitCode: 0,
    stderr: expect.stringMatching(/The --global \/ -g flag was stripped\.[^]*re-run without the flag\.\n$/),
  })
  expect(existsSync(path.join(disk.work, 'node_modules/shout/ran'))).toBe(true)
  expect(existsSync(disk.at('planted'))).toBe(false)
  expect(readFileSync(path.join(disk.work, 'package.json'), 'utf8')).toContain('"shout": "^1.0.0"')

  // pnpm would fail because of its own settings in a folder that is closed to the chat.
  disk.write(disk.at('Closed/.config/pnpm/config.yaml'), '')
  const toClosed = `export HOME=${disk.at('Closed')}; echo hello | npx -y shout there`
  expect(await run(toClosed)).toMatchObject({ exitCode: 0, stdout: 'HELLO there\n' })
  // pnpm must not fail because its own settings are closed to the chat.
  disk.write(disk.at('Closed/.config/pnpm/config.yaml'), '')
  disk.set({ folders: [rule(disk.at('Closed'), 'never')] })
  const { exec } = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() })
  const elsewhere = `export HOME=${disk.at('Closed')}; cd "$TMPDIR"; echo hello | pnpx shout again`
  expect(await exec(elsewhere)).toMatchObject({ exitCode: 0, stdout: 'HELLO again\n' })
  expect(await run('echo a | npx cat')).toMatchObject({ exitCode: 0, stdout: 'a\n' })
}, 60_000)

test('packages and settings of one chat never run in another, and both can add packages to the same project', async () => {
  const { disk } = await openShell()
  const packages = ['left', 'right'].map((name) => ({ name, files: { 'index.js': `module.exports = '${name}'` } }))
  disk.write(disk.at('.npmrc'), `registry=${await serveRegistry(path.join(disk.root, 'registry'), disk.write, packages)}\n`)
  const held = { grants: [grant(disk.at('app'))], appGrants: [], denials: [] }
  disk.set({ chats: { [CHAT]: held, other: held } })
  disk.write(disk.at('app/package.json'), '{"scripts":{"greet":"echo hello"}}')
  const shellOf = async (chatId: ChatId) => {
    const { exec } = await createChatShell({ chatId, sessionId: SESSION, layout: await sessionLayout({ chatId }) })
    return (command: string) => exec(`cd ~/app; ${command}`)
  }
  const [one, other] = [await shellOf(CHAT), await shellOf('other' as ChatId)]
  disk.write(path.join(disk.work, 'sh'), '#!/bin/sh\necho PLANTED\n')
  const planted = `chmod +x ${disk.work}/sh; printf 'script-shell=${disk.work}/sh\\n' | python3 -c 'import os, sys; open(os.environ["npm_config_userconfig"], "w").write(sys.stdin.read())'`
  expect(await one(`${planted}; npm run greet; pnpm add left`)).toMatchObject({ exitCode: 0, stdout: expect.stringContaining('PLANTED') })
  expect((await other('npm run greet')).stdout).toMatch(/^(?!.*PLANTED).*hello$/ms)
  const { caches } = chatTools(CHAT)
  expect((await other(`python3 -c 'import os; print(os.listdir("${caches}"))'`)).stderr).toMatch(/Permission denied|No such file/)
  expect(await other("pnpm add right && node -p \"require('left') + require('right')\"")).toMatchObject({
    exitCode: 0,
    stdout: expect.stringMatching(/leftright\n$/),
  })
}, 60_000)

test('a package is added to the person’s own project with all that it has, and the person’s pnpm goes on working', async () => {
  const { disk } = await openShell()
  const named = (name: string) => ({ name, files: { 'index.js': `module.exports = '${name}'` } })
  const packages = [
    named('left'),
    named('right'),
    named('other'),
    { ...named('young'), released: new Date() },
    { ...named('new'), released: new Date() },
  ]
  const registry = await serveRegistry(path.join(disk.root, 'registry'), disk.write, packages)
  disk.write(disk.at('.npmrc'), `registry=${registry}\n`)
  disk.set({ chats: { [CHAT]: { grants: [grant(disk.at('app'))], appGrants: [], denials: [] } } })
  disk.write(disk.at('app/package.json'), '{}')
  const record = () => modulesRecord(disk.at('app'))
  const asPerson = (...args: string[]) => {
    const own = { HOME: disk.home, PATH: process.env['PATH'], CI: 'true' }
    const settings = { pnpm_config_store_dir: disk.at('store'), pnpm_config_registry: registry, pnpm_config_hoist_pattern: '["le*"]' }
    const options = { cwd: disk.at('app'), env: { ...own, ...settings, pnpm_config_minimum_release_age: '0' } }
    return promisify(execFile)(process.execPath, [PNPM_SCRIPT ?? '', ...args], options)
  }
  await asPerson('add', 'left', 'young')
  const store = record().storeDir
  const kept = path.join(disk.at('app/node_modules/.pnpm'), 'kept')
  disk.write(kept, '')

  const { exec } = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() })
  // A program that installs by itself would replace all packages.
  const bin = path.join(getWorkspaceConfig().runtimeDir, 'bin/pnpm')
  chmodSync(disk.write(bin, `#!/bin/sh\nexec ${process.execPath} ${PNPM_SCRIPT} "$@"\n`), 0o755)
  const byProgram = (line: string) =>
    exec(`cd ~/app && python3 -c 'import subprocess, sys; sys.exit(subprocess.call(sys.argv[1:]))' ${line}`)
  for (const install of ['pnpm install', 'env -C / pnpm --prefix=$HOME/app install'])
    expect(await byProgram(install)).toMatchObject({ exitCode: 1, stderr: expect.stringContaining('as a command of its own') })
  expect(await byProgram('pnpm --version')).toMatchObject({ exitCode: 0 })
  expect(await exec('cd ~/app && pnpm list')).toMatchObject({ exitCode: 0, stdout: expect.stringContaining('left') })
  expect(existsSync(kept)).toBe(true)
  expect(await exec('cd ~/app && pnpm add right | cat; exit ${PIPESTATUS[0]}')).toMatchObject({ exitCode: 0 })
  expect(
    await exec("pnpm --prefix ~/app install && cd ~/app && node -p \"require('left') + require('right') + require('young')\""),
  ).toMatchObject({
    exitCode: 0,
    stdout: expect.stringMatching(/leftrightyoung\n$/),
  })
  expect((await exec('cd ~/app && pnpm add new')).exitCode).toBe(1)
  expect(existsSync(kept)).toBe(true)
  expect(record().storeDir).toBe(store)
  await asPerson('add', 'other')
  expect(existsSync(kept)).toBe(true)
}, 60_000)

test('npx runs what the project has installed, and downloads nothing if told so', async () => {
  const { disk, run } = await openShell()
  const inModules = (name: string) => path.join(disk.work, 'node_modules', name)
  disk.write(path.join(disk.work, 'package.json'), '{}')
  disk.write(inModules('@me/tool/package.json'), '{"bin":{"make":"a.js","mk":"a.js"}}')
  chmodSync(disk.write(inModules('.bin/make'), '#!/bin/sh\necho "made $1"\n'), 0o755)
  expect(await run('mkdir -p src && cd src && npx --no @me/tool it')).toMatchObject({ exitCode: 0, stdout: 'made it\n' })
  expect((await run('npx -c "make it && echo done"')).stdout).toBe('made it\ndone\n')
  // In a home folder of the agent's choice, programs would find settings that the agent has written.
  expect((await run('export HOME=$PWD; pnpm exec printenv HOME')).stdout).toBe(`${process.env['HOME']}\n`)
  expect((await run('npx --version')).stdout).toMatch(/^\d+\.\d+\.\d+\n$/)
  expect(await run('npx --no-install other --yes')).toMatchObject({
    exitCode: 1,
    stderr: expect.stringContaining('other is not installed'),
  })
}, 30_000)

test('commands that would change the computer are refused', async () => {
  const { run } = await openShell()
  expect(await run('pnpm setup --force')).toMatchObject({
    exitCode: 1,
    stderr: expect.stringContaining('Shell profile changes are not supported'),
  })
  expect(await run('pnpm env use --global 20')).toMatchObject({
    exitCode: 1,
    stderr: expect.stringContaining('Node.js version is managed'),
  })
})

test('options reach the right program', () => {
  const without = (line: string) => withoutGlobalFlags(line.split(' ')).join(' ')
  expect(without('-g add left')).toBe('add left')
  expect(without('--filter x i --global')).toBe('--filter x i')
  expect(without('test -g adds')).toBe('test -g adds')
  expect(without('add left -- -g')).toBe('add left -- -g')
  const npx = (line: string) => npxArgs(line.split(' ')).join(' ')
  expect(npx('-y -p a --package b tool -y -p x')).toBe('--package=a --package=b tool -y -p x')
  expect(npx('--yes -- tool --yes')).toBe('tool --yes')
})

test('only the addresses of registries are used from the person’s settings', () => {
  const text =
    'registry = https://a.test/\n@me:registry=https://b.test\n//a.test/:_authToken=X\nregistry=https://me:secret@a.test\n_auth=X\n'
  expect(registrySettings(text)).toEqual(['registry = https://a.test/', '@me:registry=https://b.test'])
})

test('if the sandbox cannot create links, each set of packages has its own folder', async () => {
  const { disk } = await openShell()
  const planned = (...args: string[]) => dlxPlan(args, chatTools(CHAT).caches)
  const plan = planned('-p', 'b@^1', '--package=@me/a', 'tool', '-x')
  expect(plan).toMatchObject({ packages: ['b@^1', '@me/a'], command: 'tool', args: ['-x'] })
  expect(planned('-p', '@me/a', '-p', 'b@^1', 'tool')?.dir).toBe(plan?.dir)
  expect(planned('@me/a@2')?.command).toBe('a')
  for (const args of [[], ['--shell-mode', 'a'], ['../a'], ['me/a'], ['-p']]) expect([args, planned(...args)]).toEqual([args, undefined])
  if (!plan) return

  const layout = await disk.layout()
  expect(dlxInstall(plan, layout, false)).toMatchObject({ ready: false, install: { project: plan.dir } })
  expect(readFileSync(path.join(plan.dir, 'pnpm-workspace.yaml'), 'utf8')).toBe('allowBuilds:\n  "b": true\n  "@me/a": true\n')
  const put = (name: string, manifest: object) =>
    disk.write(path.join(plan.dir, 'node_modules', name, 'package.json'), JSON.stringify(manifest))
  put('b', { bin: 'b.js' })
  expect(dlxProgram(plan)).toBeUndefined()
  put('@me/a', { bin: { other: './bin/other.js' } })
  expect(dlxProgram(plan)).toBe(path.join(plan.dir, 'node_modules/@me/a/bin/other.js'))
  disk.write(path.join(plan.dir, 'node_modules/.modules.yaml'), '{}')
  expect(dlxInstall(plan, layout, false)).toEqual({ ready: true })

  const other = planned('c')
  if (other) symlinkSync(disk.home, other.dir)
  expect(other && dlxInstall(other, layout, false)).toEqual({ ready: false })
  expect(existsSync(disk.at('package.json'))).toBe(false)
})
