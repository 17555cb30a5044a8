/*
 * Feeds planCopy a made-up listing of a skill and checks which links it keeps and how it rewrites
 * them, without touching the disk.
 */
import { expect, test } from 'vitest'
import { planCopy } from './copy-skill-files.ts'

test('a copy contains the links that stay within the skill, whatever is around it', () => {
  const links = {
    'a/up': '../b',
    'a/through': 'up/file',
    around: '../skill/b/file',
    absolute: '/skill/b/file',
    left: 'tests/x',
    loop: 'loop',
    self: '.',
    // Through a folder that is less deep than it seems.
    'a/deep': 'up/../../b',
  }
  const entries = ['a', 'b'].map((relativePath) => ({ kind: 'directory' as const, relativePath }))
  const linked = Object.entries(links).map(([relativePath, link]) => ({ kind: 'symlink' as const, relativePath, link }))
  // `a/through` first becomes `a/up/file`; since `a/up` leads to `b`, it ends at `b/file`, written
  // from `a` as `../b/file`. `loop` is dropped once MAX_LINKS runs out.
  expect(planCopy([...entries, { kind: 'file', relativePath: 'b/file' }, ...linked])).toEqual({
    folders: ['a', 'b'],
    files: ['b/file'],
    links: [
      ['a/up', '../b'],
      ['a/through', '../b/file'],
      ['a/deep', '../b'],
    ],
  })
})
