// `node build/unused-exports.ts`, a step of `npm run check`: fails if an export is imported nowhere. So a file's exports are exactly what
// others use of it, and the linter finds code that nobody uses any more.
import { globSync } from 'node:fs'
import path from 'node:path'
import { readModule, type Module } from './imports.ts'

/** Opened by file name: scenes by tests (`tests/browser/open-scene.ts`), the editor in pages, the window's first frame by the build. */
const BY_NAME = /scenes\.tsx$|\/(?:start-editor\.ts|first-frame\.tsx)$/
/** Exports that no screen uses yet. */
const OFFERED = new Set([
  'CardPresence',
  'ComposerDraftContext',
  'PictureViewer',
  'ProjectWords',
  'READ_PAGE_TEXT',
  'providerMetadataAtom',
  'useCardOpens',
  'useCloseOnWindowBlur',
  'useTargetAgentLastAt',
  'useTaskMessages',
  // The kit's components come in families, which stay complete.
  'DialogOverlay',
  'DialogPortal',
  'PopoverAnchor',
  'SidebarInput',
  'SidebarInset',
])

/** Returns the exports of these modules that none of the others imports. */
export function unusedExports(modules: ReadonlyMap<string, Module>): string[] {
  const used = new Map(Array.from(modules.keys(), (file) => [file, new Set<string>()]))
  for (const { imports, text } of modules.values())
    for (const { from, names = text.match(/[\w$]+/g) ?? [] } of imports) for (const name of names) used.get(from)?.add(name)
  return Array.from(modules).flatMap(([file, { exports }]) =>
    exports.flatMap(({ line, name }) =>
      BY_NAME.test(file) || OFFERED.has(name) || used.get(file)?.has(name)
        ? []
        : `${file}:${line} exports ${name}, which no other file imports`,
    ),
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
