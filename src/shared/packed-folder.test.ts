/*
 * Packs a large listing, sends it through JSON as text and unpacks it, expecting the same event
 * back.
 */
import { expect, test } from 'vitest'
import type { ComputerEntry, FolderPatch } from './computer-folder-patch.ts'
import { packFolder, unpackFolder } from './packed-folder.ts'

const times = { ino: 7, createdAt: 1_798_354_712_345.123, modifiedAt: 0.5 }
/**
 * Only `Letters` and the file with quotes fit the columns. The other five lack a value or have a
 * special property, so they travel whole. The size 0 must not be taken for a folder, which is
 * marked by -1.
 */
const odd = (path: (name: string) => string): ComputerEntry[] => [
  { kind: 'folder', name: 'Letters', path: path('Letters'), ...times },
  { kind: 'folder', name: '.git', path: path('.git'), hidden: true, ...times },
  { kind: 'file', name: 'gone', path: path('gone') },
  { kind: 'folder', name: 'link', path: path('link'), createdAt: 1, modifiedAt: 2 },
  { kind: 'file', name: 'Notes.app', path: path('Notes.app'), package: true, typeName: 'Application', ...times },
  { kind: 'file', name: 'a "b", \\ü\n.txt', path: path('a "b", \\ü\n.txt'), changedAt: 1.5, size: 0, mimeType: 'text/plain', ...times },
  { kind: 'file', name: 'plan.md', path: path('plan.md'), displayName: 'plan', size: 7, mimeType: 'text/markdown', ...times },
]

// The last two folders already end in a separator, which must not be doubled when the paths are
// rebuilt.
test.each([
  ['/home/ann/Many', (name: string) => `/home/ann/Many/${name}`],
  ['/', (name: string) => `/${name}`],
  ['C:\\', (name: string) => `C:\\${name}`],
])('a large folder at %s arrives in a window as it was read', async (path, pathOf) => {
  const entries = Array.from({ length: 2000 }, () => odd(pathOf)).flat()
  const event: FolderPatch = {
    kind: 'snapshot',
    folder: { kind: 'listing', path, display: path, entries, total: entries.length, truncated: false },
  }
  let rests = 0
  const sent = await packFolder(event, async () => rests++)
  // The 14,000 entries make three parts of up to 5000, with a rest before the second and the
  // third.
  expect([sent.kind, rests]).toEqual(['packed', 2])
  expect(unpackFolder(JSON.parse(JSON.stringify(sent)))).toEqual(event)
})
