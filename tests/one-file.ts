import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { build } from 'vite'

/** Bundles a program and its imports into one file. For a test that starts it many times, each start then takes a third of the work. */
export async function oneFile(program: string): Promise<string> {
  const outDir = mkdtempSync(path.join(tmpdir(), 'program-'))
  await build({
    configFile: false,
    logLevel: 'error',
    build: { ssr: program, outDir, rolldownOptions: { output: { entryFileNames: 'program.mjs' } } },
    ssr: { noExternal: true },
  })
  return path.join(outDir, 'program.mjs')
}
