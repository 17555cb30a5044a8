import path from 'node:path'
import { build, type Plugin, type Rollup } from 'vite'

const root = path.resolve(import.meta.dirname, '..')

/**
 * Adds scripts that run without modules to a build: what a window loads before its page, what is put into pages of the web.
 * The keys are file names in the output, the values the entries from the project's root.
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

/** One script that runs without modules, with all that `entry` imports. */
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
