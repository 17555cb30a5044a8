/*
 * Tries out title lookup, first on Markdown strings alone and then on real files in a temporary
 * folder. The file test goes in order: it looks up a batch, repeats it with the folder refused,
 * then rewrites a file whose title is already remembered.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { temporaryFolder } from '../actions/file-actions.fixture.ts'
import { createDisk } from '../disk/disk.ts'
import { fileTitles, markdownTitle, titleOfFile } from './titles.ts'

const disk = createDisk()
afterAll(disk.end)
const viewRule = () => ({ refused: [], viewable: [], work: [] })
const services = { disk, platform: process.platform, viewRule }

// A declared title wins over a heading, “#tag” lacks the space that a heading needs, and front
// matter that is never closed declares nothing.
test.each([
  ["---\ntitle: 'Costs of *the* tour'\n---\n# Other", 'Costs of the tour'],
  ['\uFEFF---\r\ntitle:   Plan  \r\n---\r\n', 'Plan'],
  ['---\nauthor: Ann\n---\n\n## Name ##\n', 'Name'],
  ['#tag\n\n# The `read_file` **tool**', 'The read_file tool'],
  ['---\ntitle: never closed\n# Heading', 'Heading'],
  ['Only words', null],
])('%j is titled %s', (markdown, title) => expect(markdownTitle(markdown)).toBe(title))

test('files are named by their own titles, and a missing one does not affect the others', async () => {
  const folder = temporaryFolder()
  const at = (name: string) => path.join(folder, name)
  const drawing = '<svg><title>Drawing</title></svg>'
  // Each “ü” takes two bytes, so the title starts after about 40,000 bytes, in the third chunk of
  // 16 KiB.
  writeFileSync(at('page.html'), `<!doctype html><!-- ${'ü'.repeat(20_001)} --><title lang=en>Fish &amp;\n chips</title>${drawing}`)
  writeFileSync(at('plain.htm'), `<body>${drawing}${'<b>'.repeat(9000)}`)
  writeFileSync(at('notes.md'), `${'words\n'.repeat(10_000)}# Straße\n`)
  writeFileSync(at('script.js'), '# no title')
  mkdirSync(at('folder.md'))
  const paths = ['page.html', 'plain.htm', 'notes.md', 'script.js', 'folder.md', 'gone.md'].map(at)
  expect(await fileTitles(paths, services)).toEqual({ [at('page.html')]: 'Fish & chips', [at('notes.md')]: 'Straße' })
  // The titles are remembered by now, so this holds only because refusal is checked before the
  // remembered titles.
  const closed = { ...services, viewRule: () => ({ ...viewRule(), refused: [folder] }) }
  expect(await fileTitles(paths, closed)).toEqual({})
  chmodSync(at('notes.md'), 0o600)
  writeFileSync(at('notes.md'), '# New')
  // In Latin-1, “é” is a single byte that is invalid as UTF-8 here, which makes the reader decode
  // the bytes again.
  writeFileSync(at('old.md'), Buffer.from('# Café, à Liège\n\nLes détails du séjour.\n', 'latin1'))
  expect(await titleOfFile(at('old.md'), services)).toBe('Café, à Liège')
  expect(await titleOfFile(at('notes.md'), services)).toBe('New')
})
