/*
 * Puts a dangling link and a named pipe where the configuration files belong, then checks that
 * `nodeToolsEnvIn` returns without following the one or blocking on the other.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createChatDisk } from '../file-system/chat-disk.fixture.ts'
import { nodeToolsEnvIn } from './node-tools-env.ts'

test('a file that a chat has put in place of a configuration file is not opened', () => {
  const disk = createChatDisk()
  const config = disk.at('config')
  mkdirSync(config)
  // The link's target doesn't exist, so a check that follows links would take `npmrc` for missing.
  symlinkSync(disk.at('planted'), path.join(config, 'npmrc'))
  // Opening the pipe would block until somebody reads from it.
  spawnSync('mkfifo', [path.join(config, 'npmrc-global')])
  expect(nodeToolsEnvIn({ caches: disk.at('caches'), config })['npm_config_userconfig']).toBe(path.join(config, 'npmrc'))
  expect(existsSync(disk.at('planted'))).toBe(false)
})
