// `node build/unused-exports.ts`, a step of `npm run check`: fails if an export is imported nowhere, or only by tests. So a file's exports
// are exactly what others use of it, and the linter finds code that nobody uses any more.
import { globSync } from 'node:fs'
import path from 'node:path'
import { readModule, type Module } from './imports.ts'

/** Opened by file name: scenes by tests (`tests/browser/open-scene.ts`), the editor in pages, the window's first frame by the build. */
const BY_NAME = /scenes\.tsx$|\/(?:start-editor\.ts|first-frame\.tsx)$/
/** What only tests may use: the parts of a fake desktop, and what sets one up. */
const FOR_TESTS = /\/src\/(?:testing|memory)\//
/** Exports that no other file needs yet. */
const OFFERED = new Set([
  // The kit's components come in families, which stay complete.
  'DialogOverlay',
  'DialogPortal',
  'PopoverAnchor',
  'SidebarInput',
  'SidebarInset',
  // With these, tests look inside.
  'forgetServedAppCatalog',
  'lastResult',
  'loadedStages',
  'openWaits',
  'PageEditor',
  'ScrollerCommands',
  'TileSection',
  'walkBack',
])
const isTest = (file: string) => /\.(?:test|bench|fixture)\.tsx?$|scenes\.tsx$|^tests\//.test(file)

/** Returns the exports of these modules that nothing but tests uses, not even their own file. */
export function unusedExports(modules: ReadonlyMap<string, Module>): string[] {
  const used = new Map(Array.from(modules.keys(), (file) => [file, new Set<string>()]))
  const tested = new Map(Array.from(modules.keys(), (file) => [file, new Set<string>()]))
  for (const [file, { imports, text }] of modules)
    for (const { from, names = text.match(/[\w$]+/g) ?? [] } of imports)
      for (const name of names) (isTest(file) ? tested : used).get(from)?.add(name)
  return Array.from(modules).flatMap(([file, { exports, text }]) =>
    exports.flatMap(({ line, name }) => {
      if (BY_NAME.test(file) || OFFERED.has(name) || used.get(file)?.has(name)) return []
      if (!tested.get(file)?.has(name)) return `${file}:${line} exports ${name}, which no other file imports`
      const isUsedInside = (text.match(/[\w$]+/g) ?? []).filter((word) => word === name).length > 1
      return isTest(file) || FOR_TESTS.test(file) || isUsedInside ? [] : `${file}:${line} exports ${name}, which only tests use`
    }),
  )
}

if (import.meta.main) {
  const files = globSync(['*.config.ts', '{bridge,build,main,packages,page-editor,src,tests}/**/*.{ts,tsx,mjs}'], {
    cwd: path.resolve(import.meta.dirname, '..'),
    exclude: (name) => name === 'node_modules' || name.endsWith('.d.ts'),
  }).map((file) => file.split(path.sep).join('/'))
  const found = unusedExports(new Map(files.map((file) => [file, readModule(file)])))
  for (const fault of found) console.error(fault)
  if (found.length) process.exitCode = 1
}
