import os from 'node:os'
import path from 'node:path'
import { textNow } from '@tesselwick/workspace/lib/files/read-whole.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { runtimeLayout } from '../../base/runtime-layout.ts'

/** Settings that say where packages come from. Leaves out everything about the person's accounts. */
const REGISTRY_SETTING = /^(?:registry|@[\w.~-]+:registry|cafile)\s*=\s*(.+)$/
/** A name and password in an address, or a variable that may stand for them. */
const HOLDS_SECRET = /:\/\/[^/]*@|\$\{/

/**
 * A file with the registries from the person's own npm settings. Programs may not read those settings themselves, because they contain
 * keys. Undefined if they name no registries.
 */
export function registrySettingsFile(runtimeDir: string, sources: readonly string[] = personsSettings()): string | undefined {
  const lines = sources.flatMap((file) => registrySettings(textNow(file) ?? ''))
  if (lines.length === 0) return undefined
  const text = `${lines.join('\n')}\n`
  // Agents' programs can't write there.
  const file = path.join(runtimeLayout(runtimeDir).preload, 'npmrc')
  if ((textNow(file) ?? '') !== text) writeWholeFile(file, text)
  return file
}

/** The registry from which Node.js packages come. */
export function packageRegistry(sources: readonly string[] = personsSettings()): string {
  const named = sources.flatMap((file) => registrySettings(textNow(file) ?? '')).findLast((line) => /^registry\s*=/.test(line))
  return named?.replace(/^registry\s*=\s*/, '') ?? 'https://registry.npmjs.org/'
}

/** The computer's settings come first, because later lines override earlier ones. */
const personsSettings = () => [
  ...(process.platform === 'win32' ? [] : ['/etc/npmrc', '/usr/local/etc/npmrc']),
  path.join(os.homedir(), '.npmrc'),
]

export const registrySettings = (text: string): string[] =>
  text.split(/\r?\n/).flatMap((line) => (REGISTRY_SETTING.test(line.trim()) && !HOLDS_SECRET.test(line) ? [line.trim()] : []))
