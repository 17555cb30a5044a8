import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { parseSync } from 'vite'
import { targetOf } from './arrows.ts'

const root = path.resolve(import.meta.dirname, '..')

/** What a module imports from another one of the project. Without `names`, it may use any export. */
type Import = { from: string; names?: string[]; typesOnly: boolean }
export type Module = { exports: { name: string; line: number }[]; imports: Import[]; text: string }

/** Reads what a source file exports and imports. Files are named from the project's root, with `/`. */
export function readModule(file: string): Module {
  const text = readFileSync(path.join(root, file), 'utf8')
  const { errors, module } = parseSync(file, text, { lang: file.endsWith('x') ? 'tsx' : 'ts' })
  if (errors.length) throw new Error(`${file} can't be read: ${errors[0].message}`)
  const imports: Import[] = []
  const take = (wanted: string, entries: readonly { importName: { kind: string; name: string | null }; isType: boolean }[]) => {
    const from = targetOf(file, wanted.replace(/\?.*/, ''))
    if (from === undefined) return
    const isNamed = entries.every(({ importName: { kind } }) => kind === 'Name' || kind === 'Default')
    const names = entries.map(({ importName }) => importName.name ?? 'default')
    imports.push({ from, ...(isNamed && { names }), typesOnly: entries.length > 0 && entries.every(({ isType }) => isType) })
  }
  for (const { entries, moduleRequest } of module.staticImports) take(moduleRequest.value, entries)
  const given = module.staticExports.flatMap(({ entries }) => entries)
  for (const entry of given) if (entry.moduleRequest) take(entry.moduleRequest.value, [entry])
  // Dynamic imports, and types that are imported in the middle of a line.
  for (const [, wanted] of text.matchAll(/\bimport\(\s*['"]([^'"]+)['"]/g)) {
    const from = targetOf(file, wanted)
    if (from !== undefined) imports.push({ from, typesOnly: false })
  }
  const lineAt = (place: number) => text.slice(0, place).split('\n').length
  const exports = given.flatMap(({ exportName: { kind, name }, start }) =>
    kind === 'Name' && name !== null ? { name, line: lineAt(start) } : [],
  )
  return { exports, imports, text }
}

/** Returns a module and everything that it needs to run. */
export function withDependencies(entry: string): string[] {
  const files = new Set([entry])
  for (const file of files)
    for (const { from, typesOnly } of readModule(file).imports) if (!typesOnly && existsSync(path.join(root, from))) files.add(from)
  return Array.from(files).toSorted()
}

/** Changes as soon as the code of a module, or of anything that it needs to run, changes. */
export function codeHash(entry: string): string {
  const hash = createHash('sha256')
  for (const file of withDependencies(entry)) hash.update(file).update(readFileSync(path.join(root, file)))
  return hash.digest('base64url')
}
