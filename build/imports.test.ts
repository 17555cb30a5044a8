import { expect, test } from 'vitest'
import { withDependencies, type Module } from './imports.ts'
import { unusedExports } from './unused-exports.ts'

test('finds exports that no other file imports, unless a whole module is imported', () => {
  const exporting = (...names: string[]): Module => ({ exports: names.map((name) => ({ name, line: 1 })), imports: [], text: '' })
  const modules = new Map<string, Module>([
    ['a.ts', exporting('used', 'forgotten')],
    ['b.ts', exporting('late', 'never')],
    [
      'c.ts',
      {
        exports: [],
        imports: [
          { from: 'a.ts', names: ['used'], typesOnly: false },
          { from: 'b.ts', typesOnly: false },
        ],
        text: 'b.late()',
      },
    ],
  ])
  expect(unusedExports(modules)).toEqual([
    'a.ts:1 exports forgotten, which no other file imports',
    'b.ts:1 exports never, which no other file imports',
  ])
})

test('a module needs everything that it imports, except types', () => {
  expect(withDependencies('build/unused-exports.ts')).toEqual(['build/arrows.ts', 'build/imports.ts', 'build/unused-exports.ts'])
  expect(withDependencies('packages/shared/src/joint.ts')).toEqual(['packages/shared/src/joint.ts'])
})
