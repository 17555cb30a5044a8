import { readFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'

/** Where packages come from, and nothing of who asks for them. */
const REGISTRY_SETTING = /^(?:registry|@[\w.~-]+:registry|cafile)\s*=\s*(.+)$/
/** A name and a password in an address, or a variable that may stand for them. */
const HOLDS_SECRET = /:\/\/[^/]*@|\$\{/

/**
 * A file with the registries that the person's own npm settings name, for programs that may not read those settings,
 * since they hold keys. Nothing where they name none.
 */
export function registrySettingsFile(runtimeDir: string, sources: readonly string[] = personsSettings()): string | undefined {
  const lines = sources.flatMap((file) => registrySettings(textOf(file)))
  if (lines.length === 0) return undefined
  const text = `${lines.join('\n')}\n`
  // No program of an agent writes there.
  const file = path.join(runtimeLayout(runtimeDir).preload, 'npmrc')
  if (textOf(file) !== text) writeWholeFile(file, text)
  return file
}

/** The computer's settings first: of two lines for one thing the later one holds. */
const personsSettings = () => [
  ...(process.platform === 'win32' ? [] : ['/etc/npmrc', '/usr/local/etc/npmrc']),
  path.join(os.homedir(), '.npmrc'),
]

export const registrySettings = (text: string): string[] =>
  text.split(/\r?\n/).flatMap((line) => (REGISTRY_SETTING.test(line.trim()) && !HOLDS_SECRET.test(line) ? [line.trim()] : []))

function textOf(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    // Most people have none.
    return ''
  }
}
