import { createRequire } from 'node:module'

/** The ripgrep that comes with the app; absent where none was built for this computer. */
export const RG_DISK_PATH: string | undefined = findRipgrep()

function findRipgrep(): string | undefined {
  try {
    const own = createRequire(import.meta.url).resolve('@vscode/ripgrep')
    const program = process.platform === 'win32' ? 'rg.exe' : 'rg'
    return createRequire(own).resolve(`@vscode/ripgrep-${process.platform}-${process.arch}/bin/${program}`)
  } catch {
    // The command says so.
    return undefined
  }
}
