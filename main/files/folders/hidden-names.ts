import type { FolderServices } from './services.ts'

const TIMEOUT_MS = 5000
/** The folder is handed over apart from the script, which therefore reads the same for every name. */
const HIDDEN_ON_WINDOWS =
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8; Get-ChildItem -LiteralPath $env:TESSELWICK_FOLDER -Force -Name -Attributes Hidden'

/**
 * The names that the system hides in a folder, beside those with a dot: by a mark of the file on Windows, by a list that lies in the
 * folder on Linux. On a Mac the Finder tells.
 */
export async function hiddenEntryNames(folder: string, { disk, platform, run }: Pick<FolderServices, 'disk' | 'platform' | 'run'>) {
  if (platform === 'linux') return new Set(await disk.look('lines', { at: `${folder.replace(/\/$/, '')}/.hidden` }).catch(() => []))
  if (platform !== 'win32') return new Set<string>()
  const args = ['-NoProfile', '-NonInteractive', '-Command', HIDDEN_ON_WINDOWS]
  const { code, stdout } = await run('powershell.exe', args, { env: { ...process.env, TESSELWICK_FOLDER: folder }, timeoutMs: TIMEOUT_MS })
  return new Set(code === 0 ? stdout.split(/\r?\n/).filter(Boolean) : [])
}
