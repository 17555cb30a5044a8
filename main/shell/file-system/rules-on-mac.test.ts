/*
 * Runs real moves through RulesFs in a temporary home that is allowed as a whole, except for one
 * file closed by a deeper rule.
 */
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Level } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Mount } from '../contracts.ts'
import { RulesFs } from './rules-fs.ts'

// Hoisted above the imports, so modules that read the platform while loading already see macOS.
vi.hoisted(() => Object.defineProperty(process, 'platform', { value: 'darwin' }))

test('changing the case of a folder’s name cannot move it around a closed place', async () => {
  const home = realpathSync(mkdtempSync(path.join(tmpdir(), 'rules-')))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const at = (name: string) => path.join(home, name)
  mkdirSync(at('staged/fish'), { recursive: true })
  writeFileSync(at('staged/fish/config.fish'), 'run-me')

  const rule = (level: Level, place: string) => ({ level, path: place, source: 'system' }) as const
  const rules = { home, rules: [rule('allow', home), rule('never', at('.config/fish/config.fish'))], dangerouslyAllowEveryFolder: false }
  const chat: Mount = { hostRoot: home, shellRoot: home, readOnly: false }
  const layout = { chat, folders: [], skills: [], temp: [], rules }
  const fs = new RulesFs({ layout, listings: { count: 0 }, onRefusal: () => {}, readLimit: 100 })
  // The rule names only the file, yet moving its would-be parent is refused:
  // staged/fish/config.fish would land on .config/fish/config.fish. On a disk that ignores case,
  // .CONFIG is the same folder.
  for (const name of ['.config', '.CONFIG']) await expect(fs.mv(at('staged'), at(name))).rejects.toThrow('EACCES')
  // Sharing the first letters is not enough to be refused. This also needs both refused moves to
  // have left the source in place.
  await fs.mv(at('staged'), at('.configured'))
  expect(existsSync(at('.configured/fish'))).toBe(true)
})
