import path from 'node:path'
import { build, type Rollup } from 'vite'

const root = path.resolve(import.meta.dirname, '..')

/** Bundles `entry` and all its imports into one script that runs without modules. */
export async function bundleScript(entry: string): Promise<string> {
  const built = await build({
    root,
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    // Left alone for libraries, but a page has no such variable.
    define: { 'process.env.NODE_ENV': JSON.stringify('production') },
    build: { write: false, target: 'chrome140', lib: { entry, formats: ['iife'], name: 'script', fileName: 'script' } },
  })
  const [output] = (Array.isArray(built) ? built : [built]) as Rollup.RollupOutput[]
  return output.output[0].code
}
