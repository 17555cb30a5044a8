import path from 'node:path'
import type { Plugin } from 'vite'
import { bundleScript } from './classic-scripts.ts'

const NAMED = /new URL\(\s*'(\.[^'?]+\.ts)(\?script)?',\s*import\.meta\.url,?\s*\)/g

/**
 * Makes a file of each module that the app names with `new URL('./….ts', import.meta.url)`, to start it in a process or thread of its own.
 * With `?script`, the file runs without modules, for web pages. The names have hashes, so an app that is open during a later build still
 * starts its own.
 */
export const startedModules: Plugin = {
  name: 'started-modules',
  apply: 'build',
  // Before types are removed, and with them the quotes of the source.
  enforce: 'pre',
  transform: {
    filter: { id: { include: /\.ts$/, exclude: /node_modules/ }, code: NAMED },
    async handler(code, id) {
      const files = Array.from(code.matchAll(NAMED), async ([, module, isScript]) => {
        const entry = path.resolve(path.dirname(id), module)
        const { name } = path.parse(entry)
        return isScript
          ? this.emitFile({ type: 'asset', name: `${name}.js`, source: await bundleScript(entry) })
          : this.emitFile({ type: 'chunk', name, id: entry })
      })
      const references = await Promise.all(files)
      return {
        code: code.replaceAll(NAMED, () => `new URL(import.meta.ROLLUP_FILE_URL_${references.shift()}, import.meta.url)`),
        map: null,
      }
    },
  },
  // All files are in one folder.
  resolveFileUrl: ({ relativePath }) => JSON.stringify(`./${relativePath}`),
}
