/*
 * Runs commands in real chat shells wrapped by `tellingNodeVersion`, and checks when a note about
 * another Node.js appears in stderr. A fake `node` at the front of `PATH` plays the person's own
 * one, while the agent's `node` is expected to report the version that runs these tests. The last
 * two tests check the reading of version ranges and of `PATH` without a shell.
 */
import { chmodSync } from 'node:fs'
import path from 'node:path'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { chat, CHAT, createChatDisk, grant } from '../../shell/file-system/chat-disk.fixture.ts'
import { foldersAdded } from '../../shell/launch/command-context.ts'
import { createChatShell } from '../../shell/worker/chat-shell.ts'
import { allowsMajor, tellingNodeVersion } from './persons-node.ts'

const OWN = process.versions.node

function openProject(theirs: string) {
  const disk = createChatDisk()
  const [code, bin] = [disk.at('code'), disk.at('programs')]
  const file = disk.write(path.join(bin, 'node'), `#!/bin/sh\necho v${theirs}\n`)
  chmodSync(file, 0o755)
  vi.stubEnv('PATH', `${bin}:${process.env['PATH']}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  disk.set(chat({ grants: [grant(code), grant(bin)] }))
  return {
    bin,
    disk,
    agent: () => {
      const sessionId = StoreId.newSessionId()
      // Every command gets a new shell and a new wrapper, and only the session stays the same.
      // What was already told must therefore be remembered outside the wrapper. Calling `agent()`
      // again starts a session that was told nothing.
      return async (command: string) => {
        const options = { chatId: CHAT, sessionId, layout: await disk.layout() }
        return tellingNodeVersion(await createChatShell(options), options).exec(command)
      }
    },
  }
}

test('an agent is told once that a project is for another Node.js, and how to run that', async () => {
  const { agent, bin, disk } = openProject('20.1.2')
  disk.write(disk.at('code/app/package.json'), '{}')
  disk.write(disk.at('code/old/package.json'), '{ "engines": { "node": ">=18 <21" } }')
  const run = agent()
  expect((await run('node -v')).stderr).toBe('')
  const { stderr, stdout } = await run('cd ~/code/app && node -v')
  expect([stdout, stderr]).toEqual([`v${OWN}\n`, expect.stringContaining(`PATH="${bin}:$PATH" npm test`)])
  expect((await run('cd ~/code/app && node -v')).stderr).toBe('')
  expect((await agent()('cd ~/code/old; node -v')).stderr).toContain('package.json asks for >=18 <21')
  expect((await run(`PATH="${bin}:$PATH" node -v; export PATH="${bin}:$PATH"; sh -c 'node -v'`)).stdout).toBe('v20.1.2\nv20.1.2\n')
  // Only the error's text matters, so no compiled module is needed. Unlike the note on versions,
  // this advice has to come each time.
  const failing = `cd ~/code/app; node -e 'throw Error("was compiled against a different Node.js version using NODE_MODULE_VERSION 115")'`
  for (let time = 0; time < 2; time++) expect((await run(failing)).stderr).toContain("Don't compile it anew")
}, 60_000)

test('nothing is said if the person has the same Node.js, unless the project names another one', async () => {
  const { agent, disk } = openProject(OWN)
  disk.write(disk.at('code/app/package.json'), '{ "engines": { "node": ">=18" } }')
  expect((await agent()('cd ~/code/app && node -v')).stderr).toBe('')
  // Lies one folder above `app`, so it must be found from a parent folder. It brings a note
  // although both versions are equal.
  disk.write(disk.at('code/.nvmrc'), 'v18\n')
  expect((await agent()('cd ~/code/app && node -v')).stderr).toContain('.nvmrc asks for v18')
}, 60_000)

test('ranges of versions are read as npm does', () => {
  // A range fits if some version of the major does: `>=18 <26.3` takes in 26.0, while `>=18 <26`
  // ends just before it.
  const ranges = { '>=20': true, '^20 || ^26.1': true, '18 - 26': true, '26.x': true, '*': true, '>=18 <26.3': true, v26: true }
  const others = { '20': false, '>=18 <26': false, '^18 || ~20.1.0': false, '<=24': false, '18 - 20': false }
  for (const [range, isIn] of Object.entries({ ...ranges, ...others })) expect([range, allowsMajor(range, 26)]).toEqual([range, isIn])
})

test('the folder of the computer’s programs can be put first too', () => {
  // The standard folders count once: a second `/usr/bin` is reported as added, and a missing one
  // changes nothing.
  const added = { '/usr/bin:/bin': [], '/usr/bin:/usr/bin:/bin': ['/usr/bin'], '/x:/usr/bin:/bin:/y': ['/x', '/y'], '/bin:/x': ['/x'] }
  for (const [given, folders] of Object.entries(added)) expect([given, foldersAdded(given)]).toEqual([given, folders])
})
