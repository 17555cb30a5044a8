/*
 * Checks the reading and rewriting of settings text against git itself, so that the full lists of
 * expected settings needn't be written by hand. One awkward text is changed in several ways, and
 * after each change the parser and a real git must list the same settings in the same order. Some
 * exact values are checked as well, since both could agree on a text in which the change was never
 * made.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { settingsIn, withoutSettings, withSectionNamed, withSetting, type Setting } from './settings-text.ts'

const TEXT = `# mine
[core] bare = false ; no
	FileMode
[remote "Ori\\"gin.x"]
	url = " a # b" c \\"d\\" # why
	fetch = one\\
two\\tthree
[branch.Old]
	merge = refs/heads/x
[core]
	editor = "a;b"
`

function asGitReads(text: string): Setting[] {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'settings-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const file = path.join(folder, 'config')
  writeFileSync(file, text)
  // With `--null`, git ends each entry with a NUL and puts a newline between key and value. An
  // entry without that newline, like `FileMode` here, was written without `=` and counts as true.
  return execFileSync('git', ['config', '--file', file, '--null', '--list'], { encoding: 'utf8' })
    .split('\0')
    .filter(Boolean)
    .map((entry) => ({ key: entry.split('\n', 1)[0], value: entry.includes('\n') ? entry.slice(entry.indexOf('\n') + 1) : 'true' }))
}

test('git’s settings are read and changed as git itself reads them', () => {
  expect(settingsIn(TEXT)).toEqual(asGitReads(TEXT))
  const odd = ' a "b" \\ # ;\t\nc '
  const changed = [
    withSetting(TEXT, 'core.editor', odd),
    withSetting(TEXT, 'core.bare', 'true'),
    withSetting(TEXT, 'remote.Ori"gin.x.url', 'second', { isAdded: true }),
    withSetting(TEXT, 'user.name', 'Ann'),
    withSetting('', 'branch.a "b\\.c.remote', 'origin'),
    withoutSettings(TEXT, ({ key }) => key.startsWith('core.')),
    withSectionNamed(TEXT, 'remote.Ori"gin.x', 'remote.new'),
    withSectionNamed(TEXT, 'core'),
  ]
  for (const text of changed) expect(settingsIn(text)).toEqual(asGitReads(text))
  const valuesOf = (text: string, key: string) => settingsIn(text).flatMap((each) => (each.key === key ? each.value : []))
  expect(valuesOf(changed[0], 'core.editor')).toEqual([odd])
  expect(valuesOf(changed[1], 'core.bare')).toEqual(['true'])
  expect(valuesOf(changed[2], 'remote.Ori"gin.x.url')).toEqual([' a # b c "d"', 'second'])
  expect(valuesOf(changed[4], 'branch.a "b\\.c.remote')).toEqual(['origin'])
  // The backslash after `one` continues the value on the next line, so `two` follows directly, and
  // the written `\t` becomes a real tab.
  expect([valuesOf(changed[5], 'core.editor'), valuesOf(changed[6], 'remote.new.fetch')]).toEqual([[], ['onetwo\tthree']])
  expect(changed[7]).toContain('# mine')
})
