import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { isHeldTo } from './held-files.ts'

test.each([
  ['main/shell/launch/node.ts', true],
  ['main/shell/launch/node.test.ts', false],
  ['main/shell/changes/originals.ts', false],
  ['main/agent-tools/seen-files.ts', true],
  ['main/shell-worker.ts', false],
  ['packages/shared/src/a.ts', false],
])('in %s, names are refused: %s', (file, isHeld) => expect(isHeldTo(file)).toBe(isHeld))

const REFUSED = `
import fs, { lstatSync, readFileSync as read, type Stats } from 'node:fs'
import { open } from 'node:fs/promises'
read('/etc/hosts')
fs.rmSync('a')
export const list = (look = fs.readdirSync, file = open) => [look, file]
export * from 'node:fs'
export const late = import('node:fs/promises')
`
const FINE = `
import fs, { closeSync, constants, createReadStream, existsSync, lstatSync, readFileSync, type Stats } from 'node:fs'
import { realpath } from 'node:fs/promises'
readFileSync('/proc/self/stat')
readFileSync(\`/proc/\${1}/stat\`)
createReadStream('', { fd: 3 })
closeSync(constants.O_RDONLY)
export const looks = [existsSync('a'), lstatSync('a'), fs.statSync('a'), realpath('a')]
export const call = (read: typeof readFileSync, stats: Stats) => [read, stats]
`

test('reading, changing and listing by name is refused, however it is imported; looking and open files are not', () => {
  const folder = mkdtempSync(path.resolve('main/shell/.held-'))
  onTestFinished(() => rmSync(folder, { force: true, recursive: true }))
  mkdirSync(folder, { recursive: true })
  for (const [name, text] of Object.entries({ refused: REFUSED, fine: FINE })) writeFileSync(path.join(folder, `${name}.ts`), text)
  const config = path.join(folder, 'rules.json')
  const rules = { jsPlugins: [path.resolve('build/held-files.ts')], categories: { correctness: 'off' }, rules: { 'held/by-name': 'error' } }
  writeFileSync(config, JSON.stringify(rules))
  const { stdout } = spawnSync('node_modules/.bin/oxlint', ['-c', config, '-f', 'unix', folder], { encoding: 'utf8' })
  const lines = stdout.split('\n').flatMap((line) => /(\w+)\.ts:(\d+):/.exec(line)?.slice(1).join(' ') ?? [])
  expect(lines.toSorted()).toEqual(['refused 4', 'refused 5', 'refused 6', 'refused 6', 'refused 7', 'refused 8'])
})
