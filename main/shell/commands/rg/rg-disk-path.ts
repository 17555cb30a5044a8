import { createRequire } from 'node:module'

/** The ripgrep that comes with the app; undefined if there is none for this computer. */
export const RG_DISK_PATH: string | undefined = findRipgrep()

function findRipgrep(): string | undefined {
  try {
    const own = createRequire(import.meta.url).resolve('@vscode/ripgrep')
    const program = process.platform === 'win32' ? 'rg.exe' : 'rg'
    return createRequire(own).resolve(`@vscode/ripgrep-${process.platform}-${process.arch}/bin/${program}`)
  } catch {
    // The `rg` command reports that it is missing.
    return undefined
  }
}
