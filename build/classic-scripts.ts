import path from 'node:path'
import { build, type Plugin, type Rollup } from 'vite'

const root = path.resolve(import.meta.dirname, '..')

/**
 * Adds scripts that run without modules to a build: those that a window loads before its page, and those that are put into web pages. The
 * keys are file names in the output, the values the entries from the project's root.
 */
export function classicScripts(entries: Record<string, string>): Plugin {
  return {
    name: 'classic-scripts',
    apply: 'build',
    async generateBundle() {
      const made = Object.entries(entries).map(async ([fileName, entry]) => {
        this.emitFile({ type: 'asset', fileName, source: await bundleScript(path.join(root, entry)) })
      })
      await Promise.all(made)
    },
  }
}

/** Bundles `entry` and all its imports into one script that runs without modules. */
export async function bundleScript(entry: string): Promise<string> {
  const built = await build({
    root,
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    build: { write: false, target: 'chrome140', lib: { entry, formats: ['iife'], name: 'script', fileName: 'script' } },
  })
  const [output] = (Array.isArray(built) ? built : [built]) as Rollup.RollupOutput[]
  return output.output[0].code
}
